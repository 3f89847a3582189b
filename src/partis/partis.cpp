/*
 * Holds the module's entry points, which check their arguments and turn exhausted memory into an
 * error code. A caller creates an engine with PARTIS_Init, prepares a picture with
 * PARTIS_PreProcess, passes the result to PARTIS_DoSegment_SoftMaskOut for the mask, and ends with
 * PARTIS_Uninit. The engine carries the networks and work buffers through these calls. Its model
 * type and id decide how pictures are resized, how the networks run and which classes reach the
 * mask.
 */
#include "partis/partis.h"

#include <algorithm>
#include <cstdlib>

#include "base/legal_notice.h"
#include "partis/prepare.h"
#include "partis/run.h"
#include "partis/scores.h"
#include "partis/state.h"

namespace nyxe {

using namespace partis;

namespace {

struct IdRange {
    std::int32_t first, last;
};

// Both ends belong to a range. Every range is tried, so the tables need no order.
template <std::size_t kCount> bool contains(const IdRange (&ranges)[kCount], std::int32_t id) {
    return std::any_of(std::begin(ranges), std::end(ranges),
                       [id](const IdRange& range) { return range.first <= id && id <= range.last; });
}

// Models that always take areas, whatever the caller asks for.
constexpr IdRange kWantAreas[] = {{55, 55},     {60, 60},     {74, 74},     {121, 121},   {126, 126},
                                  {853, 853},   {1038, 1038}, {1041, 1042}, {1045, 1045}, {1048, 1048},
                                  {5007, 5008}, {5015, 5018}, {5025, 5034}, {5037, 5049}, {5053, 5056},
                                  {5058, 5058}, {5062, 5064}, {5068, 5069}, {5071, 5072}, {5075, 5075},
                                  {5087, 5087}, {7996, 7997}, {8005, 8006}, {8014, 8014}, {8303, 8303}};

// Models by what becomes of their scores. All others write every class but the first.
constexpr IdRange kAllButSecondClass[] = {{2006, 2006}, {5057, 5057}, {8000, 8003}, {8011, 8012},
                                          {8100, 8102}, {8108, 8109}, {8200, 8202}, {8208, 8210},
                                          {8214, 8215}, {8300, 8302}, {8304, 8304}};
constexpr IdRange kOnePlane[] = {{8204, 8205}, {8303, 8303}, {8007, 8008}, {8014, 8014},
                                 {8016, 8030}, {8211, 8213}, {141, 141},   {2015, 2015}};
constexpr std::int32_t kPeopleByRegion = 8031;
constexpr IdRange kWinnersRotated[] = {{8203, 8203}, {8207, 8207}, {76, 76},  {93, 93},
                                       {103, 104},   {124, 125},   {143, 143}};
constexpr std::int32_t kWinners = 8206;

// These types write the mask themselves and skip write_mask.
bool in_two_stages(std::uint32_t type) { return type >= 9 && type <= 15 && type != 12; }

// The first match wins, so the order of the tests matters if an id is in more than one table or
// its type is 8. The number passed on is the class to leave out. A model with two classes that
// reaches the last line writes a single plane, that of class 1.
void write_mask(const PARTIS_Engine& engine, float* scores, std::uint8_t* mask) {
    const std::int32_t id = engine.modelId;
    if (contains(kAllButSecondClass, id)) return PARTIS_ClassPlanes(engine, scores, mask, 1);
    if (engine.modelType == 8 || contains(kOnePlane, id)) return PARTIS_ScoresToMask(engine, scores, mask);
    if (id == kPeopleByRegion) return PARTIS_PersonRegionPlane(engine, scores, mask);
    if (contains(kWinnersRotated, id)) return PARTIS_WinnerClassPlanes(engine, scores, mask, 0, true);
    if (id == kWinners) return PARTIS_WinnerClassPlanes(engine, scores, mask, 0, false);
    PARTIS_ClassPlanes(engine, scores, mask, 0);
}

} // namespace

PARTIS_Engine::PARTIS_Engine(void* memory_manager, std::int32_t id, PARTIS_ModelDesc model)
    : PARTIS_ModelDesc(std::move(model)), modelId(id), memMgr(memory_manager) {
    // Reads netDescs because model has been moved from by now. The networks are held by pointer
    // since PARTIS_Net cannot be copied or moved, which a growing vector of them would need. They
    // are not loaded until start.
    for (const PARTIS_NetDesc& net : netDescs) nets.push_back(std::make_unique<PARTIS_Net>(net, memory_manager));
}

// Stops at the first network that fails to load; those loaded before it stay until the engine is
// deleted.
std::int32_t PARTIS_Engine::start() {
    if (nets.empty()) return kPartisNoModel;
    for (const auto& net : nets) {
        const std::int32_t result = net->Load();
        if (result != 0) return result;
    }
    const auto is = [this](std::initializer_list<std::uint32_t> types) {
        return std::find(types.begin(), types.end(), modelType) != types.end();
    };
    // A type may need more than one buffer: 4 gets maskA and maskB, 5 gets maskB and maskImage.
    // All begin as zeros and have one byte for each input pixel.
    if (is({1, 4, 13, 15})) maskA = take_zeroed<std::uint8_t>(input_pixels(), memMgr);
    if (is({3, 4, 5, 10, 11, 18})) maskB = take_zeroed<std::uint8_t>(input_pixels(), memMgr);
    if (is({5})) maskImage = take_zeroed<std::uint8_t>(input_pixels(), memMgr);
    if (is({7})) {
        // Type 7 must describe at least two outputs for its first network, as both are sized here.
        workOut0 = take_zeroed<float>(nets[0]->outputs()[0].size(), memMgr);
        workOut1 = take_zeroed<float>(nets[0]->outputs()[1].size(), memMgr);
    }
    return 0;
}

void PARTIS_GetVersion(PARTIS_VersionInfo* version) {
    if (version == nullptr) return;
    *version = {3,           1, 125235279, 3, "Telvane_Partis_3.1.125235279.3 (Sep 17 2021 09:10:03)", "09/17/2021",
                kLegalNotice};
}

std::int32_t PARTIS_Init(void* memory_manager, std::int32_t model_id, PARTIS_Engine** engine) {
    constexpr std::int32_t kLastId = 19998;
    // The caller's pointer must be null beforehand, so an engine that is still in use cannot be
    // overwritten and lost.
    if (engine == nullptr || *engine != nullptr || model_id < 1 || model_id > kLastId)
        return KEL_NYXE_ERR_INVALID_PARAM;
    return within_memory([&] {
        *engine = new PARTIS_Engine(memory_manager, model_id, PARTIS_FindModel(model_id));
        // The engine is already in the caller's hands when start runs. If start fails, it still
        // exists and has to go through PARTIS_Uninit before another PARTIS_Init with the same
        // pointer.
        return (*engine)->start();
    });
}

void PARTIS_Uninit(PARTIS_Engine** engine) {
    // The caller's pointer becomes null, so a second call deletes null, which does nothing, and
    // PARTIS_Init accepts the pointer again.
    if (engine != nullptr) delete std::exchange(*engine, nullptr);
}

std::int32_t PARTIS_GetSegWHC(const PARTIS_Engine* engine, std::uint32_t* width, std::uint32_t* height,
                              std::uint32_t* channels) {
    if (engine == nullptr || width == nullptr || height == nullptr || channels == nullptr)
        return KEL_NYXE_ERR_INVALID_PARAM;
    *width = engine->outputWidth;
    *height = engine->outputHeight;
    *channels = engine->outputChannels;
    return 0;
}

std::int32_t PARTIS_PreProcess(PARTIS_Engine* engine, const OvlxImage* source, const __tag_rect* region,
                               std::uint32_t angle, std::uint8_t* prepared, std::uint8_t mode) {
    if (engine == nullptr || source == nullptr || prepared == nullptr) return KEL_NYXE_ERR_INVALID_PARAM;
    const std::uint32_t type = engine->modelType;
    // For these models the mode is replaced before it is checked, so any value is accepted. All
    // others take only 0 or 1.
    if (type == 9 || (type >= 13 && type <= 15) || contains(kWantAreas, engine->modelId))
        mode = static_cast<std::uint8_t>(ResizeMode::kAreas);
    else if (mode > 1)
        return KEL_NYXE_ERR_INVALID_PARAM;
    return within_memory(
        [&] { return PARTIS_PrepareInput(*engine, *source, region, angle, prepared, ResizeMode{mode}); });
}

std::int32_t PARTIS_DoSegment_SoftMaskOut(PARTIS_Engine* engine, const std::uint8_t* prepared, std::uint8_t* mask) {
    if (engine == nullptr || prepared == nullptr || mask == nullptr) return KEL_NYXE_ERR_INVALID_PARAM;
    // An engine whose start found no networks can still arrive here, and the steps below use the
    // first network.
    if (engine->nets.empty()) return kPartisNoModel;
    return within_memory([&] {
        std::int32_t result;
        if (in_two_stages(engine->modelType)) {
            result = PARTIS_RunModelType9to15(*engine, prepared, mask);
        } else {
            // Room for every class plane, taken anew for each call: 320 x 320 with 2 classes needs
            // 204800 floats.
            const auto scores = take<float>(engine->output_pixels() * engine->outputChannels, engine->memMgr);
            result = PARTIS_RunStep(*engine, prepared, scores.data());
            // If the run fails, nothing is written to the mask here.
            if (result == 0) write_mask(*engine, scores.data(), mask);
        }
        // Smoothing works on the finished mask, so it comes last and only after success.
        if (result == 0 && engine->smoothEnabled) PARTIS_SmoothMask(*engine, mask);
        return result;
    });
}

} // namespace nyxe
