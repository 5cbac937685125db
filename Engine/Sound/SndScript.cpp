#include "Engine/Sound/SndScript.h"
#include "Base/rtl/File.h"
#include "Base/rtl/Log.h"
#include "Base/rtl/Path.h"
#include "Base/rtl/Random.h"
#include "Base/rtl/Riff.h"
#include "Engine/Sound/SndFilter.h"

#include <cstring>

// An error in a script ends it. The sounds that it has started continue.

namespace {

// The instructions, in the order of their opcodes. Instructions that use a local variable are followed by its index
// (one byte), OP_PUSH by a value (four bytes), and jumps by their target (two bytes).
enum Op : u8 {
    OP_GET_LOCAL, OP_SET_LOCAL, OP_PUSH, OP_POP, OP_ADD, OP_SUBTRACT, OP_LESS, OP_JUMP_ZERO, OP_JUMP_NOT_ZERO, OP_JUMP,
    OP_END, OP_WAIT, OP_RANDOM, OP_PLAY, OP_PAN, OP_VOLUME, OP_PITCH, OP_MODE, OP_IGNORE_CHANNEL, OP_DURATION,
    OP_VOLUME_POINT, OP_PAN_POINT, OP_PITCH_POINT, OP_LEVEL, OP_CATEGORY, OP_GET_MUSIC_STATE, OP_PLAY_MUSIC,
    OP_WAIT_UNTIL_QUIET,
    OP_EQUAL, OP_PRESET, OP_HAS_MUSIC, OP_STOP_MUSIC, OP_SET_MUSIC_STATE, OP_HAS_PRIORITY, OP_GET_MUSIC_FLAGS,
    OP_TEST_MUSIC_FLAG, OP_LOUDNESS, OP_CALL, OP_FADE_MUSIC, OP_RANDOM_EXCEPT, OP_NOT_EQUAL, OP_FADE_CHANNEL,
    OP_FADE_ECHO,
    OP_RANGE, OP_SET_VARIABLE, OP_GET_VARIABLE, OP_SET_PARAM, OP_GET_PARAM,
};

constexpr s32 silence = -10000;
// The flags for each positional mode of a category.
constexpr u32 SPACE_FLAGS[] = {0, SND_SPACE | SND_RANGE, SND_SPACE | SND_RANGE | SND_MOVES};

CRandomLcg s_random(1);

std::vector<u8> ReadChunk(HRiff riff, u32 id) {
    u32 size = 0;
    const u8* data = RiffLockChunk(riff, id, &size);
    if (!data)
        return {};
    std::vector<u8> bytes(data, data + size);
    RiffUnlockChunk(riff, id);
    return bytes;
}

// Splits a string in which each name is terminated by a 0 character.
std::vector<std::u16string> SplitNames(const std::vector<u8>& bytes) {
    std::u16string text(bytes.size() / 2, 0);
    if (!bytes.empty())
        std::memcpy(text.data(), bytes.data(), text.size() * 2);
    std::vector<std::u16string> names;
    for (size_t start = 0; start < text.size();) {
        const size_t end = std::min(text.find(u'\0', start), text.size());
        names.push_back(text.substr(start, end - start));
        start = end + 1;
    }
    return names;
}

}  // namespace

void SndScriptSeed(u32 seed) { s_random.Seed(seed); }

// A script without valid data ends at once.
std::shared_ptr<const SndScriptCode> SndScriptCompile(const char16_t* name, const std::vector<u8>& data) {
    constexpr u32 namesChunk = 1, codeChunk = 2;
    auto script = std::make_shared<SndScriptCode>();
    HandlePtr<HRiff> riff(RiffOpen(RiffInPlace, u32(data.size()), data.data()));
    if (riff) {
        script->names = SplitNames(ReadChunk(riff.get(), namesChunk));
        script->code = ReadChunk(riff.get(), codeChunk);
    }
    script->code.push_back(OP_END);
    const bool isInArchive = FileNameToId(name) != 0;
    if (isInArchive)
        return script;
    // The names of files in a script on disk are relative to its folder.
    const std::u16string_view path = name;
    script->folder = path.substr(0, path.find_last_of(u"\\/") + 1);
    if (script->folder.empty())
        script->folder = u"./";
    return script;
}

CSndScript::CSndScript(std::shared_ptr<const SndScriptCode> code, const SndPlayRecord& owner)
    : m_code(std::move(code)),
      m_baseFlags((owner.flags & (SND_UNOWNED | SND_LOUDNESS | SND_FINISH_MUSIC | SND_HAS_PRIORITY)) | SND_EFFECT) {
    m_record.flags = m_baseFlags;
    m_record.position = owner.position;
    m_record.range = owner.range;
    m_record.handleVolume = owner.handleVolume;
}

s32 CSndScript::Pop() {
    if (!m_depth) {
        m_hasEnded = true;
        return m_stack[0];
    }
    return m_stack[--m_depth];
}

s32 CSndScript::PopInRange(s32 min, s32 max) {
    const s32 value = Pop();
    if (value >= min && value <= max)
        return value;
    m_hasEnded = true;
    return min;
}

f32 CSndScript::PopPercent(f32 min, f32 max) {
    return f32(PopInRange(s32(std::lround(min * 100)), s32(std::lround(max * 100)))) * 0.01f;
}

void CSndScript::Push(s32 value) {
    if (m_depth < std::size(m_stack))
        m_stack[m_depth++] = value;
    else
        m_hasEnded = true;
}

s32& CSndScript::Top() {
    m_hasEnded |= !m_depth;
    return m_stack[m_depth ? m_depth - 1 : 0];
}

s32& CSndScript::ReadLocal() {
    const u32 index = u32(ReadOperand(1));
    m_hasEnded |= index >= std::size(m_locals);
    return m_locals[index < std::size(m_locals) ? index : 0];
}

s32 CSndScript::ReadOperand(u32 bytes) {
    if (m_code->code.size() - m_position < bytes) {
        m_hasEnded = true;
        return 0;
    }
    u32 value = 0;
    for (u32 i = 0; i < bytes; ++i)
        value |= u32(m_code->code[m_position++]) << 8 * i;
    return s32(value);
}

s32 CSndScript::Random(s32 a, s32 b) {
    const u32 low = u32(std::min(a, b)), span = u32(std::max(a, b)) - low;
    return s32(span == ~0u ? s_random.NextU32() : low + s_random.NextRange(0, span));
}

// Returns a random number from `a` to `b` that isn't `excluded`, unless that is the only one.
s32 CSndScript::RandomExcept(s32 a, s32 b, s32 excluded) {
    const s64 low = std::min(a, b), high = std::max(a, b);
    s64 value = Random(a, b);
    if (value == excluded) {
        // Move to one of the other numbers. After the highest number, continue at the lowest. If there are no others,
        // the step of 1 leads back to the same number.
        const s64 otherCount = high - low;
        value += Random(1, s32(std::clamp<s64>(otherCount, 1, INT32_MAX)));
        if (value > high)
            value += low - high - 1;
    }
    return s32(value);
}

// Returns an empty name after an error. Scripts in the archive were downloaded and aren't trusted, so they may only
// name files in the archive.
std::u16string CSndScript::GetName(u32 index) {
    if (index >= m_code->names.size()) {
        m_hasEnded = true;
        return {};
    }
    const std::u16string& name = m_code->names[index];
    if (FileNameToId(name.c_str()))
        return name;
    return m_code->folder.empty() ? std::u16string() : m_code->folder + name;
}

void CSndScript::PlayMusic(const std::u16string& name) {
    if (m_music)
        HandleClose(std::exchange(m_music, nullptr));
    if (!name.empty())
        m_music = SndMusicPlay(name.c_str(), m_record);
}

// Plays the file whose name is on the stack, with the settings that the script has made. Most of them apply only to
// this sound.
void CSndScript::Play() {
    const std::u16string name = GetName(u32(Pop()));
    if ((m_record.flags & SND_CHANNEL_MASK) == SND_MUSIC) {
        m_record.flags |= SND_FILE_MUSIC;
        PlayMusic(name);
    } else {
        m_record.flags |= SPACE_FLAGS[m_positionalMode.value_or(SndGetCategory(m_record.category).positionalMode)];
        const HSound sound = name.empty() ? nullptr : SndPlayEx(name.c_str(), m_record);
        if (sound)
            m_sounds.push_back(sound);
    }
    ResetRecord();
}

// Discards the settings of the previous sound.
void CSndScript::ResetRecord() {
    m_record.flags = m_baseFlags;
    m_record.volumeEnvelope = {};
    m_record.pitchEnvelope = m_record.panEnvelope = {};
}

// Runs an instruction that changes the settings of the next sound.
bool CSndScript::ChangeNextSound(s32 instruction) {
    SndPlayRecord& next = m_record;
    switch (instruction) {
    case OP_PAN:
        next.pan = PopPercent(-1, 1);
        next.flags |= SND_PAN;
        return true;
    case OP_VOLUME:
        next.baseVolume = SndLinearToMb(PopPercent(0, 1));
        next.flags |= SND_BASE_VOLUME;
        return true;
    case OP_LEVEL:
        next.baseVolume = PopInRange(silence, 0);
        next.flags |= SND_BASE_VOLUME;
        return true;
    case OP_PITCH:
        next.pitch = PopPercent(0.2f, 2);
        next.flags |= SND_PITCH;
        return true;
    case OP_MODE: {
        const u32 mode = u32(Pop());
        if (mode < std::size(SPACE_FLAGS))
            m_positionalMode = mode;
        return true;
    }
    case OP_IGNORE_CHANNEL: PopInRange(0, SndChannelCount - 1); return true;
    case OP_DURATION:
        next.duration = u32(Pop());
        if (next.duration)
            next.flags |= SND_TIMED;
        else if (!(m_baseFlags & SND_UNOWNED))
            next.flags |= SND_LOOP;
        return true;
    case OP_VOLUME_POINT: {
        const s32 level = PopInRange(silence, 0);
        next.volumeEnvelope.Add(level, u32(Pop()));
        next.flags |= SND_VOLUME_ENVELOPE | SND_BASE_VOLUME;
        return true;
    }
    case OP_PAN_POINT: {
        const f32 pan = PopPercent(-1, 1);
        next.panEnvelope.Add(pan, u32(Pop()));
        next.flags |= SND_PAN_ENVELOPE | SND_PAN;
        return true;
    }
    case OP_PITCH_POINT: {
        const f32 pitch = PopPercent(0.2f, 2);
        next.pitchEnvelope.Add(pitch, u32(Pop()));
        next.flags |= SND_PITCH_ENVELOPE | SND_PITCH;
        return true;
    }
    case OP_CATEGORY:
        next.category = u32(Pop());
        next.flags &= ~u32(SND_CHANNEL_MASK);
        next.flags |= SND_HAS_CATEGORY | SndGetCategory(next.category).soundType;
        return true;
    case OP_RANGE: next.range = std::max(f32(Pop()) * 12, 0.0f); return true;     // convert feet
    case OP_LOUDNESS: next.flags |= SND_LOUDNESS; return true;
    default: return false;
    }
}

// Runs one instruction. Returns the milliseconds to wait before the next one.
u32 CSndScript::Step() {
    constexpr u32 quietCheckMs = 500, maxWaitMs = 300'000;
    SndPlayRecord& next = m_record;
    const size_t start = m_position;
    const s32 instruction = ReadOperand(1);
    if (ChangeNextSound(instruction))
        return 0;
    switch (instruction) {
    case OP_GET_LOCAL: Push(ReadLocal()); break;
    case OP_SET_LOCAL: {
        s32& local = ReadLocal();
        local = Top();
        break;
    }
    case OP_PUSH: Push(ReadOperand(4)); break;
    case OP_POP: Pop(); break;
    case OP_ADD: {
        const u32 value = u32(Pop());
        Top() = s32(u32(Top()) + value);
        break;
    }
    case OP_SUBTRACT: {
        const u32 value = u32(Pop());
        Top() = s32(u32(Top()) - value);
        break;
    }
    case OP_LESS: {
        const s32 value = Pop();
        Top() = Top() < value;
        break;
    }
    case OP_EQUAL: {
        const s32 value = Pop();
        Top() = Top() == value;
        break;
    }
    case OP_NOT_EQUAL: {
        const s32 value = Pop();
        Top() = Top() != value;
        break;
    }
    case OP_JUMP_ZERO:
    case OP_JUMP_NOT_ZERO: {
        const size_t target = u32(ReadOperand(2));
        const bool isZero = Pop() == 0, jumpsIfZero = m_code->code[start] == OP_JUMP_ZERO;
        if (isZero == jumpsIfZero)
            m_position = target;
        break;
    }
    case OP_JUMP: m_position = u32(ReadOperand(2)); break;
    case OP_END: m_hasEnded = true; break;
    case OP_WAIT: return u32(PopInRange(1, maxWaitMs));
    case OP_WAIT_UNTIL_QUIET:
        if (!IsPlaying())
            break;
        m_position = start;
        return quietCheckMs;
    case OP_RANDOM: {
        const s32 a = Pop(), b = Pop();
        Push(Random(a, b));
        break;
    }
    case OP_RANDOM_EXCEPT: {
        const s32 a = Pop(), b = Pop(), excluded = Pop();
        Push(RandomExcept(a, b, excluded));
        break;
    }
    case OP_PLAY: Play(); break;
    case OP_PLAY_MUSIC: {
        const u32 name = u32(Pop());
        for (u32 i = 0; i < 3; ++i)
            Pop();                      // parameters for a library that composes music
        next.flags = (next.flags & ~u32(SND_CHANNEL_MASK)) | SND_MUSIC;
        PlayMusic(GetName(name));
        ResetRecord();
        break;
    }
    case OP_HAS_PRIORITY: Push(s32(next.flags & SND_HAS_PRIORITY)); break;
    case OP_PRESET: {
        const u32 preset = u32(Pop());
        if (preset < SndEnvironmentCount())
            m_preset = preset;
        break;
    }
    case OP_HAS_MUSIC: Push(m_music && SndMusicIsPlaying(m_music)); break;
    case OP_STOP_MUSIC: SndMusicStop(0); break;
    case OP_FADE_MUSIC: SndMusicFade(u32(std::max(Pop(), 0))); break;
    case OP_GET_MUSIC_STATE: Push(s32(SndGetMusicState())); break;
    case OP_SET_MUSIC_STATE: SndSetMusicState(u32(Pop()), 0); break;
    case OP_GET_MUSIC_FLAGS: Push(s32(SndGetParam(SndNameId("evtparm")))); break;
    case OP_TEST_MUSIC_FLAG: Push(s32(1u << (Pop() & 31) & SndGetParam(SndNameId("evtparm")))); break;
    case OP_CALL: SndFireScriptCallback(u32(Pop())); break;
    case OP_FADE_CHANNEL: {
        const u32 channel = u32(PopInRange(0, SndChannelCount - 1));
        const f32 level = PopPercent(0, 1);
        SndFadeChannelVolume(channel, u32(std::max(Pop(), 0)), level);
        break;
    }
    case OP_FADE_ECHO: {
        const f32 level = PopPercent(0, 1);
        SndEnvironmentFade(u32(std::max(Pop(), 0)), level);
        break;
    }
    case OP_SET_VARIABLE: {
        const u32 key = u32(Pop());
        m_variables[key] = u32(Pop());
        break;
    }
    case OP_GET_VARIABLE: {
        const auto variable = m_variables.find(u32(Pop()));
        Push(variable != m_variables.end() ? s32(variable->second) : 0);
        break;
    }
    case OP_SET_PARAM: {
        const u32 key = u32(Pop());
        SndSetParam(key, u32(Pop()));
        break;
    }
    case OP_GET_PARAM: Push(s32(SndGetParam(u32(Pop())))); break;
    default: m_hasEnded = true;
    }
    return 0;
}

// Runs the script until it waits. Returns the milliseconds until the next call, or 0 if the script is over.
u32 CSndScript::Run() {
    constexpr u32 maxSteps = 499, soundCheckMs = 100;
    CloseFinished();
    for (u32 i = 0; i < maxSteps && !m_hasEnded; ++i) {
        if (m_position >= m_code->code.size())
            break;
        if (const u32 wait = Step())
            return wait;
    }
    // The script has reached its end, or it has an endless loop without a pause.
    m_hasEnded = true;
    return IsPlaying() ? soundCheckMs : 0;
}

void CSndScript::CloseFinished() {
    std::erase_if(m_sounds, [](HSound sound) {
        const bool isOver = !SndIsPlaying(sound);
        if (isOver)
            HandleClose(sound);
        return isOver;
    });
    if (m_music && !SndMusicIsPlaying(m_music))
        HandleClose(std::exchange(m_music, nullptr));
}

void CSndScript::Reset() {
    for (HSound sound : std::exchange(m_sounds, {}))
        HandleClose(sound);
    if (m_music)
        HandleClose(std::exchange(m_music, nullptr));
    m_depth = 0;
}

void CSndScript::End() {
    m_hasEnded = true;
    Reset();
}

void CSndScript::Disown() {
    m_baseFlags |= SND_UNOWNED;
    m_record.flags |= SND_UNOWNED;
}

// Runs the script from the start again, even if it has ended, because its loops have to be started again. Only a script
// without a handle stays ended: it can't have any loops.
void CSndScript::Restart() {
    Reset();
    if (m_hasEnded && m_baseFlags & SND_UNOWNED)
        return;
    std::ranges::fill(m_locals, 0);
    m_position = 0;
    m_hasEnded = false;
}

void CSndScript::Stop(u32 fadeMs) {
    for (HSound sound : m_sounds)
        SndStop(sound, fadeMs);
    if (m_music)
        SndMusicEnd(m_music, fadeMs);
    End();
}

void CSndScript::Move(const Vec3& position) {
    m_record.position = position;
    for (HSound sound : m_sounds)
        SndSetPosition(sound, position);
}

void CSndScript::SetVolume(f32 volume) {
    m_record.handleVolume = SndLinearToMb(volume);    // for sounds that it plays later
    for (HSound sound : m_sounds)
        SndSetVolume(sound, volume);
    if (m_music)
        SndMusicSetVolume(m_music, volume);
}

f32 CSndScript::GetLoudness() const {
    for (HSound sound : m_sounds)
        if (const f32 loudness = SndGetLoudness(sound))
            return loudness;
    return 0;
}
