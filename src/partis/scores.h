// From a network's scores to the bytes of a mask. Scores lie in planes, one for each class.
#pragma once

#include <cstdint>
#include <span>

#include "base/convert.h"

namespace nyxe {
struct PARTIS_Engine;
}

namespace nyxe::partis {

inline std::uint8_t probability_to_byte(float probability) { return truncate<std::uint8_t>(probability * 255.0f); }
std::uint8_t score_to_byte(float score); // by the sigmoid

void PARTIS_ScoresToMask(const PARTIS_Engine& engine, const float* scores, std::uint8_t* mask);

// Turns scores into probabilities, in place. The second keeps that of the likeliest class alone.
void PARTIS_SoftmaxClasses(float* scores, std::size_t pixels, std::uint32_t classes);
void PARTIS_SoftmaxWinner(float* scores, std::size_t pixels, std::uint32_t classes);

// The probability of the first of two classes, in place of its score; `mask` gets it spread over 0 to 255.
void spread_first_class(float* scores, std::size_t pixels, std::uint8_t* mask);

// Smooths a mask against that of the picture before. 5 when that is off.
std::int32_t PARTIS_SmoothMask(PARTIS_Engine& engine, std::uint8_t* mask);

// A plane for each class but `skipClass`.
void PARTIS_ClassPlanes(const PARTIS_Engine& engine, float* scores, std::uint8_t* mask, std::uint32_t skipClass);
// The same with the likeliest class alone; `rotate` starts with the classes of the second output.
void PARTIS_WinnerClassPlanes(const PARTIS_Engine& engine, float* scores, std::uint8_t* mask, std::uint32_t skipClass,
                              bool rotate);
// People, but only those who hold the middle of a large region of class 3.
void PARTIS_PersonRegionPlane(const PARTIS_Engine& engine, float* scores, std::uint8_t* mask);

} // namespace nyxe::partis
