// Which tiles a frame takes. A frame that is a little larger than a number of tiles leaves thin strips at its right and
// lower edge: several of them share one tile, side by side.
#pragma once

#include <algorithm>
#include <array>
#include <cstdint>

#include "base/view.h"
#include "quietnet/quietnet.h"
#include "quietnet/tiles.h"

namespace nyxe::quietnet {

constexpr int kAreaCells = kQuietnetArea / 2;

// A part of the frame on its way through the network.
struct Piece {
    // The part that it sees along one axis.
    struct Side {
        TileAxis::Span span;      // of the whole tile that it belongs to
        TileAxis::Window written; // the cells whose values come from this piece
        int first;                // cell of the frame
        int length;               // may reach past the frame, which is mirrored there
        int place;                // of the first cell in the tile
        TileAxis::Window needed;  // what a network need see of the tile, if it takes tiles of any size

        int in_tile(int cell) const { return cell - first + place; }
        int after_seen() const { return first - span.seen; }
        int end() const { return place + length; }
    };

    // Calls visit(rows, columns) for the cells that it writes: those of each area that shows (QuietnetParam's `shown`).
    template <class Visit> void for_shown(View<const std::uint8_t> areas, Visit visit) const;
    bool shows(View<const std::uint8_t> areas) const;

    Side rows, columns;
};

struct Tile {
    static constexpr int kMostPieces = 4;

    const Piece* begin() const { return pieces.data(); }
    const Piece* end() const { return pieces.data() + count; }
    void add(const Piece& piece) { pieces[static_cast<std::size_t>(count++)] = piece; }

    // What a network need see that takes tiles of any size.
    TileAxis::Window rows() const { return needed(&Piece::rows); }
    TileAxis::Window columns() const { return needed(&Piece::columns); }

    std::array<Piece, kMostPieces> pieces = {};
    int count = 0;

private:
    TileAxis::Window needed(Piece::Side Piece::*side) const {
        TileAxis::Window all = (pieces[0].*side).needed;
        for (const Piece& piece : *this) {
            const TileAxis::Window& one = (piece.*side).needed;
            all = {std::min(all.begin, one.begin), std::max(all.end, one.end)};
        }
        return all;
    }
};

class TilePlan {
public:
    TilePlan() = default;
    TilePlan(int rows, int columns) : rows_(rows, kRowOverlap), columns_(columns, kColumnOverlap) {}

    int count() const { return whole() + right() + lower(); }
    Tile tile(int index) const;

    // For a network that takes tiles of any size, each strip comes alone.
    int rows() const { return rows_.axis.count(); }
    int columns() const { return columns_.axis.count(); }
    Piece alone(int row, int column) const { return {rows_.alone(row), columns_.alone(column)}; }

private:
    struct Axis {
        Axis() = default;
        Axis(int cells, int overlap);

        int whole() const { return axis.count() - (strips > 0); } // spans that take a tile's full length
        Piece::Side full(int index) const;
        Piece::Side strip(int place) const;
        Piece::Side alone(int index) const;

        TileAxis axis;
        int length = 0;
        int strips = 0; // how many last spans fit into a tile; 0 when the last one is no thinner than the others
    };

    int whole() const { return rows_.whole() * columns_.whole(); }
    // Tiles of strips from the right edge, the corner among them, and from the lower edge.
    int right() const { return tiles_of(rows_.axis.count(), columns_.strips); }
    int lower() const { return tiles_of(columns_.whole(), rows_.strips); }
    static int tiles_of(int count, int strips) { return strips > 0 ? (count + strips - 1) / strips : 0; }

    Axis rows_, columns_;
};

template <class Visit> void Piece::for_shown(View<const std::uint8_t> areas, Visit visit) const {
    const TileAxis::Window &high = rows.written, &wide = columns.written;
    if (areas.empty()) return visit(high, wide);
    const auto part = [](const TileAxis::Window& cells, int area) {
        return TileAxis::Window{std::max(cells.begin, area * kAreaCells), std::min(cells.end, (area + 1) * kAreaCells)};
    };
    for (int y = high.begin / kAreaCells; y * kAreaCells < high.end; ++y)
        for (int x = wide.begin / kAreaCells; x * kAreaCells < wide.end; ++x)
            if (areas.at(x, y) != 0) visit(part(high, y), part(wide, x));
}

} // namespace nyxe::quietnet
