#pragma once
#include "Engine/Sound/SndMusic.h"

#include <map>
#include <memory>
#include <optional>

// A sound file can be a program that plays other files: the background sounds of a place, with wind and birds;
// footsteps that vary; or the music of a place. It is a chunk file (Base/rtl/Riff.h) with two chunks:
//     1   names of files, each terminated by a 0 character: paths, or what FileIdToName returns
//     2   instructions of one byte, some followed by an operand. They use a stack.

constexpr u8 SndScriptVersion = 8;

struct SndScriptCode {
    std::vector<u8>             code;
    std::vector<std::u16string> names;
    std::u16string              folder;         // of a script on disk, with the separator; empty for the archive's
};
std::shared_ptr<const SndScriptCode> SndScriptCompile(const char16_t* name, const std::vector<u8>& data);

class CSndScript {
public:
    CSndScript(std::shared_ptr<const SndScriptCode> code, const SndPlayRecord& owner);
    ~CSndScript() { Reset(); }

    u32  Run();                         // returns the ms until the next call; 0: the script and its sounds have ended
    void Stop(u32 fadeMs);
    void Reset();                       // closes its sounds
    void Restart();                     // closes its sounds and runs from the start
    void End();
    void Disown();                      // called when nothing can stop the script any more
    void Move(const Vec3& position);
    void SetVolume(f32 volume);
    void SetVariable(u32 key, u32 value) { m_variables[key] = value; }
    f32  GetLoudness() const;
    std::optional<u32> Preset() const { return m_preset; }

private:
    u32  Step();
    bool ChangeNextSound(s32 instruction);  // returns false if the instruction doesn't do that
    s32  Pop();
    s32  PopInRange(s32 min, s32 max);
    f32  PopPercent(f32 min, f32 max);  // returns 1 for 100 percent; so are the limits
    void Push(s32 value);
    s32& Top();
    s32& ReadLocal();
    s32  ReadOperand(u32 bytes);
    s32  Random(s32 a, s32 b);
    s32  RandomExcept(s32 a, s32 b, s32 excluded);
    std::u16string GetName(u32 index);
    void Play();
    void PlayMusic(const std::u16string& name);
    void ResetRecord();
    void CloseFinished();
    bool IsPlaying() const { return !m_sounds.empty() || m_music; }

    std::shared_ptr<const SndScriptCode> m_code;
    u32                      m_baseFlags;
    SndPlayRecord            m_record;          // for the next sound
    std::optional<u32>       m_positionalMode;  // for all later sounds; if not set, their categories decide
    std::vector<HSound>      m_sounds;
    HMusic                   m_music = nullptr;
    std::optional<u32>       m_preset;
    size_t                   m_position = 0;    // of the next instruction
    bool                     m_hasEnded = false;
    s32                      m_stack[32] = {};
    u32                      m_depth = 0;
    s32                      m_locals[32] = {};
    std::map<u32, u32>       m_variables;
};

void SndScriptSeed(u32 seed);
