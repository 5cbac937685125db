/*
 * Completes the mip chain of an ATEX texture as a small state machine. Step picks the next piece
 * of work from the state alone: a null chain means that decoding or the ARGB conversion is still
 * to come, and the two counters tell which levels are left. With one stored level out of four, it
 * takes nine steps: decode, convert, generate three, convert three, write.
 */
#include "Engine/Image/ImgAtexBloat.h"

#include "Base/rtl/Array.h"
#include "Base/rtl/Log.h"
#include "Engine/Image/ImgAtex.h"
#include "Engine/Image/ImgBlt.h"
#include "Engine/Image/ImgMem.h"
#include "Engine/Image/ImgScale.h"

#include <memory>

struct AtexBloatState {
    ImgFileInfo info;                 // describes the original texture
    u32         levelCount = 0;       // that the complete texture will have
    u32         generatedCount = 0;   // finished levels of the ARGB 8888 image
    u32         convertedCount = 0;   // finished levels of the texture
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

bool DecodeTexture(AtexBloatState& state, ImgBytes data) {
    if (!ImgAtexProbe(data, state.info)) {
        LogPrintf(LOG_ERROR, "DnBloat: load failed");
        return false;
    }
    state.levelCount = ImgCalcMipLevels(state.info.size);
    // The stored levels keep their original blocks. Only the levels after them are encoded from
    // ARGB.
    state.convertedCount = state.info.levels;
    // The missing levels are later written into this same chain, so it needs room for levelCount
    // levels.
    state.image = ImgMemAlloc(state.info.format, state.info.size, 0, nullptr);
    ImgAtexDecode(data, state.info, state.image, nullptr);
    return true;
}

void ConvertToArgb(AtexBloatState& state) {
    state.argb = ImgMemAlloc(IMG_ARGB_8888, state.info.size, 0, nullptr);
    ImgBltConvert(state.argb, nullptr, IMG_ARGB_8888, nullptr, state.image, nullptr, state.info.format, nullptr,
                  state.info.size, state.info.levels, 0, nullptr);
    state.generatedCount = state.info.levels;
}

void GenerateLevel(AtexBloatState& state) {
    // Reads the level before it, so levels must be made in ascending order, and level 0 must
    // already exist.
    const u32 level = state.generatedCount++;
    ImgScaleResample(reinterpret_cast<u32*>(state.argb[level]), ImgCalcLevelSize(state.info.size, level),
                     reinterpret_cast<const u32*>(state.argb[level - 1]), ImgCalcLevelSize(state.info.size, level - 1),
                     SHARPNESS);
}

void ConvertLevelFromArgb(AtexBloatState& state) {
    const u32 level = state.convertedCount++;
    // The offset makes this level the first one for ImgBltConvert, so the size passed is the
    // level's own.
    ImgBltConvert(state.image + level, nullptr, state.info.format, nullptr, state.argb + level, nullptr, IMG_ARGB_8888,
                  nullptr, ImgCalcLevelSize(state.info.size, level), 1, 0, nullptr);
}

// Does the next step: decodes the texture, converts it to ARGB 8888, generates a missing level, converts a new level
// back, or writes the file.
Progress Step(AtexBloatState& state, ImgBytes data, TArray<u8>& file) {
    if (!state.image)
        return DecodeTexture(state, data) ? Progress::Working : Progress::Failed;
    if (!state.argb) {
        ConvertToArgb(state);
        return Progress::Working;
    }
    if (state.generatedCount < state.levelCount) {
        GenerateLevel(state);
        return Progress::Working;
    }
    if (state.convertedCount < state.levelCount) {
        ConvertLevelFromArgb(state);
        return Progress::Working;
    }
    const bool isWritten =
        ImgAtexWrite(state.image, nullptr, state.info.format, state.info.size, state.levelCount, file);
    return isWritten ? Progress::Done : Progress::Failed;
}

}  // namespace

bool ImgAtexBloat(size_t size, const void* data, TArray<u8>& file, AtexBloatState** state) {
    // Owns the state during the step, so finishing or failing frees it together with both chains.
    std::unique_ptr<AtexBloatState> work(state && *state ? *state : new AtexBloatState);
    const ImgBytes input(static_cast<const u8*>(data), size);
    Progress progress = Step(*work, input, file);
    while (!state && progress == Progress::Working)
        progress = Step(*work, input, file);
    // The state is handed back only while work remains. So true with a non-null *state means "call
    // again", and true with null means that the file is complete.
    if (state)
        *state = progress == Progress::Working ? work.release() : nullptr;
    return progress != Progress::Failed;
}
