// The language of the tuning table: each rule gives a field a value, under conditions. Values are straight lines over
// one measured quantity, with limits, written as formulas: at_most(2 * G + 40, 85).
#pragma once

#include <array>
#include <cmath>
#include <limits>
#include <utility>
#include <vector>

#include "nyxa/tuning/tuning.h"

namespace nyxe::tuning {

// What rules can depend on. "Last" is the longest exposure.
enum class Quantity {
    kNothing,
    G,     // total gain of the last frame, whole
    L,     // its lux index
    x,     // its sensor gain
    gain,  // its total gain
    isp,   // its digital gain
    A0,    // the share of the denoised frame that most modes start from
    s,     // how much the noise exceeds that of a gain of 64, in hundreds
    faces, // 1 when the scene has any
    plexo, // 1 when the GPU merges
    kCount
};
using enum Quantity;

class Scene {
public:
    double& operator[](Quantity quantity) { return values_[static_cast<std::size_t>(quantity)]; }
    double operator[](Quantity quantity) const { return values_[static_cast<std::size_t>(quantity)]; }

private:
    std::array<double, static_cast<std::size_t>(kCount)> values_{};
};

// (times * quantity + shift) / by + plus, within limits. Whole fields drop the fraction of the quotient.
struct Value {
    Quantity of = kNothing;
    double times = 0;
    double shift = 0;
    double by = 1;
    double plus = 0;
    double low = -std::numeric_limits<double>::infinity();
    double high = std::numeric_limits<double>::infinity();
    bool steps = false; // drop the fraction of the quotient in any field

    constexpr Value(double constant) : plus(constant) {}
    constexpr Value(int constant) : plus(constant) {}
    constexpr Value(Quantity quantity) : of(quantity), times(1) {}

    double at(const Scene& scene, bool whole) const {
        const double quotient = (times * scene[of] + shift) / by;
        return std::fmin(std::fmax((whole || steps ? std::trunc(quotient) : quotient) + plus, low), high);
    }
};

constexpr Value operator*(double factor, Quantity quantity) {
    Value value(quantity);
    value.times = factor;
    return value;
}

constexpr Value operator+(Value value, double term) {
    (value.by == 1 && value.of != kNothing ? value.shift : value.plus) += term;
    value.low += term;
    value.high += term;
    return value;
}
constexpr Value operator-(Value value, double term) { return value + -term; }
constexpr Value operator+(Quantity quantity, double term) { return Value(quantity) + term; }
constexpr Value operator-(Quantity quantity, double term) { return Value(quantity) + -term; }

constexpr Value operator/(Value value, double divisor) {
    value.by = divisor;
    return value;
}
constexpr Value operator/(Quantity quantity, double divisor) { return Value(quantity) / divisor; }

constexpr Value operator-(Value value) {
    const double low = value.low;
    value.times = -value.times;
    value.shift = -value.shift;
    value.plus = -value.plus;
    value.low = -value.high;
    value.high = -low;
    return value;
}
constexpr Value operator-(double term, Value value) { return -value + term; }
constexpr Value operator-(double term, Quantity quantity) { return -Value(quantity) + term; }

constexpr Value within(Value value, double low, double high) {
    value.low = low;
    value.high = high;
    return value;
}
constexpr Value at_most(Value value, double high) { return within(value, value.low, high); }
constexpr Value at_least(Value value, double low) { return within(value, low, value.high); }

constexpr Value whole_steps(Value value) {
    value.steps = true;
    return value;
}

struct Condition {
    Quantity of;
    double low;
    double high;
    bool above; // `low` itself does not fulfil it

    constexpr Condition(Quantity quantity) : Condition(quantity, 1) {}
    constexpr Condition(Quantity quantity, double least, double most = std::numeric_limits<double>::infinity(),
                        bool strictly = false)
        : of(quantity), low(least), high(most), above(strictly) {}

    bool holds(const Scene& scene) const {
        const double value = scene[of];
        return (above ? value > low : value >= low) && value <= high;
    }
};

constexpr Condition operator>=(Quantity quantity, double limit) { return {quantity, limit}; }
constexpr Condition operator>(Quantity quantity, double limit) {
    return {quantity, limit, std::numeric_limits<double>::infinity(), true};
}
constexpr Condition operator<=(Quantity quantity, double limit) {
    return {quantity, -std::numeric_limits<double>::infinity(), limit};
}

struct Field {
    std::int32_t CaptureTuning::*whole = nullptr;
    float CaptureTuning::*real = nullptr;

    constexpr Field(std::int32_t CaptureTuning::*field) : whole(field) {}
    constexpr Field(float CaptureTuning::*field) : real(field) {}
};

struct Rule {
    Field field;
    Value value;
    std::vector<Condition> when = {}; // all of them
    bool add = false;                 // to what the field holds

    void apply(const Scene& scene, CaptureTuning& tuning) const {
        for (const Condition& condition : when)
            if (!condition.holds(scene)) return;
        const double result = value.at(scene, field.whole != nullptr);
        if (field.whole != nullptr)
            tuning.*field.whole = static_cast<std::int32_t>(result) + (add ? tuning.*field.whole : 0);
        else
            tuning.*field.real = static_cast<float>(result + (add ? tuning.*field.real : 0));
    }
};

inline Rule add(Field field, Value value, std::vector<Condition> when = {}) {
    return {field, value, std::move(when), true};
}

// The rules of some camera modes, in the order in which they apply.
struct ModeTuning {
    std::vector<int> modes;
    std::vector<Rule> rules;
};

const std::vector<Rule>& base_rules(); // every mode
const std::vector<ModeTuning>& mode_table();

} // namespace nyxe::tuning
