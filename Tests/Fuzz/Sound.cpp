/*
 * Compiles sound scripts from arbitrary code or whole files, and runs those that compile for at
 * most 20 steps with the sound output muted.
 */
#include "Base/rtl/Riff.h"
#include "Engine/Sound/SndScript.h"
#include "Practice/SoundFiles.h"
#include "Tests/Fuzz/Fuzz.h"

// Reads sound scripts and runs them for a while.

static void RunScript(const std::vector<u8>& file) {
    const bool isScript = !file.empty() && RiffGetVersion(u32(file.size()), file.data());
    const auto code = isScript ? SndScriptCompile(u"script", file) : nullptr;
    if (!code)
        return;
    CSndScript script(code, {});
    script.SetVariable(SndNameId("wind"), 3);
    for (u32 i = 0; i < 20 && script.Run(); ++i)
        script.Move({f32(i), 0, 0});
}

extern "C" int LLVMFuzzerTestOneInput(const u8* data, size_t size) {
    // The comma operator keeps the order: the mute output is chosen before SndInit starts the
    // sound.
    static const bool isReady = (SndSetDeviceChoice(SND_OUTPUT_MUTE), SndInit(1), !SndIsOff());
    ASSERT(isReady);
    // The length is given because the list contains null characters: two names of five characters,
    // each with its null, make 12.
    return FuzzOneOf({[](Bytes code) { RunScript(SoundScriptWrite({u"a.mp3\0b.mp3\0", 12}, code)); },
                      [](Bytes file) { RunScript({file.begin(), file.end()}); }},
                     data, size);
}
