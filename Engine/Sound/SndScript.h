#pragma once
#include "Engine/Sound/SndMusic.h"

#include <map>
#include <memory>
#include <optional>

// A sound file can be a program that plays other files: beds of wind and birds, steps that never sound the same, the
// music of a place. It is a chunk container with two chunks:
//     1   names of files, each ended by a 0 character: paths, or what FileIdToName makes of a file number
//     2   instructions: a byte, and for some of them a number. They work on a stack.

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

    u32  Run();                         // the milliseconds until the next time, 0: it has ended and all is quiet
    void Stop(u32 fadeMs);
    void Reset();                       // closes what it plays
    void Restart();                     // and begins again
    void End();
    void Disown();                      // nobody will stop it
    void Move(const Vec3& position);
    void SetVolume(f32 volume);
    void SetVariable(u32 key, u32 value) { m_variables[key] = value; }
    f32  GetLoudness() const;
    std::optional<u32> Preset() const { return m_preset; }

private:
    u32  Step();
    s32  Pop();
    s32  PopIn(s32 least, s32 most);
    f32  PopPart(f32 least, f32 most);
    void Push(s32 value);
    s32& Top();
    s32& Local();
    s32  Operand(u32 bytes);
    s32  Random(s32 a, s32 b);
    std::u16string PopName();
    void Play();
    void PlayMusic();
    void ForgetPlay();
    void CloseFinished();
    bool IsPlaying() const { return !m_sounds.empty() || m_music; }

    std::shared_ptr<const SndScriptCode> m_code;
    u32                      m_baseFlags;
    SndPlayRecord            m_record;          // of the next sound
    std::vector<HSound>      m_sounds;
    HMusic                   m_music = nullptr;
    std::optional<u32>       m_preset;
    size_t                   m_at = 0;
    bool                     m_hasEnded = false;
    s32                      m_stack[32] = {};
    u32                      m_depth = 0;
    s32                      m_locals[32] = {};
    std::map<u32, u32>       m_variables;
};

void SndScriptSeed(u32 seed);
