/*
 * Puts together the name by which the log calls a device: "arm64", a family from a table and a
 * driver's line. gpu_key() asks for the family first, because the driver's part depends on it;
 * log_missing_programs() reads the phone's name and logs the result. What the tables do not know
 * is logged and gets a general family or an empty part, so a name comes out in either case.
 */
#include "quietnet/gpu_key.h"

#include "android/android_system.h"

namespace nyxe::quietnet {

namespace {

using ocl::Vendor;

void log(const char* format, const std::string& text) {
    __android_log_print(kAndroidLogInfo, "QUIETNET", format, text.c_str());
}

bool contains(std::string_view text, std::string_view part) { return text.find(part) != text.npos; }

// A longer number is another model.
bool names_model(std::string_view text, std::string_view model) {
    // Looks at the first place alone: in "Mali-G710" the model "Mali-G71" is followed by a 0 and
    // does not fit, while "Mali-G78 MP14" names "Mali-G78".
    const std::size_t found = text.find(model);
    if (found == text.npos) return false;
    const std::string_view rest = text.substr(found + model.size());
    // An empty model fits any text, even one that begins with a digit.
    return model.empty() || rest.empty() || rest[0] < '0' || rest[0] > '9';
}

// One row of the table. A row with a product must stand above the general one for its model, or it
// is never reached.
struct Family {
    Vendor vendor;
    std::string_view model;   // in the device's name, Adreno's in its driver's
    std::string_view product; // of the phone; any when empty
    std::string_view key;
};

// The first that fits counts.
constexpr Family kFamilies[] = {
    {Vendor::kPocl, "", "", "_pocl"},
    {Vendor::kIntel, "Intel(R) HD Graphics 4600", "", "_intel_4600"},
    {Vendor::kIntel, "Intel(R) UHD Graphics 630", "", "_intel_630"},
    {Vendor::kAmd, "gfx1040", "", "_amd_gfx1040"},
    {Vendor::kUnknown, "Xclipse 920", "", "_amd_gfx1040"},
    {Vendor::kQualcomm, "Adreno(TM) 730", "", "_adreno_730"},
    {Vendor::kQualcomm, "Adreno(TM) C500", "", "_adreno_730"},
    {Vendor::kQualcomm, "Adreno(TM) 740", "", "_adreno_730"},
    {Vendor::kQualcomm, "Adreno(TM) 660", "", "_adreno_640"},
    {Vendor::kQualcomm, "Adreno(TM) 650", "", "_adreno_640"},
    {Vendor::kQualcomm, "Adreno(TM) 640", "", "_adreno_640"},
    {Vendor::kQualcomm, "Adreno(TM) 630", "", "_adreno_640"},
    {Vendor::kQualcomm, "Adreno(TM) 620", "", "_adreno_640"},
    {Vendor::kQualcomm, "Adreno(TM) 618", "", "_adreno_640"},
    {Vendor::kQualcomm, "Adreno(TM) 616", "", "_adreno_640"},
    {Vendor::kQualcomm, "Adreno(TM) 615", "", "_adreno_640"},
    {Vendor::kQualcomm, "Adreno(TM) 612", "", "_adreno_640"},
    {Vendor::kQualcomm, "Adreno(TM) 610", "", "_adreno_640"},
    {Vendor::kArm, "Mali-G78", "", "_mali_g77"},
    {Vendor::kArm, "Mali-G77", "", "_mali_g77"},
    {Vendor::kArm, "Mali-G710", "", "_mali_g77"},
    {Vendor::kArm, "Mali-G610", "", "_mali_g77"},
    {Vendor::kArm, "Mali-G76", "MERLO-KT5", "_mali_g76_merlo_kt5"},
    {Vendor::kArm, "Mali-G76", "", "_mali_g76"},
    {Vendor::kArm, "Mali-G72", "", "_mali_g72"},
    {Vendor::kArm, "Mali-G71", "", "_mali_g71"},
    {Vendor::kArm, "Mali-G68", "", "_mali_g77"},
    {Vendor::kArm, "Mali-G57", "", "_mali_g77"},
    {Vendor::kArm, "Mali-G52", "MERLO-KT3", "_mali_g52_merlo_kt3"},
    {Vendor::kArm, "Mali-G52", "", "_mali_g76"},
    {Vendor::kArm, "Mali-G31", "", "_mali_g31"},
    {Vendor::kArm, "Mali-TDVX", "", "_mali_g31"},
};

std::string_view family_key(const ocl::Device& device, std::string_view product) {
    const std::string& model = device.vendor == Vendor::kQualcomm ? device.driver : device.name;
    // Vendor, model and product must all fit; an empty product is found in any name.
    for (const Family& family : kFamilies)
        if (family.vendor == device.vendor && names_model(model, family.model) && contains(product, family.product))
            return family.key;
    // Reached only when no row fits: an unknown Adreno becomes "_adreno_730", a Mali gets no
    // family.
    log("Unsupported device = %s.\n", model);
    if (device.vendor == Vendor::kAmd || contains(model, "Xclipse")) return "_amd";
    return device.vendor == Vendor::kQualcomm ? "_adreno_730" : "";
}

std::string_view driver_key(const ocl::Device& device, std::string_view family) {
    // The family is asked too, as "Xclipse 920" has the vendor kUnknown but the same key as the
    // AMD part.
    if (device.vendor == Vendor::kAmd || family == "_amd_gfx1040") return "_3213";
    if (device.vendor != Vendor::kArm) return "";
    constexpr std::string_view kLines[][2] = {
        {"v1.r38p1", "_r38p1"}, {"v1.r32p1", "_r32p1"}, {"v1.r26p0", "_r26p0"}, {"v1.r19p0", "_r19p0"}};
    for (const auto& [text, key] : kLines)
        if (contains(device.driver, text)) return key;
    log("Unsupported device_version = %s.\n", device.driver);
    return "";
}

} // namespace

// A Mali-G78 with a driver of v1.r32p1 gives "arm64_mali_g77_r32p1".
std::string gpu_key(const ocl::Device& device, std::string_view product) {
    const std::string_view family = family_key(device, product);
    std::string key = "arm64";
    return key.append(family).append(driver_key(device, family));
}

void log_missing_programs(const ocl::Device& device) {
    // Zeroed, so that an unset property leaves an empty name, which fits only rows without a
    // product.
    char product[kPropertyValueMax] = {};
    __system_property_get("ro.product.device", product);
    log("cannot find binary: %s\n", gpu_key(device, product));
}

} // namespace nyxe::quietnet
