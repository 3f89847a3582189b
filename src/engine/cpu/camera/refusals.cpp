/*
 * Chooses the code and text with which an operator turns a call down. Two constant tables drive
 * it: kTypes is searched for a pair of element types, kTexts for the wording about inputs, orders
 * and modes. check_types is the one function here that can also accept, and it asks are_taken
 * before it looks at a table. The refuse functions do no checking of their own: callers have found
 * the mismatch already and pass the returned code on. Nothing is kept between calls, so a new
 * operator mostly needs rows in the tables.
 */
#include "engine/cpu/camera/refusals.h"

#include <algorithm>
#include <iterator>

#include "engine/core/catalogue.h"
#include "engine/core/log.h"

namespace nyxe::engine {
namespace {

using Op = KelN_OpType;

// Wildcards for the type columns of TypeRow. They stand where type codes stand, so a type with
// code 0 could not be named in a row. kNotBytes has its special meaning in the input column alone;
// the output column knows kAny and exact types.
constexpr std::uint32_t kAny = 0, kNotBytes = 1;

// The first row that fits counts. An input of bytes with another output than bytes has no row where operators once
// wrote bytes into anything.
struct TypeRow {
    // Rows of one operator go from the narrow to the wide, because the search stops at the first
    // that fits. For I420ToRGB a kF32 input meets the first row and returns 101, while a kU16
    // input passes it by and returns 2 from the kNotBytes row. With the two swapped, floats would
    // return 2 as well.
    Op type;
    // `code` is what check_types returns when the row fits.
    std::uint32_t input, output, code;
    // A format that receives the input's type first and the output's second. It may use both, the
    // first alone or neither, but it cannot show the output's type without the input's.
    const char* text; // with the types of input and output
};

// clang-format off
constexpr TypeRow kTypes[] = {
    {Op::NV21ToRGB, kAny, kAny, 101, "Error: Unsupported data element type in nv21torgb (input:%u output:%u)."},
    {Op::I420ToRGB, kF32, kAny, 101, "[ERROR] Unsupported I420ToRGB(FL)"},
    {Op::I420ToRGB, kNotBytes, kAny, 2, "[ERROR] Wrong input data type in I420TORGB."},
    {Op::YV12ToRGB, kU8, kF32, 101, "[ERROR] Unsupported YV12ToRGB (FL)."},
    {Op::YV12ToRGB, kAny, kAny, 101, "Error: Unsupported data element type in yv12torgb (input:%u output:%u)."},
    {Op::YUV422PToRGB, kF32, kAny, 101, "[ERROR] Unsupported YUV422PTORGB(FL)"},
    {Op::YUV422PToRGB, kNotBytes, kAny, 2, "[ERROR] Wrong input data type in YUV422PTORGB."},
    {Op::YUYVToRGB, kF32, kF32, 101, "[ERROR] Unsupported YUYVTORGB(FL)"},
    {Op::YUYVToRGB, kAny, kAny, 101, "Error: Unsupported data element type in yuyvtorgb (input:%u output:%u)."},

    {Op::RGBToNV21, kF32, kAny, 101, "[ERROR] The Data Type of output should be U8 in RGBToNV21(FL_C)!"},
    {Op::RGBToNV21, kNotBytes, kAny, 2, "[ERROR] Wrong input data type in RGBTONV21."},
    {Op::RGBToNV21, kAny, kAny, 101, "[ERROR] Unsupported data type in FixedBits RGBToNV21!"},
    {Op::RGBToI420, kF32, kAny, 101, "[ERROR] Unsupported RGBToI420(FL)"},
    {Op::RGBToI420, kNotBytes, kAny, 2, "[ERROR] Wrong input data type in RGBToI420_Neon_forward."},
    {Op::RGBToI420, kAny, kAny, 101, "[ERROR] Unsupported data type in RGBToI420!"},
    {Op::RGBToYV12, kF32, kAny, 101, "[ERROR] Unsupported RGBToYV12 (FL)."},
    {Op::RGBToYV12, kNotBytes, kAny, 2, "[ERROR] Wrong input data type in RGBTOYV12."},
    {Op::RGBToYV12, kAny, kAny, 101, "Unsupported data type in RGBToYV12 OpEnv!"},
    {Op::RGBToYUV422P, kF32, kAny, 101, "[ERROR] Unsupported RGBToYUV422P(FL)"},
    {Op::RGBToYUV422P, kNotBytes, kAny, 2, "[ERROR] Wrong input data type in RGBTOYUV422P."},
    {Op::RGBToYUV422P, kAny, kAny, 101, "Unsupported data type in RGBToYUV422P OpEnv!"},
    {Op::RGBToYUYV, kF32, kAny, 101, "[ERROR] Unsupported RGBTOYUYV(FL)"},
    {Op::RGBToYUYV, kNotBytes, kAny, 2, "[ERROR] Wrong input data type in RGBTOYUYV."},
    {Op::RGBToYUYV, kAny, kAny, 101, "[ERROR] Unsupported data type in FixedBits RGBToYUYV!"},

    {Op::Crop_Resize, kF32, kAny, 101, "[ERROR] Unsupported Crop_Resize(FL)"},
    {Op::Crop_Resize, kNotBytes, kAny, 2, "[ERROR] Wrong input data type in Crop_Resize_Neon_forward."},
    {Op::Crop_I420ToRGB_Resize, kF32, kAny, 101, "[ERROR] Unsupported Crop_I420TORGB_Resize (FL)"},
    {Op::Crop_I420ToRGB_Resize, kNotBytes, kAny, 2, "[ERROR] Wrong input data type in Crop_I420ToRGB_Resize_Neon_forward."},
    {Op::Crop_YV12ToRGB_Resize, kF32, kAny, 2, "[ERROR] Unsupported Data Type (FLOAT) in Crop_YV12ToRGB_Resize."},
    {Op::Crop_YV12ToRGB_Resize, kNotBytes, kAny, 2, "[ERROR] Wrong input data type in Crop_YV12ToRGB_Resize_Neon_forward."},
    {Op::Crop_NV21ToRGB_Resize, kF32, kAny, 101, "[ERROR] Unsupported Crop_NV21TORGB_Resize(FL)."},
    {Op::Crop_NV21ToRGB_Resize, kNotBytes, kAny, 2, "[ERROR] Wrong input data type in Crop_NV21TORGB_Resize_Neon_forward."},
    {Op::Crop_YUV422PToRGB_Resize, kF32, kAny, 101, "[ERROR] Unsupported Crop_YUV422PToRGB_Resize(FL)"},
    {Op::Crop_YUV422PToRGB_Resize, kNotBytes, kAny, 2, "[ERROR] Wrong input data type in Crop_YUV422PTORGB_Resize."},
    {Op::Crop_YUYVToRGB_Resize, kF32, kAny, 101, "[ERROR] Unsupported Crop_YUYVToRGB_Resize(FL)."},
    {Op::Crop_YUYVToRGB_Resize, kNotBytes, kAny, 2, "[ERROR] Wrong input data type in Crop_YUYVTORGB_Resize."},
    {Op::Crop_NV21ToI444_Resize, kNotBytes, kAny, 101, "[Error] Unsupported data type (%u) in crop_nv21toi444_resize"},
    {Op::Crop_UYVYToI444_Resize, kNotBytes, kAny, 2, "[ERROR] Unsupported data type (%u) in mf_KelN_Crop_UYVYToI444_Resize_Quant_OpEnv_Neon_forward"},

    {Op::Crop_Rotate_Resize, kF32, kAny, 101, "[ERROR] Unsupported Crop_Rotate_Resize(FL)"},
    {Op::Crop_Rotate_Resize, kNotBytes, kAny, 2, "[ERROR] Wrong input data type in Crop_Rotate_Resize_Neon_forward."},
    {Op::Crop_YPlaneToGray_Rotate_Resize, kF32, kAny, 101, "[ERROR] Unsupported Crop_YPlaneToGray_Rotate_Resize(FL)."},
    {Op::Crop_YPlaneToGray_Rotate_Resize, kNotBytes, kAny, 2, "[ERROR] Wrong input data type in Crop_YPlaneToGray_Rotate_Resize."},
    {Op::Crop_YUYVToGray_Rotate_Resize, kF32, kAny, 101, "[ERROR] Unsupported Crop_YUYVToGray_Rotate_Resize(FL_C)."},
    {Op::Crop_YUYVToGray_Rotate_Resize, kNotBytes, kAny, 2, "[ERROR] Wrong input data type in Crop_YUYVTOGray_Rotate_Resize."},
    {Op::Crop_RGBToGray_Rotate_Resize, kF32, kAny, 101, "[ERROR] Unsupported Crop_RGBToGray_Rotate_Resize(FL)."},
    {Op::Crop_RGBToGray_Rotate_Resize, kNotBytes, kAny, 2, "[ERROR] Wrong input data type in Crop_RGBToGray_Rotate_Resize."},
    {Op::Crop_NV21ToRGB_Rotate_Resize, kF32, kAny, 101, "[ERROR] Unsupported Crop_NV21ToRGB_Rotate_Resize(FL)."},
    {Op::Crop_NV21ToRGB_Rotate_Resize, kNotBytes, kAny, 2, "[ERROR] Wrong input data type in Crop_NV21TORGB_Rotate_Resize_Neon_forward."},
    {Op::Crop_I420ToRGB_Rotate_Resize, kF32, kAny, 101, "[ERROR] Unsupported Crop_I420ToRGB_Rotate_Resize(FL)."},
    {Op::Crop_I420ToRGB_Rotate_Resize, kNotBytes, kAny, 2, "[ERROR] Wrong input data type in Crop_I420TORGB_Rotate_Resize."},
    {Op::Crop_YV12ToRGB_Rotate_Resize, kF32, kAny, 101, "[ERROR] Unsupported Crop_YV12ToRGB_Rotate_Resize(FL)"},
    {Op::Crop_YV12ToRGB_Rotate_Resize, kNotBytes, kAny, 2, "[ERROR] Wrong input data type in Crop_YV12TORGB_Rotate_Resize_Neon_forward."},
    {Op::Crop_YUV422PToRGB_Rotate_Resize, kF32, kAny, 101, "[ERROR] Unsupported Crop_YUV422PToRGB_Rotate_Resize(FL)."},
    {Op::Crop_YUV422PToRGB_Rotate_Resize, kNotBytes, kAny, 2, "[ERROR] Wrong input data type in Crop_YUV422PTORGB_Rotate_Resize."},
    {Op::Crop_YUYVToRGB_Rotate_Resize, kF32, kAny, 101, "[ERROR] Unsupported Crop_YUYVToRGB_Rotate_Resize(FL)."},
    {Op::Crop_YUYVToRGB_Rotate_Resize, kNotBytes, kAny, 2, "[ERROR] Wrong input data type in Crop_YUYVTORGB_Rotate_Resize."},
};

// An operator's wording outside the matter of types. Rows may stop early, and the defaults then
// fill the remaining fields, so the order of the fields matters to every row of kTexts.
struct TextRow {
    Op type;
    // Put into a longer sentence as a name, unlike the order and mode texts, which are whole
    // formats.
    const char* inputs = ""; // how it names itself when their number is wrong
    // Takes one number at most, the refused order; a text without %u leaves it out.
    const char* order = "";  // with the order
    const char* mode = "";   // with the mode
    // Rows that return another code for the mode, as Crop_NV21ToRGB_Resize does with 2, have to
    // spell out the mode text before it.
    std::uint32_t mode_code = 101;
};

// One row for an operator, found by its type, so the order of rows is free. Crop_Rotate_Resize and
// the two that make gray from a Y plane or YUYV have rows in kTypes but none here, and get the
// general name from texts_of.
constexpr TextRow kTexts[] = {
    {Op::NV21ToRGB, "NV21ToRGB_U8_Neon", "[ERROR] Unsupported Input Data Layout."},
    {Op::I420ToRGB, "I420ToRGB", "[ERROR] Unsupported Output Data Layout."},
    {Op::YV12ToRGB, "YV12ToRGB_Neon_U8", "[ERROR] Unsupported Input Data Layout (datalayout:23, chlorder:%u)."},
    {Op::YUV422PToRGB, "YUV422PToRGB_Neon_U8", "[ERROR] Unsupported Output Data Layout."},
    {Op::YUYVToRGB, "YUYVToRGB_Neon_U8", "[ERROR] Unsupported Output Data Layout in YUYVTORGB."},
    {Op::RGBToNV21, "RGBToNV21", "[ERROR] Unsupported Input Data Layout(%u) in RGBToNV21."},
    {Op::RGBToI420, "RGBToI420", "[ERROR] Unsupported Input Data Layout(%u) in RGBToI420."},
    {Op::RGBToYV12, "RGBToYV12", "[ERROR] Unsupported Input Data Layout(%u)."},
    {Op::RGBToYUV422P, "RGBToYUV422P", "[ERROR] Unsupported Input Data Layout(%u) in RGBToYUV422P."},
    {Op::RGBToYUYV, "RGBToYUYV", "[ERROR] Unsupported Input Data Layout(%u) in RGBToYUYV."},
    {Op::Crop_Resize, "Crop_Resize", "", "[ERROR] Unsupported Resize Mode."},
    {Op::Crop_I420ToRGB_Resize, "Crop_I420ToRGB_Resize_U8_Neon", "[LOG] Unsupported Channel Order in Crop_I420ToRGB_Resize_U8.",
     "[LOG] Unsupported Channel Order in Crop_I420ToRGB_Resize_U8."},
    {Op::Crop_YV12ToRGB_Resize, "Crop_YV12ToRGB_Resize_Neon_U8", "[LOG] Unsupported Channel Order in Crop_YV12ToRGB_Resize_U8.",
     "[LOG] Unsupported Channel Order in Crop_YV12ToRGB_Resize_U8."},
    {Op::Crop_NV21ToRGB_Resize, "Crop_NV21ToRGB_Resize_U8_Neon", "[ERROR] Unsupported Channel Order in Crop_NV21ToRGB_Resize_U8.",
     "[ERRO] Unsupported Resize Mode in Crop_NV21TORGB_Resize(U8_NEON).", 2},
    {Op::Crop_YUV422PToRGB_Resize, "Crop_YUV422PToRGB_Resize_Neon_U8", "[LOG] Unsupported Channel Order in Crop_YUV422PToRGB_Resize_U8.",
     "[ERROR] Unsupported Resize Mode in Crop_YUV422PToRGB_Resize(U8_NEON)."},
    {Op::Crop_YUYVToRGB_Resize, "Crop_YUYVToRGB_Resize_U8_Neon", "[LOG] Unsupported Channel Order in Crop_YUYVToRGB_Resize_U8.",
     "[LOG] Unsupported Channel Order in Crop_YUYVToRGB_Resize_U8."},
    {Op::Crop_NV21ToI444_Resize, "Crop_NV21ToI444_Resize_U8_Neon",
     "[ERROR] Unsupported Channel Order in mf_KelN_Crop_NV21ToI444_Resize_Neon_Quant_Interface.",
     "[ERRO] Unsupported Resize Mode in Crop_NV21TOI444_Resize(U8_NEON).", 2},
    {Op::Crop_UYVYToI444_Resize, "Crop_UYVYToI444_Resize_U8_Neon", "",
     "[ERROR] Unsupported resize mode (%u) in mf_KelN_Crop_UYVYToI444_Resize_OpEnv_U8_Neon"},
    {Op::Crop_RGBToGray_Rotate_Resize, "Crop_RGBToGray_Rotate_Resize",
     "[ERROR] Unsupported Channel Order (%u) in Crop_RGBToGray_Rotate_Resize(U8_NEON/Bilinear)."},
    {Op::Crop_NV21ToRGB_Rotate_Resize, "Crop_NV21ToRGB_Rotate_Resize_U8",
     "[ERROR] Unsupported DataLayout(%u) in Crop_NV21TORGB_Rotate_Resize(U8_NEON/Bilinear)."},
    {Op::Crop_I420ToRGB_Rotate_Resize, "Crop_I420ToRGB_Rotate_Resize_U8_Neon",
     "[ERROR] Unsupported Channel Order (%u) in Crop_I420TORGB_Rotate_Resize(U8_NEON/Bilinear)."},
    {Op::Crop_YV12ToRGB_Rotate_Resize, "Crop_YV12ToRGB_Rotate_Resize_Neon_U8",
     "[ERROR] Unsupported Channel Order (%u) in Crop_YV12TORGB_Rotate_Resize(U8_NEON/Bilinear)."},
    {Op::Crop_YUV422PToRGB_Rotate_Resize, "Crop_YUYV422PToRGB_Rotate_Resize_Neon_U8",
     "[ERROR] Unsupported Channel Order (%u) in Crop_YUV422PTORGB_Rotate_Resize(U8_NEON/Bilinear)."},
    {Op::Crop_YUYVToRGB_Rotate_Resize, "Crop_YUYVToRGB_Rotate_Resize_U8_Neon",
     "[ERROR] Unsupported Channel Order (%u) in Crop_YUYVTORGB_Rotate_Resize(U8_NEON/Bilinear)."},
};
// clang-format on

Op type_of(const LayerCall& call) { return find_layer_class(call)->type; }

// Returns a copy, since the row for an operator without an entry is made on the spot and a
// reference to it would dangle. The pointers inside stay valid, as they lead to string literals.
TextRow texts_of(const LayerCall& call) {
    // type_of reads through the result of find_layer_class, so the call must belong to a layer
    // that has a class.
    const Op type = type_of(call);
    const auto found =
        std::find_if(std::begin(kTexts), std::end(kTexts), [=](const auto& row) { return row.type == type; });
    // The general row sets a name alone; order, mode and mode_code keep their defaults, so a
    // refused mode returns 101.
    return found != std::end(kTexts) ? *found : TextRow{type, "a picture's operator"};
}

// Bytes in and bytes out suit every operator. The lines before that add the exceptions, and they
// have to be asked before kTypes: its rows for RGBToNV21 would refuse a kF32 input whatever the
// output is, though kF32 to kU8 is taken.
bool are_taken(Op type, std::uint32_t input, std::uint32_t output) {
    if (type == Op::NV21ToRGB && input == kU8 && output == kF32) return true;
    if (type == Op::RGBToNV21 && input == kF32 && output == kU8) return true;
    // Passes for every type of output, so check_types returning kNetOk says nothing about the
    // output here, and the operator has to check it itself.
    if (type == Op::Crop_Rotate_Resize && input == kU16) return true; // which says more of the output
    return input == kU8 && output == kU8;
}

// As it names itself in the other texts for pairs.
const char* name_for_pairs(const LayerCall& call) {
    // These two names differ from those in kTexts, which refuse_inputs goes on using for the same
    // operators.
    if (type_of(call) == Op::Crop_NV21ToRGB_Rotate_Resize) return "Crop_NV21ToRGB_Rotate_Resize_U8_Neon";
    // The name depends on the output: with kF32 it is this one, with kU8 the NV21ToRGB_U8_Neon of
    // the table.
    if (type_of(call) == Op::NV21ToRGB && call.output().type == kF32) return "NV21ToRGB_FL_Neon";
    return texts_of(call).inputs;
}

} // namespace

// Looks at the first input and the output. The types of further inputs are not seen here;
// find_picture tests those when it places the picture.
std::uint32_t check_types(const OperatorCall& call) {
    const Op type = type_of(call);
    const std::uint32_t input = call.input().type, output = call.output().type;
    if (are_taken(type, input, output)) return kNetOk;
    // A row fits when the operator and both types agree. For YV12ToRGB, kU8 to kF32 stops at its
    // first row, and other refused pairs go on to the row with kAny twice.
    const auto fits = [&](const TypeRow& row) {
        return row.type == type &&
               (row.input == kAny || row.input == input || (row.input == kNotBytes && input != kU8)) &&
               (row.output == kAny || row.output == output);
    };
    const auto row = std::find_if(std::begin(kTypes), std::end(kTypes), fits);
    // The text from the table is itself the format, so a percent sign in a new row has to be a
    // valid conversion for an unsigned number.
    if (row != std::end(kTypes)) return KELN_FAIL(row->code, row->text, input, output);
    // Reached when no row fits, for example kU8 to kF32 in Crop_Resize, whose rows speak of inputs
    // that are not bytes. The input was fine there, so the output's type is the one named.
    return KELN_FAIL(kNetUnsupported, "[ERROR] A picture of type %u is not supported.", output);
}

// Reports the number that was given, not the one expected, because several numbers can be right
// for one format: kNv comes in one tensor or in two.
std::uint32_t refuse_inputs(const LayerCall& call) {
    return KELN_FAIL(kNetInvalid, "[ERROR] The number of inputs is wrong (%u) in %s.", call.inputs(),
                     texts_of(call).inputs);
}

// `order` is whatever the caller compared: place_in_one passes the layout of a tensor,
// crop_to_rgb_and_resize the order of colours. The code is the same for all operators, unlike that
// for a mode.
std::uint32_t refuse_order(const LayerCall& call, std::uint32_t order) {
    return KELN_FAIL(kNetUnsupported, texts_of(call).order, order);
}

// The row is kept in a local because both its code and its text are needed, and texts_of searches
// the table anew on each call.
std::uint32_t refuse_mode(const LayerCall& call, std::uint32_t mode) {
    const TextRow row = texts_of(call);
    return KELN_FAIL(row.mode_code, row.mode, mode);
}

// Reads the shapes of inputs 0 and 1, so the call must have both. place_pairs_apart is reached
// with exactly two.
std::uint32_t refuse_pairs(const LayerCall& call) {
    const std::uint32_t *luma = call.input(0).shape, *pairs = call.input(1).shape;
    // The format has no blank after "in", so this supplies it for NV21ToRGB, while the other names
    // follow directly, as in "inCrop_NV21ToRGB_Resize_U8_Neon". Callers look for these texts, so
    // moving the blank into the format would change what they find.
    const char* space = type_of(call) == Op::NV21ToRGB ? " " : "";
    // In each couple the pairs' size comes before the luma's: 200 rows of pairs under 480 of luma
    // read "H:200 480".
    return KELN_FAIL(kNetInvalid, "[ERROR] The parameter is wrong in%s%s (B:%u %u, C:%u %u, H:%u %u, W:%u %u).", space,
                     name_for_pairs(call), pairs[kN], luma[kN], pairs[kC], luma[kC], pairs[kH], luma[kH], pairs[kW],
                     luma[kW]);
}

// Here the luma's layout comes first, the other way round than the sizes in refuse_pairs.
// place_pairs_apart calls this once the sizes have proved to match.
std::uint32_t refuse_pair_layouts(const LayerCall& call) {
    return KELN_FAIL(kNetInvalid, "[ERROR] Unsupported input's layout (%u, %u) in %s.", call.input(0).layout,
                     call.input(1).layout, name_for_pairs(call));
}

} // namespace nyxe::engine
