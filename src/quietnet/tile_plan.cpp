#include "quietnet/tile_plan.h"

#include "engine/opencl/kernel_records.h"
#include "quietnet/quietnet.h"

namespace nyxe::quietnet {

namespace {

constexpr int kBefore = 40; // cells that a strip sees of the picture before it
constexpr int kBehind = MIRRORED_CELLS;

} // namespace

bool Piece::shows(View<const std::uint8_t> areas) const {
    if (areas.empty()) return true;
    constexpr int kCells = kQuietnetArea / 2;
    const int bottom = std::min((rows.span.end - 1) / kCells, areas.height() - 1);
    const int right = std::min((columns.span.end - 1) / kCells, areas.width() - 1);
    for (int y = rows.span.start / kCells; y <= bottom; ++y)
        for (int x = columns.span.start / kCells; x <= right; ++x)
            if (areas.at(x, y) != 0) return true;
    return false;
}

bool Tile::shows(View<const std::uint8_t> areas) const {
    return std::any_of(begin(), end(), [&](const Piece& piece) { return piece.shows(areas); });
}

TilePlan::Axis::Axis(int cells, int overlap) : axis(cells, overlap), length(cells) {
    if (axis.count() < 2) return;
    const TileAxis::Span last = axis.span(axis.count() - 1);
    const int fit = kTileSide / (kBefore + last.end - last.start + kBehind);
    if (fit > 1) strips = std::min(fit, Tile::kMostPieces);
}

Piece::Side TilePlan::Axis::full(int index) const {
    const TileAxis::Span span = axis.span(index);
    const int first = index == whole() ? length + kBehind - kTileSide : span.seen;
    return {span, first, std::min(kTileSide, length + kBehind - first), 0};
}

Piece::Side TilePlan::Axis::strip(int place) const {
    const int side = kTileSide / strips / TileAxis::kStep * TileAxis::kStep;
    return {axis.span(axis.count() - 1), length + kBehind - side, side, place * side};
}

Piece::Side TilePlan::Axis::alone(int index) const {
    if (index == whole()) return strip(0);
    const TileAxis::Span span = axis.span(index);
    const TileAxis::Window window = span.needed();
    return {span, span.seen + window.begin, window.length(), 0};
}

Tile TilePlan::tile(int index) const {
    Tile tile;
    if (index < whole()) {
        tile.add({rows_.full(index / columns_.whole()), columns_.full(index % columns_.whole())});
        return tile;
    }
    index -= whole();
    if (index < right()) {
        const int first = index * columns_.strips, end = std::min(first + columns_.strips, rows_.axis.count());
        for (int row = first; row < end; ++row) tile.add({rows_.full(row), columns_.strip(row - first)});
        return tile;
    }
    const int first = (index - right()) * rows_.strips, end = std::min(first + rows_.strips, columns_.whole());
    for (int column = first; column < end; ++column) tile.add({rows_.strip(column - first), columns_.full(column)});
    return tile;
}

} // namespace nyxe::quietnet
