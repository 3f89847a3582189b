/*
 * Draws synthetic scenes through a known homography and asks the registration to find it again. A
 * Registration is built from the reference image; find then takes a list of frames and gives one
 * optional homography per frame, which maps reference positions to frame positions. Reference and
 * frames get their noise from different seeds, so they share the scene but not the grain. Results
 * are judged by the worst corner in pixels, by the lamps, or by there being no result. Other tests
 * call the parts directly: the comparison of tiles, the shifts of single tiles and the weighing of
 * two motions.
 */
#include "registration/registration.h"

#include <gtest/gtest.h>

#include "texture.h"

namespace nyxe::registration {

TEST(Registration, FindsTheMotionFarOffAndInNoise) {
    const cv::Size size(1024, 768);
    // Each case has its own limit in pixels for the worst corner. The step forward zooms about
    // (510, 380), since 1.01 * 510 - 5.1 = 510, while the step back also carries the middle (512,
    // 384) to about (527, 374).
    const struct {
        const char* name;
        Homography truth;
        double noise, contrast, error;
    } cases[] = {
        {"still", kIdentity, 0, 0.1, 0.1},
        {"strongly shaken", camera_turn(size, 0.75, {130, -90}, 0.1), 0, 0.1, 0.2},
        {"strongly turned", hand_shake(size, 3, 10, 5), 0, 0.6, 0.5},
        {"a step forward", {1.01, 0, -5.1, 0, 1.01, -3.8, 0, 0, 1}, 2, 0.3, 0.3},
        {"a step back", {0.98, 0, 25, 0, 0.98, -2, 0, 0, 1}, 6, 0.6, 0.5},
    };
    for (const auto& c : cases) {
        const Registration registration(faint_image(size, kIdentity, c.noise, 1, c.contrast));
        const auto found = registration.find({faint_image(size, c.truth, c.noise, 2, c.contrast)})[0];
        ASSERT_TRUE(found) << c.name;
        EXPECT_LT(corner_error(*found, c.truth, size), c.error) << c.name;
    }
}

// Turned by so much, the pictures as a whole no longer look alike. Their corners still do.
TEST(Registration, FindsAStrongTurnByItsCorners) {
    const cv::Size size(512, 384);
    // A corner lies 320 pixels from the middle, so six degrees alone move it by 2 * 320 * sin(3
    // degrees), about 33 pixels.
    const Homography truth = hand_shake(size, 6, 10, 5);
    const Registration registration(faint_image(size, kIdentity, 6, 1, 0.6));
    const auto found = registration.find({faint_image(size, truth, 6, 2, 0.6)})[0];
    ASSERT_TRUE(found);
    EXPECT_LT(corner_error(*found, truth, size), 0.5);
}

// Nearly all of the picture is noise.
TEST(Registration, FindsTheLampsOfADarkScene) {
    const cv::Size size(384, 288);
    const cv::Point2d lamps[] = {{70, 250}, {270, 255}, {330, 160}};
    const auto look = [&](const Homography& camera, int seed) {
        // The ground is 3 with a deviation of 1, so in 8 bits it has only a few grey levels.
        cv::Mat image(size, CV_32FC1, cv::Scalar(3)), grain(size, CV_32FC1);
        for (const cv::Point2d& lamp : lamps)
            cv::circle(image, map_point(camera, lamp), 5, cv::Scalar(255), cv::FILLED, cv::LINE_AA);
        cv::RNG(static_cast<std::uint64_t>(seed)).fill(grain, cv::RNG::NORMAL, 0, 1);
        cv::Mat(image + grain).convertTo(image, CV_8U);
        return image;
    };
    const Registration registration(look(kIdentity, 1));
    for (const cv::Point shift : {cv::Point(3, 1), {-9, 7}, {20, -12}}) {
        const Homography truth = hand_shake(size, 0, shift.x, shift.y);
        // The square keeps the seed positive for the shift of -9 too. The seeds are 11, 83 and
        // 402, so none is the reference's 1.
        const auto found = registration.find({look(truth, 2 + shift.x * shift.x)})[0];
        ASSERT_TRUE(found) << shift;
        // The lamps are all there is to hold on to, so the error is measured at them and not at
        // the corners, where a slight turn would be magnified.
        for (const cv::Point2d& lamp : lamps)
            EXPECT_LT(cv::norm(map_point(*found, lamp) - map_point(truth, lamp)), 1) << shift << lamp;
    }
}

// Every lens of a phone, in the light and where single pixels show nothing but noise.
TEST(Registration, FollowsACameraThatTurns) {
    const cv::Size size(1024, 768);
    const double focal_lengths[] = {0.4, 0.75, 2.5}; // in widths of the picture
    const struct {
        double right, down, roll; // in pixels at the middle of the picture, and degrees
    } shakes[] = {{0, 0, 0}, {12, -7, 0.1}, {-60, 35, -0.5}, {100, 90, 1}};
    for (const double noise : {1.0, 12.0}) {
        // One reference serves eight frames at each noise: all four shakes for the focal length
        // 0.75 and the two small ones for each of the others.
        const Registration registration(faint_image(size, kIdentity, noise, 1));
        for (const double focal_length : focal_lengths)
            for (const auto& shake : shakes) {
                if (focal_length != 0.75 && std::abs(shake.right) > 50) continue; // other lenses are steadier
                SCOPED_TRACE(testing::Message()
                             << "noise " << noise << ", focal length " << focal_length << ", shift " << shake.right);
                const Homography truth = camera_turn(size, focal_length, {shake.right, shake.down}, shake.roll);
                const auto found = registration.find({faint_image(size, truth, noise, 2)})[0];
                ASSERT_TRUE(found);
                // The scene spans about 24 grey levels at the default contrast. A noise of 12
                // drowns single pixels in that, hence the wider limit.
                EXPECT_LT(corner_error(*found, truth, size), noise > 1 ? 1.3 : 0.06);
            }
    }
}

// Somebody in a striped pullover passes with a lamp, and nothing else in the picture is as clear.
TEST(Registration, FollowsTheCameraAndNotWhoWalksBy) {
    const cv::Size size(1024, 768);
    // The copy of the image shares its pixels with the argument, so this draws into the argument
    // itself. Each call passes a fresh image.
    const auto with_walker = [](cv::Mat image, cv::Point at) {
        for (int stripe = 0; stripe < 10; ++stripe)
            cv::rectangle(image, cv::Rect(at.x, at.y + 30 * stripe, 90, 15), cv::Scalar(120), cv::FILLED);
        cv::circle(image, at + cv::Point(-60, 100), 20, cv::Scalar(255), cv::FILLED);
        return image;
    };
    const Registration registration(with_walker(faint_image(size, kIdentity, 2, 1), {500, 300}));
    for (const int shift : {-60, 20, 90}) {
        const Homography truth = hand_shake(size, 0.1, shift, 25);
        // The camera moves the scene by (shift, 25) and the walker by (30 + shift, 25), so an
        // answer that follows the walker is off by about 30 pixels.
        const auto found = registration.find({with_walker(faint_image(size, truth, 2, 2), {530 + shift, 325})})[0];
        ASSERT_TRUE(found) << shift;
        EXPECT_LT(corner_error(*found, truth, size), 0.5) << shift;
    }
}

// Lays the same frame into two larger images, one with 0 and one with a million around it. The
// frame is a view into that memory, so a read beside it would not crash but change the sum. The
// shifts push towards the upper left and the lower right. Results that are equal to the last bit
// show that nothing from outside took part.
TEST(PictureTiles, ReadNothingBesideTheFrame) {
    const cv::Rect inside(40, 40, 100, 100);
    cv::Mat image;
    textured_image({180, 180}).convertTo(image, CV_32F);
    const PictureTiles tiles(NoisePyramid{image(inside).clone()});
    for (const cv::Point2d shift : {cv::Point2d(-1, 0), {0, -1}, {-1, -1}, {-0.5, -0.5}, {66, 66}}) {
        double slopes[2];
        for (const int beside : {0, 1}) {
            cv::Mat surrounded(image.size(), CV_32FC1, cv::Scalar(1e6 * beside));
            image(inside).copyTo(surrounded(inside));
            slopes[beside] = tiles.compare(0, surrounded(inside), kIdentity, {1, 1}, shift).xx;
        }
        EXPECT_EQ(slopes[0], slopes[1]) << shift;
    }
}

// Someone near fills most of the coarse tile. Where a tile beside them would follow, the frame has ended.
TEST(TileRegistration, FollowsNobodyOutOfTheFrame) {
    constexpr int kCamera = 15, kStep = 4, kSide = 68; // pixels
    const auto pyramid = [&](int camera, int step) {
        // Cuts a window out of a wider picture. A larger shift starts it further left, so the
        // content moves right by as many pixels.
        const auto seen = [&](double contrast, int shift) {
            const cv::Mat image = faint_image({200, kSide}, kIdentity, 1, step, contrast);
            return cv::Mat(image, cv::Rect(100 - shift, 0, kSide, kSide)).clone();
        };
        cv::Mat image = seen(0.2, camera), half;
        // The near person's right edge: kPictureTile - 4 in the reference and kPictureTile + 15 in
        // the frame. That is 19 pixels further, just as far as the person's texture moves.
        const int end = kPictureTile - kStep + camera + step;
        seen(0.8, camera + step).colRange(0, end).copyTo(image.colRange(0, end));
        image.convertTo(image, CV_32F);
        cv::resize(image, half, {}, 0.5, 0.5, cv::INTER_AREA);
        // Averaging four pixels halves the deviation of independent noise, and doubling the level
        // restores it, so both levels are equally noisy.
        return NoisePyramid{image, 2 * half};
    };
    const TileRegistration registration(pyramid(0, 0));
    // The homography already holds the camera's 15 pixels, so the tiles tell what is left: 4 for
    // the person in column 0 and nothing for the wall in column 1.
    LocalShifts shifts = registration.follow(pyramid(kCamera, kStep), {1, 0, kCamera, 0, 1, 0, 0, 0, 1});
    for (int y = 0; y < shifts.tiles().height; ++y) {
        EXPECT_NEAR(shifts.tile(0, y).x, kStep, 0.5);
        EXPECT_NEAR(shifts.tile(1, y).x, 0, 0.5);
    }
}

// People in striped pullovers, all of whom go one way.
cv::Mat with_crowd(const cv::Mat& wall, int people, const Homography& camera, int steps, double noise, int seed) {
    // Only the translation is read, cut to whole pixels, so the camera must be a plain shift. The
    // callers pass the identity or hand_shake with zero degrees.
    const cv::Point shift(static_cast<int>(camera[2]), static_cast<int>(camera[5]));
    cv::Mat crowd(wall.size(), CV_8UC1, cv::Scalar(0));
    for (int person = 0; person < people; ++person)
        for (int stripe = 0; stripe < 14; ++stripe)
            cv::rectangle(
                crowd,
                cv::Rect(cv::Point(40 + 960 / people * person + steps, 200 + 40 * stripe) + shift, cv::Size(90, 20)),
                cv::Scalar(stripe % 3 == 0 ? 70 : 45), cv::FILLED);
    cv::Mat grain(wall.size(), CV_8UC1), image = wall.clone();
    // Samples of 8 bits cannot be negative, so the grain is drawn around 20 and the 20 is taken
    // off below. The 1000 gives the crowd other grain than the wall.
    cv::RNG(static_cast<std::uint64_t>(seed + 1000)).fill(grain, cv::RNG::NORMAL, 20, noise);
    // The crowd without its grain is also the mask: where it is 0, the wall stays.
    cv::Mat(crowd + grain - 20).copyTo(image, crowd);
    return image;
}

// They fill more of the picture than the faint wall behind them shows.
cv::Mat wall_behind_crowd(const Homography& camera, int steps, double noise, int seed) {
    // At this contrast the wall spans about five grey levels.
    cv::Mat wall = faint_image({1024, 768}, camera, noise, seed, 0.02);
    const cv::Point shift(static_cast<int>(camera[2]), static_cast<int>(camera[5]));
    // The lowest lamp ends at row 132 and the crowd begins at row 200, both moved by the same
    // shift, so nobody covers a lamp.
    for (const cv::Point lamp : {cv::Point(140, 90), {420, 60}, {700, 110}, {930, 70}})
        cv::circle(wall, lamp + shift, 22, cv::Scalar(255), cv::FILLED);
    return with_crowd(wall, 6, camera, steps, noise, seed);
}

TEST(Registration, LampsTellWhichWayACrowdDoesNotGo) {
    const cv::Size size(1024, 768);
    const Registration registration(wall_behind_crowd(kIdentity, 0, 3, 1));
    // The crowd goes 32 pixels on top of the camera's shift, so an answer that follows it misses
    // by 32 where 2 are allowed.
    for (const int shift : {-16, 0, 20}) {
        const Homography truth = hand_shake(size, 0, shift, 0);
        const auto found = registration.find({wall_behind_crowd(truth, 32, 3, 2)})[0];
        ASSERT_TRUE(found) << shift;
        EXPECT_LT(corner_error(*found, truth, size), 2) << shift;
    }
}

// No lamp tells them apart. In the first frame a hand could have done what the people did, but not in all of them.
TEST(Registration, FramesTellTogetherWhoWalks) {
    const cv::Size size(1024, 768);
    const auto look = [&](const Homography& camera, int steps, int seed) {
        return with_crowd(faint_image(size, camera, 8, seed, 0.03), 5, camera, steps, 8, seed);
    };
    std::vector<cv::Mat> images;
    std::vector<Homography> truth;
    for (int frame = 1; frame <= 4; ++frame) {
        // The camera goes back and forth, by (1, 4), (8, 0), (-6, 4) and (1, 0), while the crowd
        // goes on evenly by 16 pixels a frame.
        truth.push_back(hand_shake(size, 0, 7 * (frame % 3) - 6, 4 * (frame % 2)));
        images.push_back(look(truth.back(), 16 * frame, frame + 1));
    }
    const cv::Mat reference = look(kIdentity, 0, 1);
    // The frames go into one call, since a single one does not settle who moved.
    const auto found = Registration(reference).find(images);
    for (std::size_t i = 0; i < images.size(); ++i) {
        ASSERT_TRUE(found[i]) << i;
        EXPECT_LT(corner_error(*found[i], truth[i], size), 2) << i;
    }
}

// Between any two of the frames, the crowd is what can be seen best.
TEST(Registration, FramesOfABurstDoNotFollowACrowd) {
    const cv::Size size(1024, 768);
    std::vector<cv::Mat> images;
    std::vector<Homography> truth;
    for (int frame = 1; frame <= 5; ++frame) {
        truth.push_back(hand_shake(size, 0, 7 * (frame % 3) - 6, 4 * (frame % 2)));
        // The crowd is 36 pixels on in the first frame and only 6 more in each later one, so
        // between neighbouring frames its motion is small enough to pass for the camera's.
        images.push_back(wall_behind_crowd(truth.back(), 30 + 6 * frame, 8, frame + 1));
    }
    const auto found = Registration(wall_behind_crowd(kIdentity, 0, 8, 1)).find(images);
    for (std::size_t i = 0; i < images.size(); ++i) {
        ASSERT_TRUE(found[i]) << i;
        EXPECT_LT(corner_error(*found[i], truth[i], size), 2) << i;
    }
}

// Nobody walks there. What noise makes of two motions is no reason to leave out the little that shows the right one.
TEST(Registration, SeesNoCrowdInDarkClouds) {
    const cv::Size size(640, 480);
    const auto look = [&](int seed) {
        cv::Mat image;
        // Dividing by the noise of 12 leaves grain with a deviation of about 1.
        faint_image(size, kIdentity, 12, seed, 0.05).convertTo(image, CV_32F, 1.0 / 12);
        return image;
    };
    const cv::Mat reference = look(1), frame = look(2);
    // Both images show the scene unmoved, so the identity is right and the shift by (5, -3) is its
    // wrong rival.
    const Ways ways = compare_ways(reference, frame, {kIdentity, hand_shake(size, 0, 5, -3)});
    ASSERT_EQ(ways.size(), 2);
    const cv::Mat left_out = passing(reference, frame, kIdentity, ways[1].difference);
    EXPECT_LT(cv::countNonZero(left_out), 0.02 * left_out.total());
}

// At -4.5 degrees the roll alone moves a corner, 640 pixels from the middle, by about 50 pixels.
// The answer must still be within one.
TEST(Registration, FindsATurnInTheDark) {
    const cv::Size size(1024, 768);
    const Registration registration(faint_image(size, kIdentity, 6, 1));
    for (const double degrees : {-4.5, -3.0, 2.0, 4.0}) {
        const Homography truth = camera_turn(size, 0.75, {40, -25}, degrees);
        const auto found = registration.find({faint_image(size, truth, 6, 2)})[0];
        ASSERT_TRUE(found) << degrees;
        EXPECT_LT(corner_error(*found, truth, size), 1) << degrees;
    }
}

// Where the images have nothing in common, the right answer is none. A flat frame is tried against
// the texture and against another flat one, and pure noise takes both roles, as frame and as
// reference, since either side can lack structure.
TEST(Registration, DoesNotGuess) {
    const cv::Size size(512, 384);
    const cv::Mat flat = cv::Mat::zeros(size, CV_8UC1);
    const Registration registration(faint_image(size, kIdentity, 3, 1));
    EXPECT_FALSE(registration.find({flat})[0]);
    EXPECT_FALSE(Registration(flat).find({flat})[0]);
    // The seeds start at 2 because the reference's own grain was drawn with 1.
    for (int seed = 2; seed < 12; ++seed) {
        cv::Mat noise(size, CV_8UC1);
        cv::RNG(static_cast<std::uint64_t>(seed)).fill(noise, cv::RNG::NORMAL, 30, 6);
        EXPECT_FALSE(registration.find({noise})[0]);
        EXPECT_FALSE(Registration(noise).find({faint_image(size, kIdentity, 0, 1)})[0]);
    }
}

} // namespace nyxe::registration
