/*
 * Reads an input from a tensor file or, for names without .pb, through OpenCV as a picture, and
 * refuses it unless its dimensions equal those of the port.
 */
#include "netrun/picture.h"

#include <stdexcept>

#include <opencv2/imgcodecs.hpp>

namespace nyxe::tools {
namespace {

// Red, green and blue planes, or a single gray one.
Array read_picture(const std::string& file, const Port& port) {
    // A port of another rank than 4 gets 0 channels and so fails the test below.
    const std::int64_t channels = port.dims.size() == 4 ? port.dims[1] : 0;
    if (channels != 1 && channels != 3) throw std::runtime_error("the input '" + port.name + "' is no picture");
    const cv::Mat picture = cv::imread(file, channels == 1 ? cv::IMREAD_GRAYSCALE : cv::IMREAD_COLOR);
    if (picture.empty()) throw std::runtime_error("cannot read " + file);
    Array array{{1, channels, picture.rows, picture.cols}, onnx::TensorProto::UINT8, {}};
    // OpenCV interleaves colours as blue, green, red, so counting down writes the red plane first.
    // A gray picture has one pass, with c = 0.
    for (std::int64_t c = channels - 1; c >= 0; --c)
        for (int y = 0; y < picture.rows; ++y)
            for (int x = 0; x < picture.cols; ++x) array.values.push_back(picture.ptr(y)[x * channels + c]);
    return array;
}

} // namespace

Array read_input(const std::string& file, const Port& port) {
    const Array array = file.ends_with(".pb") ? read_array(file) : read_picture(file, port);
    if (array.dims != port.dims)
        throw std::runtime_error("the input '" + port.name + "' takes " + to_string(port.dims) + ", but " + file +
                                 " is " + to_string(array.dims));
    return array;
}

} // namespace nyxe::tools
