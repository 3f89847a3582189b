/*
 * Makes two brightness tables, each built on its first call and kept until the process ends; the
 * decoding table is derived from the encoding one, so asking for it first builds both.
 */
#include "base/tone_tables.h"

#include "base/monotone_curve.h"

namespace nyxe {

namespace {

// The rise falls from 60 a step in the dark to 400 / 60, about 7, between 960 and 1020. Past 1020
// the points sink from 16336 to 16324, so the encoding doesn't climb to its very end.
constexpr CurvePoint kGammaPoints[] = {
    {0, 0},       {1, 60},       {2, 120},      {3, 180},      {4, 240},     {5, 300},     {6, 360},     {7, 420},
    {8, 480},     {9, 540},      {10, 600},     {11, 660},     {12, 720},    {13, 781},    {14, 841},    {15, 901},
    {16, 960},    {32, 1824},    {64, 3232},    {128, 5520},   {192, 7248},  {256, 8704},  {320, 9888},  {384, 10912},
    {448, 11792}, {512, 12528},  {576, 13120},  {640, 13648},  {704, 14128}, {768, 14592}, {832, 15040}, {896, 15488},
    {960, 15936}, {1020, 16336}, {1021, 16335}, {1022, 16331}, {1023, 16324}};

// Near the top a code stands for several linear values; the last points are their middles.
constexpr CurvePoint kDegammaPoints[] = {
    {0, 0},       {1, 1},       {2, 2},       {3, 3},       {4, 4},       {5, 5},       {6, 6},      {7, 7},
    {8, 8},       {9, 9},       {10, 10},     {11, 11},     {12, 12},     {13, 13},     {14, 14},    {15, 15},
    {64, 68},     {128, 147},   {192, 241},   {256, 343},   {320, 460},   {384, 600},   {448, 753},  {512, 927},
    {576, 1128},  {640, 1364},  {704, 1632},  {768, 1960},  {832, 2389},  {896, 2931},  {960, 3511}, {1004, 3901},
    {1010, 3949}, {1016, 4001}, {1018, 4025}, {1019, 4038}, {1020, 4063}, {1021, 4078}, {1023, 4095}};

} // namespace

const ToneTable& dro_gamma_lut() {
    static const ToneTable table = make_table(MonotoneCurve(kGammaPoints), 1024);
    return table;
}

const ToneTable& dro_degamma_lut() {
    static const ToneTable table = make_inverse_table(dro_gamma_lut(), 16, 4, kDegammaPoints, 1024);
    return table;
}

// Reads the last of the four 10-bit codes that share this 8-bit one: 255 reads entry 1023, listed
// above as 4095, and 0 reads entry 3.
float light_of(std::uint8_t code) {
    constexpr float kWhite = 4095;
    return static_cast<float>(dro_degamma_lut()[std::size_t{4} * code + 3]) / kWhite;
}

} // namespace nyxe
