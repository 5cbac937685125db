#pragma once
#include "Base/rtl/Handle.h"
#include "Base/rtl/Math.h"

#include <string>
#include <vector>

// The sound engine: sounds, music and scripts that play them. Everything is called from events. While sound is off, all
// of it still answers, and nothing is heard.
//
//     SndPlay(FileIdToName(file), SND_UI | SND_NO_HANDLE);                      // plays to its end
//     HSound fire = SndPlayAt(name, SND_BACKGROUND | SND_LOOP, position, 0);    // until its handle is closed
//
// Levels inside the engine are hundredths of a decibel, from -10000 (silence) to 0 (full); those that a player sets go
// from 0 to 1. Times are milliseconds.

// Of a sound: one of the player's channels, and the rest.
enum SndFlag : u32 {
    SND_BACKGROUND, SND_EFFECT, SND_UI, SND_MUSIC, SND_DIALOG,
    SND_CHANNEL_MASK = 0xF,
    SND_LOOP = 0x10,
    SND_ONCE = 0x20,                    // not while the same file has a sound already
    SND_NO_HANDLE = 0x40,               // plays to its end; not for loops
    SND_BASE_VOLUME = 0x80,             // what the record says of its volume, pan, ... counts only with its flag
    SND_PAN = 0x100,
    SND_PITCH = 0x200,
    SND_SPACE = 0x400,                  // comes from its position; the file has one channel
    SND_MOVES = 0x800,                  // and SndSetPosition moves it
    SND_RANGE = 0x1000,
    SND_CLASS2 = 0x2000,                // rather heard than effects
    SND_TIMED = 0x4000,                 // loops for its duration
    SND_FINISH_MUSIC = 0x8000,          // music that the next track waits for
    SND_LOUDNESS = 0x10000,             // SndGetLoudness will be asked
    SND_HAS_CATEGORY = 0x40000,
    SND_VOLUME_ENVELOPE = 0x80000,
    SND_PITCH_ENVELOPE = 0x100000,
    SND_PAN_ENVELOPE = 0x200000,
    SND_FILE_MUSIC = 0x10000000,
    SND_STREAMED = 0x40000000,          // the last two are the engine's own
    SND_UNOWNED = 0x80000000,
};
constexpr u32 SndChannelCount = 5;

// A value that changes over the time of a sound, in straight lines between its points.
template <typename T>
class SndEnvelope {
public:
    // Points come in the order of their times; another one is refused.
    void Add(T value, u32 ms) {
        if (m_points.empty() && ms)
            m_points.push_back({value, 0});
        if (m_points.empty() || ms >= m_points.back().ms)
            m_points.push_back({value, ms});
    }
    bool IsEmpty() const { return m_points.empty(); }
    bool IsOver(u32 ms) const { return m_points.empty() || ms >= m_points.back().ms; }
    T At(u32 ms) const {
        for (size_t i = 1; i < m_points.size(); ++i) {
            const Point &from = m_points[i - 1], &to = m_points[i];
            if (ms < to.ms)
                return T(f64(from.value) + (f64(to.value) - f64(from.value)) * (ms - from.ms) / (to.ms - from.ms));
        }
        return m_points.empty() ? T() : m_points.back().value;
    }

private:
    struct Point { T value; u32 ms; };
    std::vector<Point> m_points;
};

struct SndPlayRecord {
    u32  flags = 0;                     // SndFlag
    s32  baseVolume = 0, ownVolume = 0;
    f32  pan = 0;                       // -1 to 1
    f32  pitch = 1;                     // 0.2 to 2
    f32  range = 0;                     // in units of the world
    u32  duration = 0;
    Vec3 position;
    u32  category = 0;                  // SndNameId of its name; 0: the default
    SndEnvelope<s32> volumeEnvelope;
    SndEnvelope<f32> pitchEnvelope, panEnvelope;
};

// Sounds. A name is a path or what FileIdToName makes of a file number. Closing the handle ends a loop or a script;
// anything else plays on to its end. A null handle is a sound that is over.
using HSound = THandle<class CSoundHandle>*;
HSound SndPlay(const char16_t* name, u32 flags);        // null with SND_NO_HANDLE
HSound SndPlayAt(const char16_t* name, u32 flags, const Vec3& position, f32 range);      // range 0: the usual one
HSound SndPlayEx(const char16_t* name, const SndPlayRecord& record);
bool SndIsPlaying(HSound sound);                        // or about to
bool SndSetPosition(HSound sound, const Vec3& position);
void SndSetVolume(HSound sound, f32 volume);
void SndStop(HSound sound, u32 fadeMs);                 // the handle stays, empty
void SndDetach(HSound sound);                           // the handle stays, empty, but the sound goes on
f32  SndGetLoudness(HSound sound);                      // at this moment, 0 to 0.4: moves a speaker's mouth
void SndSetScriptVariable(HSound sound, u32 key, u32 value);
void SndStopAll(u32 fadeMs);                            // the music too

// Start and end. The choice of the output comes first.
enum SndOutput : u32 { SND_OUTPUT_AUTO, SND_OUTPUT_SOFTWARE, SND_OUTPUT_HARDWARE, SND_OUTPUT_MUTE, SND_OUTPUT_NONE };
void SndSetDeviceChoice(u32 output);
void SndSetCategoryFile(const char16_t* name);
bool SndLoadEnvironmentFile(const char16_t* name);
void SndInit(u32 seed);                                 // of what scripts choose by chance; 0: another one each time
void SndReinit();
void SndShutdown();
bool SndIsOff();
void SndUpdate();                                       // once for each frame

// The player's options
void SndSetChannelVolume(u32 channel, f32 volume);
f32  SndGetChannelVolume(u32 channel);
void SndFadeChannelVolume(u32 channel, u32 ms, f32 volume);      // on top of the player's volume
void SndSetQualityLevel(s32 level);                     // 0 to 4
u32  SndGetQualityLevel();
void SndSetHardwareAccel(bool on);
bool SndGetHardwareAccel();
void SndSetEaxEnabled(bool on);                         // reverb and walls
bool SndGetEaxEnabled();
void SndSetGlobalFocus(bool on);                        // heard while another program is active
bool SndGetGlobalFocus();
void SndSetForceStereo(bool on);
void SndResetOptions();
bool SndHasHardware3D();
bool SndHasEax();
void SndSetAppActive(bool active);

// The ear. Facing has the length 1.
void SndSetListener(const Vec3& position, const Vec3& facing);
void SndSetDistanceModel(f32 rolloff, f32 minimumFactor, f32 maximumFactor, f32 range);

// Values that scripts and the music read and write, by SndNameId
u32  SndNameId(const char* name);                       // up to seven small letters
void SndSetParam(u32 key, u32 value);
u32  SndGetParam(u32 key);                              // 0 when it was never set
void SndSetMusicState(u32 state, u32 flags);
u32  SndGetMusicState();
void SndSetMusicMap(u32 map);
u32  SndGetMusicLibraryState();                         // of a composing library: 0, there is none
using SndScriptCallback = void (*)(uintptr_t user);
void SndRegisterScriptCallback(u32 key, SndScriptCallback callback, uintptr_t user);
void SndUnregisterScriptCallback(u32 key);
void SndFireScriptCallback(u32 key);

enum SndStat : u32 { SND_STAT_SOUNDS, SND_STAT_STREAMS, SND_STAT_SCRIPTS, SND_STAT_UNUSED, SND_STAT_DECODES };
u32  SndGetStat(u32 stat);

s32  SndLinearToMb(f32 volume);
f32  SndMbToLinear(s32 level);
