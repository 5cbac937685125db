#pragma once
#include "Base/rtl/Handle.h"
#include "Base/rtl/Math.h"

#include <string>
#include <vector>

// The sound engine plays sounds, music, and scripts that play other sounds. Call its functions only in the event
// context. They also work while sound is off, but then nothing is audible.
//
//     SndPlay(FileIdToName(file), SND_UI | SND_NO_HANDLE);                      // plays to its end
//     HSound fire = SndPlayAt(name, SND_BACKGROUND | SND_LOOP, position, 0);    // plays until its handle is closed
//
// Levels are in hundredths of a decibel, from -10000 (silence) to 0 (full volume). Volumes are from 0 to 1. Times are
// in milliseconds.

// The flags of a sound. The lowest four bits are its channel. Players can set the volume of each channel.
enum SndFlag : u32 {
    SND_BACKGROUND, SND_EFFECT, SND_UI, SND_MUSIC, SND_DIALOG,
    SND_CHANNEL_MASK = 0xF,
    SND_LOOP = 0x10,
    SND_ONCE = 0x20,                    // isn't played if the same file is playing already
    SND_NO_HANDLE = 0x40,               // plays to its end; not for loops
    SND_BASE_VOLUME = 0x80,             // without this flag, SndPlayRecord::baseVolume is ignored
    SND_PAN = 0x100,                    // the same for `pan`
    SND_PITCH = 0x200,                  // the same for `pitch`
    SND_SPACE = 0x400,                  // is played at `position`; the file must be mono
    SND_MOVES = 0x800,                  // SndSetPosition can move it
    SND_RANGE = 0x1000,                 // without this flag, `range` is ignored
    SND_HAS_PRIORITY = 0x2000,          // has priority over other effects
    SND_TIMED = 0x4000,                 // loops for `duration`
    SND_FINISH_MUSIC = 0x8000,          // the next music track doesn't start before the end of this one
    SND_LOUDNESS = 0x10000,             // needed for SndGetLoudness
    SND_HAS_CATEGORY = 0x40000,
    SND_VOLUME_ENVELOPE = 0x80000,
    SND_PITCH_ENVELOPE = 0x100000,
    SND_PAN_ENVELOPE = 0x200000,
    SND_FILE_MUSIC = 0x10000000,
    SND_STREAMED = 0x40000000,          // only for the engine: the file is decoded while it plays
    SND_UNOWNED = 0x80000000,           // only for the engine: the sound has no handle
};
constexpr u32 SndChannelCount = 5;

// A value that changes while a sound plays. It is interpolated linearly between points.
template <typename T>
class SndEnvelope {
public:
    // Add the points in the order of their times. A point that is earlier than the last one is ignored.
    void Add(T value, u32 ms) {
        if (m_points.empty() && ms)
            m_points.push_back({value, 0});
        if (m_points.empty() || ms >= m_points.back().ms)
            m_points.push_back({value, ms});
    }
    bool IsEmpty() const { return m_points.empty(); }
    bool IsOver(u32 ms) const { return m_points.empty() || ms >= m_points.back().ms; }
    T ValueAt(u32 ms) const {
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
    s32  baseVolume = 0;                // a level
    s32  handleVolume = 0;              // another level, which SndSetVolume changes
    f32  pan = 0;                       // -1 to 1
    f32  pitch = 1;                     // 0.2 to 2
    f32  range = 0;                     // in world units
    u32  duration = 0;                  // of music: the length of its final fade
    Vec3 position;
    u32  category = 0;                  // SndNameId of its name; 0 is the default
    SndEnvelope<s32> volumeEnvelope;
    SndEnvelope<f32> pitchEnvelope, panEnvelope;
};

// Sounds. The name of a file is a path, or what FileIdToName returns for a file in the archive. Closing the handle ends
// a loop or a script. Other sounds continue to their end. A null handle is treated as a sound that has ended.
using HSound = THandle<class CSoundHandle>*;
HSound SndPlay(const char16_t* name, u32 flags);        // returns null with SND_NO_HANDLE
HSound SndPlayAt(const char16_t* name, u32 flags, const Vec3& position, f32 range);      // range 0 is the default range
HSound SndPlayEx(const char16_t* name, const SndPlayRecord& record);
bool SndIsPlaying(HSound sound);                        // also true while the file is loading
bool SndSetPosition(HSound sound, const Vec3& position);
void SndSetVolume(HSound sound, f32 volume);
void SndStop(HSound sound, u32 fadeMs);                 // doesn't close the handle
void SndDetach(HSound sound);                           // lets the sound continue without its handle
f32  SndGetLoudness(HSound sound);                      // the current loudness, 0 to 0.4; moves a speaker's mouth
void SndSetScriptVariable(HSound sound, u32 key, u32 value);
void SndStopAll(u32 fadeMs);                            // also stops the music

// Starting and stopping the engine. Choose the output before you call SndInit.
enum SndOutput : u32 { SND_OUTPUT_AUTO, SND_OUTPUT_SOFTWARE, SND_OUTPUT_HARDWARE, SND_OUTPUT_MUTE, SND_OUTPUT_NONE };
void SndSetDeviceChoice(u32 output);
void SndSetCategoryFile(const char16_t* name);
bool SndLoadEnvironmentFile(const char16_t* name);
void SndInit(u32 seed);                                 // for the random numbers of scripts; 0 chooses a random seed
void SndReinit();
void SndShutdown();
bool SndIsOff();
void SndUpdate();                                       // called once per frame

// The player's options
void SndSetChannelVolume(u32 channel, f32 volume);
f32  SndGetChannelVolume(u32 channel);
void SndFadeChannelVolume(u32 channel, u32 ms, f32 volume);      // in addition to the player's volume
void SndSetQualityLevel(s32 level);                     // 0 to 4
u32  SndGetQualityLevel();
void SndSetHardwareAccel(bool isEnabled);
bool SndGetHardwareAccel();
void SndSetEaxEnabled(bool isEnabled);                  // reverb, and walls that muffle sounds
bool SndGetEaxEnabled();
void SndSetGlobalFocus(bool isEnabled);                 // sounds stay audible while another program is active
bool SndGetGlobalFocus();
void SndSetForceStereo(bool isEnabled);
void SndResetOptions();
bool SndHasHardware3D();
bool SndHasEax();
void SndSetAppActive(bool isActive);

// The listener. `facing` must be a unit vector.
void SndSetListener(const Vec3& position, const Vec3& facing);
void SndSetDistanceModel(f32 rolloff, f32 minimumFactor, f32 maximumFactor, f32 range);

// Parameters that scripts and music read and write. Their keys are name ids.
u32  SndNameId(const char* name);                       // up to seven lower-case letters
void SndSetParam(u32 key, u32 value);
u32  SndGetParam(u32 key);                              // 0 if it was never set
void SndSetMusicState(u32 state, u32 flags);
u32  SndGetMusicState();
void SndSetMusicMap(u32 map);
u32  SndGetMusicLibraryState();                         // always 0: there is no library that composes music
using SndScriptCallback = void (*)(uintptr_t user);
void SndRegisterScriptCallback(u32 key, SndScriptCallback callback, uintptr_t user);
void SndUnregisterScriptCallback(u32 key);
void SndFireScriptCallback(u32 key);

enum SndStat : u32 { SND_STAT_SOUNDS, SND_STAT_STREAMS, SND_STAT_SCRIPTS, SND_STAT_UNUSED, SND_STAT_DECODES };
u32  SndGetStat(u32 stat);

// Convert a volume to a level and back.
s32  SndLinearToMb(f32 volume);
f32  SndMbToLinear(s32 level);
