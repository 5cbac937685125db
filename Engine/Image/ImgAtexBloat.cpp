#include "Engine/Image/ImgAtexBloat.h"

#include "Base/rtl/Array.h"
#include "Base/rtl/Log.h"
#include "Engine/Image/ImgAtex.h"
#include "Engine/Image/ImgBlt.h"
#include "Engine/Image/ImgMem.h"
#include "Engine/Image/ImgScale.h"

#include <memory>

struct AtexBloatState {
    ImgFileInfo info;            // with the levels that came
    u32         levels = 0;      // that it will have
    u32         generated = 0;   // levels of the ARGB 8888 image that are there
    u32         converted = 0;   // levels of the texture that are there
    ImgMipChain image = nullptr;
    ImgMipChain argb = nullptr;

    ~AtexBloatState() {
        MemFree(image);
        MemFree(argb);
    }
};

namespace {

constexpr f32 SHARPNESS = 1;

enum class Progress { Working, Done, Failed };

bool Load(AtexBloatState& state, ImgBytes data) {
    if (!ImgAtexProbe(data, state.info)) {
        LogPrintf(LOG_ERROR, "DnBloat: load failed");
        return false;
    }
    state.levels = ImgCalcMipLevels(state.info.size);
    state.converted = state.info.levels;
    state.image = ImgMemAlloc(state.info.format, state.info.size, 0, nullptr);
    ImgAtexDecode(data, state.info, state.image, nullptr);
    return true;
}

void ConvertFirstLevels(AtexBloatState& state) {
    state.argb = ImgMemAlloc(IMG_ARGB_8888, state.info.size, 0, nullptr);
    ImgBltConvert(state.argb, nullptr, IMG_ARGB_8888, nullptr, state.image, nullptr, state.info.format, nullptr,
                  state.info.size, state.info.levels, 0, nullptr);
    state.generated = state.info.levels;
}

void GenerateLevel(AtexBloatState& state) {
    const u32 level = state.generated++;
    ImgScaleResample(reinterpret_cast<u32*>(state.argb[level]), ImgCalcLevelSize(state.info.size, level),
                     reinterpret_cast<const u32*>(state.argb[level - 1]), ImgCalcLevelSize(state.info.size, level - 1),
                     SHARPNESS);
}

void ConvertLevelBack(AtexBloatState& state) {
    const u32 level = state.converted++;
    ImgBltConvert(state.image + level, nullptr, state.info.format, nullptr, state.argb + level, nullptr, IMG_ARGB_8888,
                  nullptr, ImgCalcLevelSize(state.info.size, level), 1, 0, nullptr);
}

Progress Step(AtexBloatState& state, ImgBytes data, TArray<u8>& out) {
    if (!state.image)
        return Load(state, data) ? Progress::Working : Progress::Failed;
    if (!state.argb)
        ConvertFirstLevels(state);
    else if (state.generated < state.levels)
        GenerateLevel(state);
    else if (state.converted < state.levels)
        ConvertLevelBack(state);
    else if (ImgAtexWrite(state.image, nullptr, state.info.format, state.info.size, state.levels, out))
        return Progress::Done;
    else
        return Progress::Failed;
    return Progress::Working;
}

}  // namespace

bool ImgAtexBloat(size_t bytes, const void* data, TArray<u8>& out, AtexBloatState** state) {
    std::unique_ptr<AtexBloatState> work(state && *state ? *state : new AtexBloatState);
    const ImgBytes input(static_cast<const u8*>(data), bytes);
    Progress progress = Step(*work, input, out);
    while (!state && progress == Progress::Working)
        progress = Step(*work, input, out);
    if (state)
        *state = progress == Progress::Working ? work.release() : nullptr;
    return progress != Progress::Failed;
}
