/*
 * Cuts a frame into pieces and says where each lies in the frame and in its tile. An Axis first
 * decides whether its last span is thin enough to share a tile; tile() then numbers the whole
 * tiles, after them those of right-edge strips, and last those of lower-edge strips.
 */
#include "quietnet/tile_plan.h"

#include "engine/opencl/kernel_records.h"

namespace nyxe::quietnet {

namespace {

constexpr int kBefore = 40; // cells that a strip sees of the picture before it
constexpr int kBehind = MIRRORED_CELLS;

} // namespace

bool Piece::shows(View<const std::uint8_t> areas) const {
    bool any = false;
    for_shown(areas, [&](const TileAxis::Window&, const TileAxis::Window&) { any = true; });
    return any;
}

TilePlan::Axis::Axis(int cells, int overlap) : axis(cells, overlap), length(cells) {
    if (axis.count() < 2) return;
    const TileAxis::Span last = axis.span(axis.count() - 1);
    const int fit = kTileSide / (kBefore + last.end - last.start + kBehind);
    if (fit > 1) strips = std::min(fit, Tile::kMostPieces);
}

Piece::Side TilePlan::Axis::full(int index) const {
    const TileAxis::Span span = axis.span(index);
    // A thin last span comes here when the right edge's strips reach the corner. It begins further
    // back, so that a full tile ends kBehind cells past the frame.
    const int first = index == whole() ? length + kBehind - kTileSide : span.seen;
    const int seen = std::min(kTileSide, length + kBehind - first);
    return {span, span.written(), first, seen, 0, first == span.seen ? span.needed() : TileAxis::Window{0, seen}};
}

Piece::Side TilePlan::Axis::strip(int place) const {
    // Rounded down to whole steps, so that each strip begins on one: with, say, 512 cells, 3
    // strips and steps of 16, 170 becomes 160.
    const int side = kTileSide / strips / TileAxis::kStep * TileAxis::kStep;
    const TileAxis::Span span = axis.span(axis.count() - 1);
    const int begin = place * side;
    return {span, span.written(), length + kBehind - side, side, begin, {begin, begin + side}};
}

Piece::Side TilePlan::Axis::alone(int index) const {
    if (index == whole()) return strip(0);
    const TileAxis::Span span = axis.span(index);
    const TileAxis::Window window = span.needed();
    return {span, span.written(), span.seen + window.begin, window.length(), 0, {0, window.length()}};
}

Tile TilePlan::tile(int index) const {
    Tile tile;
    if (index < whole()) {
        tile.add({rows_.full(index / columns_.whole()), columns_.full(index % columns_.whole())});
        return tile;
    }
    index -= whole();
    if (index < right()) {
        // With 4 strips to a tile and 6 rows, index 1 takes rows 4 and 5.
        const int first = index * columns_.strips, end = std::min(first + columns_.strips, rows_.axis.count());
        for (int row = first; row < end; ++row) tile.add({rows_.full(row), columns_.strip(row - first)});
        return tile;
    }
    // Ends at columns_.whole(): a corner among the right edge's strips is done already.
    const int first = (index - right()) * rows_.strips, end = std::min(first + rows_.strips, columns_.whole());
    for (int column = first; column < end; ++column) tile.add({rows_.strip(column - first), columns_.full(column)});
    return tile;
}

} // namespace nyxe::quietnet
