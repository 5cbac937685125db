#include "Practice/SoundFiles.h"
#include "Base/rtl/File.h"
#include "Base/rtl/Riff.h"
#include "Engine/Sound/SndScript.h"
#include "Ui/UiContentFiles.h"

#include <cstring>
#include <fstream>
#include <iterator>
#include <stdexcept>

namespace {

std::vector<u8> ReadFile(const std::string& path) {
    std::ifstream file(path, std::ios::binary);
    if (!file)
        throw std::runtime_error("cannot read " + path);
    return {std::istreambuf_iterator<char>(file), {}};
}

// Reads an MP3 for a sound that repeats without a gap. The header says how many samples of silence the encoder has
// added at the start and at the end.
std::vector<u8> ReadLoop(const std::string& path) {
    constexpr u32 silenceBefore = 1105, silenceAfter = 227;
    std::vector<u8> file = {'A', 'M', 'P'};
    for (u32 value : {silenceBefore, silenceAfter})
        for (u32 shift = 0; shift < 32; shift += 8)
            file.push_back(u8(value >> shift));
    const std::vector<u8> mp3 = ReadFile(path);
    file.insert(file.end(), mp3.begin(), mp3.end());
    return file;
}

// Writes the instructions of a sound script.
class Script {
public:
    enum Code : u8 {
        JUMP_IF_NOT = 7, JUMP_IF, JUMP, WAIT = 11, RANDOM, PLAY, PAN, VOLUME, PITCH, MODE, DURATION = 19, VOLUME_POINT,
        CATEGORY = 24, PUSH_MUSIC_STATE, WAIT_UNTIL_QUIET = 27, IS_EQUAL, ECHO, PUSH_HAS_MUSIC, FADE_MUSIC = 38,
    };
    // Pan, volume and pitch are in percent, times in milliseconds.
    void Add(Code code, s32 value) {
        Push(value);
        m_code.push_back(code);
    }
    void Add(Code code) { m_code.push_back(code); }
    void AddWithRandomValue(Code code, s32 min, s32 max) {
        Push(min);
        Push(max);
        m_code.insert(m_code.end(), {RANDOM, code});
    }
    // `level` is in hundredths of a decibel, and 0 is the full volume.
    void AddVolumePoint(s32 ms, s32 level) {
        Push(ms);
        Add(VOLUME_POINT, level);
    }
    // The sounds that follow use the volume setting of this category.
    void SetCategory(const char* category) { Add(CATEGORY, s32(SndNameId(category))); }
    // Returns the address of the next instruction.
    u8   GetAddress() const { return u8(m_code.size()); }
    void AddJump(u8 address, Code code = JUMP) { m_code.insert(m_code.end(), {code, address, 0}); }
    // Makes the jump at this address lead to the next instruction.
    void SetJumpTarget(u8 jumpAddress) { m_code[jumpAddress + 1u] = GetAddress(); }

    std::vector<u8> Write(std::initializer_list<u32> files) const {
        std::u16string names;
        for (u32 file : files)
            (names += FileIdToName(file).text) += u'\0';
        return SoundScriptWrite(names, m_code);
    }

private:
    void Push(s32 value) {
        constexpr u8 push = 2;
        m_code.insert(m_code.end(), {push, u8(value), u8(value >> 8), u8(value >> 16), u8(value >> 24)});
    }
    std::vector<u8> m_code;
};

// Writes the script for the music of the screens before the game. It starts again after a pause.
std::vector<u8> WriteMusic(u32 file) {
    Script script;
    script.SetCategory("music");
    script.Add(Script::PLAY, 0);
    script.Add(Script::WAIT_UNTIL_QUIET);
    script.Add(Script::WAIT, 8000);
    script.AddJump(0);
    return script.Write({file});
}

// Indices into a script's list of sound files.
constexpr u8 FIRST_FILE = 0, SECOND_FILE = 1;
constexpr u8 SCRIPT_START = 0;                    // the address of the first instruction

// The music of a map starts again after a pause. During a fight, other music plays. The script does this:
//
//   start:      play the music of the map
//   peaceLoop:  wait; if there is a fight, go to `fight`; if the music still plays, go to `peaceLoop`
//               pause, and go to `start`
//   fight:      fade out, and play the music of fights
//   fightLoop:  wait; if there still is a fight, go to `fightLoop`
//               fade out, and go to `start`
std::vector<u8> WriteMapMusic(u32 peaceFile, u32 fightFile, u32 pitchPercent) {
    constexpr u32 pollMs = 500, fadeMs = 1500, pauseMs = 8000, endless = 0, fighting = 2;
    Script script;
    const auto addCheckForFight = [&] {
        script.Add(Script::WAIT, pollMs);
        script.Add(Script::PUSH_MUSIC_STATE);
        script.Add(Script::IS_EQUAL, fighting);
    };

    script.SetCategory("music");
    script.Add(Script::PITCH, s32(pitchPercent));
    script.Add(Script::PLAY, FIRST_FILE);
    const u8 peaceLoop = script.GetAddress();
    addCheckForFight();
    const u8 jumpToFight = script.GetAddress();
    script.AddJump(0, Script::JUMP_IF);           // SetJumpTarget sets its target below
    script.Add(Script::PUSH_HAS_MUSIC);
    script.AddJump(peaceLoop, Script::JUMP_IF);
    script.Add(Script::WAIT, pauseMs);
    script.AddJump(SCRIPT_START);

    script.SetJumpTarget(jumpToFight);
    script.Add(Script::FADE_MUSIC, fadeMs);
    script.SetCategory("music");
    script.Add(Script::DURATION, endless);
    script.Add(Script::PLAY, SECOND_FILE);
    const u8 fightLoop = script.GetAddress();
    addCheckForFight();
    script.AddJump(fightLoop, Script::JUMP_IF);
    script.Add(Script::FADE_MUSIC, fadeMs);
    script.AddJump(SCRIPT_START);
    return script.Write({peaceFile, fightFile});
}

struct SoundOptions {
    const char* category;
    u32  pitchPercent = 100, volumePercent = 100;
    bool isPositional = false;                    // comes from where the script was started
    bool isEndless = false;
};

// Writes a script that plays a file at a different pitch and volume.
std::vector<u8> WriteVariant(u32 file, const SoundOptions& options) {
    constexpr u32 endless = 0;
    Script script;
    script.SetCategory(options.category);
    if (options.isEndless)
        script.Add(Script::DURATION, endless);
    script.Add(Script::PITCH, s32(options.pitchPercent));
    script.Add(Script::VOLUME, s32(options.volumePercent));
    script.Add(Script::MODE, options.isPositional);
    script.Add(Script::PLAY, FIRST_FILE);
    return script.Write({file});
}

// Continuous wind, and a bird now and then with a random direction, pitch and volume. `echo` is the number of a section
// in Places.ini.
std::vector<u8> WriteMeadow(u32 wind, u32 bird, u32 echo) {
    constexpr u32 endless = 0;
    Script script;
    script.Add(Script::ECHO, s32(echo));
    script.SetCategory("place");
    script.Add(Script::VOLUME, 35);
    script.Add(Script::DURATION, endless);
    script.Add(Script::PLAY, FIRST_FILE);

    const u8 birdLoop = script.GetAddress();
    script.AddWithRandomValue(Script::WAIT, 1500, 9000);
    script.SetCategory("place");
    script.AddWithRandomValue(Script::PAN, -80, 80);
    script.AddWithRandomValue(Script::PITCH, 85, 120);
    script.AddWithRandomValue(Script::VOLUME, 8, 30);
    script.Add(Script::PLAY, SECOND_FILE);
    script.AddJump(birdLoop);
    return script.Write({wind, bird});
}

// Waves that follow one another. Each gets louder and fades away.
std::vector<u8> WriteSurf(u32 wind) {
    Script script;
    script.SetCategory("place");
    script.AddWithRandomValue(Script::PITCH, 110, 150);
    script.Add(Script::DURATION, 6000);
    constexpr struct { s32 ms, level; } volumePoints[] = {      // levels are in hundredths of a decibel
        {0, -4000}, {2500, -300}, {3500, -900}, {6000, -4000}};
    for (const auto& [ms, level] : volumePoints)
        script.AddVolumePoint(ms, level);
    script.Add(Script::PLAY, FIRST_FILE);
    script.AddWithRandomValue(Script::WAIT, 2500, 4500);
    script.AddJump(SCRIPT_START);
    return script.Write({wind});
}

// The recordings. Most of the game's sounds are one of these, played at a different pitch and volume.
enum Recording : u32 {
    BELL = UI_FILE_SCENE_SOUND, EVENING = 900'901, WIND = 900'903, BIRD = 900'904, CLICK = 900'905, PAGE = 900'906,
    FIGHT = 900'915,
};

struct SoundVariant {
    Recording recording;
    u32 pitchPercent, volumePercent;
    std::vector<u32> files;                       // the files that sound like this
};

const SoundVariant WINDOW_SOUNDS[] = {
    // Sounds of windows: cards, speech, buttons, trades, skills, messages, flags and pings
    {CLICK, 100, 100, {175322, 175326, 175328, 175332, 175334, 134907, 144759, 144773, 918'001, 63533, 122702}},
    // An item is equipped, used, dyed, traded, crafted or sold, or another item improves it.
    {CLICK, 90, 100, {91608, 91621, 91622, 91625, 91632, 91633, 134909, 144760, 144761, 144762, 144763, 144764, 144765,
                      144766, 144767, 144768, 144769, 144770, 144771, 144772}},
    {PAGE, 100, 100, {175330, 332785, 332789, 332791, 134892}},
    {PAGE, 140, 60, {175324}},                    // the mouse pointer is over a card
    {CLICK, 50, 90, {134899}},                    // another player wants to trade
    {CLICK, 60, 80, {230194}},                    // an action is refused
};
const SoundVariant MAP_SOUNDS[] = {
    {BELL, 55, 100, {265625}},                    // the player dies
    {BELL, 150, 100, {265626}},                   // the player is resurrected
};
const SoundVariant POSITIONAL_SOUNDS[] = {
    // Items are dropped and picked up.
    {CLICK, 70, 60, {91602, 91604, 91606, 91607, 91612, 91617, 91619, 91626}},
    {CLICK, 130, 70, {91603, 91605, 91611, 91613, 91614, 91618, 91620, 91627}},
    {PAGE, 60, 35, {230139, 230040, 230106, 230073}},                   // steps, by type of footwear
    {PAGE, 190, 60, {301114, 276806}},            // a flying projectile
    // Blows: dull thuds, the clang of metal, and all others
    {CLICK, 35, 100, {79815, 87269, 78310, 79085}},
    {BELL, 200, 45, {107738, 107742, 107746, 111858, 111859, 111860, 111861}},
    {PAGE, 45, 90, {78952, 78953, 175227, 205545, 35027}},
    {PAGE, 30, 100, {SOUND_LID}},
    {BELL, 200, 60, {SOUND_LEVEL}},
    {BELL, 160, 25, {SOUND_HEALED}},
};

void AddVariants(std::vector<ContentFile>& files, std::span<const SoundVariant> variants, const char* category,
                 bool isPositional) {
    for (const SoundVariant& variant : variants) {
        const SoundOptions options = {.category = category,
                                      .pitchPercent = variant.pitchPercent,
                                      .volumePercent = variant.volumePercent,
                                      .isPositional = isPositional};
        files.push_back({variant.files, WriteVariant(variant.recording, options)});
    }
}

}  // namespace

std::vector<u8> SoundScriptWrite(std::u16string_view names, std::span<const u8> code) {
    enum Chunk : u32 { CHUNK_NAMES = 1, CHUNK_CODE };
    HandlePtr<HRiff> riff(RiffCreate(SndScriptVersion));
    auto writeChunk = [&](u32 id, const void* data, size_t size) {
        RiffBeginChunkWrite(riff.get(), id).AddMany(static_cast<const u8*>(data), u32(size));
        RiffEndChunkWrite(riff.get(), id);
    };
    writeChunk(CHUNK_NAMES, names.data(), names.size() * sizeof(char16_t));
    writeChunk(CHUNK_CODE, code.data(), code.size());
    TArray<u8> file;
    RiffWrite(riff.get(), file);
    return {&file[0], &file[0] + file.Count()};
}

// Adds the recordings in the folder, and the scripts that play them.
void ContentAddSounds(std::vector<ContentFile>& files, const std::string& folder) {
    constexpr u32 categories = 175192, places = 175191, noEcho = 0, hallEcho = 1;
    files.push_back({{categories}, ReadFile(folder + "/Categories.ini")});
    files.push_back({{places}, ReadFile(folder + "/Places.ini")});
    files.push_back({{BELL}, ReadFile(folder + "/Bell.mp3")});
    files.push_back({{UI_FILE_SCENE_MUSIC}, WriteMusic(EVENING)});
    files.push_back({{EVENING}, ReadFile(folder + "/Evening.mp3")});
    files.push_back({{FIGHT}, ReadFile(folder + "/Fight.mp3")});
    files.push_back({{SOUND_MEADOW}, WriteMeadow(WIND, BIRD, noEcho)});
    files.push_back({{SOUND_HALL}, WriteMeadow(WIND, BIRD, hallEcho)});
    files.push_back({{SOUND_SURF}, WriteSurf(WIND)});
    files.push_back({{MUSIC_MEADOW}, WriteMapMusic(EVENING, FIGHT, 100)});
    files.push_back({{MUSIC_HALL}, WriteMapMusic(EVENING, FIGHT, 75)});
    files.push_back({{WIND}, ReadLoop(folder + "/Wind.mp3")});
    files.push_back({{BIRD}, ReadFile(folder + "/Bird.mp3")});
    files.push_back({{CLICK}, ReadFile(folder + "/Click.mp3")});
    files.push_back({{PAGE}, ReadFile(folder + "/Page.mp3")});
    AddVariants(files, WINDOW_SOUNDS, "window", false);
    AddVariants(files, MAP_SOUNDS, "place", false);
    AddVariants(files, POSITIONAL_SOUNDS, "effect", true);

    SoundOptions magic = {.category = "effect", .isPositional = true, .isEndless = true};
    magic.pitchPercent = 200;
    magic.volumePercent = 30;
    files.push_back({{SOUND_GATHERING}, WriteVariant(WIND, magic)});
    magic.pitchPercent = 60;
    magic.volumePercent = 100;
    files.push_back({{SOUND_FIRE}, WriteVariant(WIND, magic)});
}
