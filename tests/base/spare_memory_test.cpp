/*
 * Checks that memory handed out by spare_mat and spare_copy stays with its matrix while in use,
 * and that return_spare_memory takes only what is free. Contents serve as evidence: changed
 * samples would reveal memory shared by two matrices, and zeros reveal memory that was really
 * given back.
 */
#include "base/spare_memory.h"

#include <vector>

#include <gtest/gtest.h>

#include "base/parallel.h"

namespace nyxe {
namespace {

constexpr int kSide = 1024;

TEST(SpareMemory, MatricesKeepTheirSamplesWhileOthersComeAndGo) {
    std::vector<cv::Mat> kept(32);
    parallel_each(static_cast<int>(kept.size()), [&](int i) {
        for (int round = 0; round < 8; ++round) {
            const cv::Mat passing(kSide, kSide, CV_16UC1, cv::Scalar(round));
            cv::Mat copy = spare_copy(passing);
            // The kept matrices are made in different rounds and filled again in each later one,
            // while other threads take memory and return it.
            if (round == i % 8) kept[static_cast<std::size_t>(i)] = spare_mat(kSide, kSide + i, CV_32SC1);
            if (round >= i % 8) kept[static_cast<std::size_t>(i)].setTo(i);
            if (round == 5) return_spare_memory(kSide);
            EXPECT_EQ(cv::countNonZero(copy != passing), 0);
        }
    });
    return_spare_memory();
    for (int i = 0; i < static_cast<int>(kept.size()); ++i) {
        const cv::Mat& mat = kept[static_cast<std::size_t>(i)];
        EXPECT_EQ(cv::countNonZero(mat != i), 0) << i;
    }
}

#if !defined(__SANITIZE_ADDRESS__) // there such matrices come from the heap
TEST(SpareMemory, GivesBackAllButWhatIsKept) {
    // Reads a new matrix without writing to it, so the count shows what its memory held before.
    // The first return may keep 4 MiB, just one such matrix; the second keeps nothing.
    const auto ones = [] { return cv::countNonZero(spare_mat(kSide, kSide, CV_32SC1)); };
    spare_mat(kSide, kSide, CV_32SC1).setTo(1);
    return_spare_memory(std::size_t{4} * kSide * kSide);
    EXPECT_EQ(ones(), kSide * kSide);
    return_spare_memory();
    EXPECT_EQ(ones(), 0);
}
#endif

TEST(SpareMemory, WhatDoesNotFitComesFromTheHeap) {
    std::vector<cv::Mat> mats;
    for (int i = 0; i < 40; ++i) mats.push_back(spare_mat(2 * kSide, kSide, CV_32SC1)); // 320 MiB of addresses
    mats.front().setTo(1);
    mats.back().setTo(2);
    EXPECT_EQ(mats.front().at<int>(5, 5), 1);
    EXPECT_EQ(mats.back().at<int>(5, 5), 2);
}

} // namespace
} // namespace nyxe
