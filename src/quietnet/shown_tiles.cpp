#include "quietnet/shown_tiles.h"

#include <algorithm>

namespace nyxe::quietnet {

namespace {

using Areas = View<const std::uint8_t>;
using Window = TileAxis::Window;

constexpr int kAround = 48; // cells around what shows: those farther away change a sample by one unit at most

// What of a whole tile shows, along one axis, and the two places that it can take in a tile: at the beginning and at
// the end. Where the whole tile ends so near that it matters, the part must lie at that end too.
struct Part {
    Part(const Piece::Side& whole, const Window& shown) : side(whole) {
        // The network must halve its tile in the same places.
        const auto step = [&](int cell) { return (cell - whole.first + TileAxis::kStep / 2) & -TileAxis::kStep; };
        const int begin = step(shown.begin - kAround), end = step(shown.end + kAround);
        side.written = shown;
        side.first += std::max(begin, 0);
        side.length = std::min(end, kTileSide) - std::max(begin, 0);
        const int last = kTileSide - side.length;
        places = {end > kTileSide ? last : 0, begin < 0 ? 0 : last};
    }

    Piece::Side at(int place) const {
        Piece::Side placed = side;
        placed.place = place;
        placed.needed = {place, placed.end()};
        return placed;
    }

    int choices() const { return places[0] == places[1] ? 1 : 2; }

    Piece::Side side;
    std::array<int, 2> places;
};

struct Box {
    int size() const { return rows.side.length * columns.side.length; }
    int corners() const { return rows.choices() * columns.choices(); }

    Part rows, columns;
};

// The smallest box around what shows of a piece.
Box box_of(const Piece& piece, Areas areas) {
    Window high = {piece.rows.written.end, 0}, wide = {piece.columns.written.end, 0};
    const auto widen = [](Window& all, const Window& one) {
        all = {std::min(all.begin, one.begin), std::max(all.end, one.end)};
    };
    piece.for_shown(areas, [&](const Window& rows, const Window& columns) {
        widen(high, rows);
        widen(wide, columns);
    });
    return {{piece.rows, high}, {piece.columns, wide}};
}

// Cuts a piece in two wherever that leaves less to see.
void add_boxes(Piece piece, Areas areas, std::vector<Box>& boxes) {
    const Box whole = box_of(piece, areas);
    piece.rows.written = whole.rows.side.written;
    piece.columns.written = whole.columns.side.written;
    int least = whole.size();
    Piece halves[2];
    for (Piece::Side Piece::*axis : {&Piece::rows, &Piece::columns}) {
        const Window& all = (piece.*axis).written;
        for (int at = (all.begin / kAreaCells + 1) * kAreaCells; at < all.end; at += kAreaCells) {
            Piece before = piece, behind = piece;
            (before.*axis).written.end = (behind.*axis).written.begin = at;
            const int size = box_of(before, areas).size() + box_of(behind, areas).size();
            if (size >= least) continue;
            least = size;
            halves[0] = before;
            halves[1] = behind;
        }
    }
    if (least == whole.size()) return boxes.push_back(whole);
    for (const Piece& half : halves) add_boxes(half, areas, boxes);
}

bool apart(const Piece::Side& one, const Piece::Side& other) {
    return one.end() <= other.place || other.end() <= one.place;
}

// Puts the box into a free corner of the tile. False when there is none.
bool take(Tile& tile, const Box& box) {
    for (const int row : box.rows.places)
        for (const int column : box.columns.places) {
            const Piece piece = {box.rows.at(row), box.columns.at(column)};
            const auto beside = [&](const Piece& other) {
                return apart(piece.rows, other.rows) || apart(piece.columns, other.columns);
            };
            if (!std::all_of(tile.begin(), tile.end(), beside)) continue;
            tile.add(piece);
            return true;
        }
    return false;
}

// Each into the first tile that has room: those first that fit into few corners, and among them the largest.
std::vector<Tile> pack(std::vector<Box> boxes) {
    std::stable_sort(boxes.begin(), boxes.end(), [](const Box& a, const Box& b) {
        return a.corners() != b.corners() ? a.corners() < b.corners() : a.size() > b.size();
    });
    std::vector<Tile> tiles;
    for (const Box& box : boxes)
        if (std::none_of(tiles.begin(), tiles.end(), [&](Tile& tile) { return take(tile, box); }))
            take(tiles.emplace_back(), box);
    return tiles;
}

} // namespace

std::vector<Tile> shown_tiles(const TilePlan& plan, Areas areas) {
    std::vector<Tile> tiles;
    std::vector<Box> whole, cut;
    for (int index = 0; index < plan.count(); ++index) {
        const Tile tile = plan.tile(index);
        if (std::none_of(tile.begin(), tile.end(), [&](const Piece& piece) { return piece.shows(areas); })) continue;
        const Piece& piece = tile.pieces[0];
        // Strips share a tile already, and frames smaller than a tile are soon done.
        if (areas.empty() || piece.rows.length < kTileSide || piece.columns.length < kTileSide) {
            tiles.push_back(tile);
        } else {
            whole.push_back(box_of(piece, areas));
            add_boxes(piece, areas, cut);
        }
    }
    const std::vector<Tile> some = pack(whole), others = pack(cut);
    const std::vector<Tile>& fewest = others.size() < some.size() ? others : some;
    tiles.insert(tiles.end(), fewest.begin(), fewest.end());
    return tiles;
}

} // namespace nyxe::quietnet
