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

std::vector<u8> Read(const std::string& path) {
    std::ifstream file(path, std::ios::binary);
    if (!file)
        throw std::runtime_error("cannot read " + path);
    return {std::istreambuf_iterator<char>(file), {}};
}

// An MP3 that is heard without a gap when it plays round and round: the note says how many samples of silence its
// encoder has put before and behind.
std::vector<u8> ReadLoop(const std::string& path) {
    constexpr u32 before = 1105, behind = 227;
    std::vector<u8> file = {'A', 'M', 'P'};
    for (u32 value : {before, behind})
        for (u32 shift = 0; shift < 32; shift += 8)
            file.push_back(u8(value >> shift));
    const std::vector<u8> mp3 = Read(path);
    file.insert(file.end(), mp3.begin(), mp3.end());
    return file;
}

class Script {
public:
    enum Code : u8 {
        JUMP_IF_NOT = 7, JUMP_IF, JUMP, WAIT = 11, RANDOM, PLAY, PAN, VOLUME, PITCH, MODE, DURATION = 19, VOLUME_POINT,
        CATEGORY = 24, PUSH_MUSIC_STATE, WAIT_UNTIL_QUIET = 27, IS_EQUAL, ECHO, PUSH_HAS_MUSIC, FADE_MUSIC = 38,
    };
    // Pan, volume and pitch are in percent, times in ms.
    void Do(Code code, s32 value) {
        Push(value);
        m_code.push_back(code);
    }
    void Do(Code code) { m_code.push_back(code); }
    void DoRandom(Code code, s32 least, s32 most) {
        Push(least);
        Push(most);
        m_code.insert(m_code.end(), {RANDOM, code});
    }
    // 0 is full, in hundredths of a decibel
    void AddVolumePoint(s32 ms, s32 level) {
        Push(ms);
        Do(VOLUME_POINT, level);
    }
    // What it plays then follows the volume of the category's kind of sound.
    void Categorize(const char* category) { Do(CATEGORY, s32(SndNameId(category))); }
    u8   Place() const { return u8(m_code.size()); }
    void Jump(u8 place, Code code = JUMP) { m_code.insert(m_code.end(), {code, place, 0}); }
    void LandHere(u8 jump) { m_code[jump + 1u] = Place(); }         // a jump that began at this place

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

// The evening's music comes again and again, after a pause.
std::vector<u8> WriteMusic(u32 file) {
    Script script;
    script.Categorize("music");
    script.Do(Script::PLAY, 0);
    script.Do(Script::WAIT_UNTIL_QUIET);
    script.Do(Script::WAIT, 8000);
    script.Jump(0);
    return script.Write({file});
}

// The same in the world, until a fight begins; then its own.
std::vector<u8> WriteMusicOfPlace(u32 peace, u32 fight, u32 pitchPercent) {
    constexpr u32 lookMs = 500, fadeMs = 1500, battle = 2;
    Script script;
    script.Categorize("music");
    script.Do(Script::PITCH, s32(pitchPercent));
    script.Do(Script::PLAY, 0);
    const u8 inPeace = script.Place();
    script.Do(Script::WAIT, lookMs);
    script.Do(Script::PUSH_MUSIC_STATE);
    script.Do(Script::IS_EQUAL, battle);
    const u8 leave = script.Place();
    script.Jump(0, Script::JUMP_IF);
    script.Do(Script::PUSH_HAS_MUSIC);
    script.Jump(inPeace, Script::JUMP_IF);
    script.Do(Script::WAIT, 8000);
    script.Jump(0);
    script.LandHere(leave);
    script.Do(Script::FADE_MUSIC, fadeMs);
    script.Categorize("music");
    script.Do(Script::DURATION, 0);
    script.Do(Script::PLAY, 1);
    const u8 inFight = script.Place();
    script.Do(Script::WAIT, lookMs);
    script.Do(Script::PUSH_MUSIC_STATE);
    script.Do(Script::IS_EQUAL, battle);
    script.Jump(inFight, Script::JUMP_IF);
    script.Do(Script::FADE_MUSIC, fadeMs);
    script.Jump(0);
    return script.Write({peace, fight});
}

// Another sound; in space it comes from where the script was started.
std::vector<u8> WriteVariant(const char* category, u32 file, u32 pitchPercent, u32 volumePercent, bool isInSpace,
                             bool isLasting = false) {
    Script script;
    script.Categorize(category);
    if (isLasting)
        script.Do(Script::DURATION, 0);
    script.Do(Script::PITCH, s32(pitchPercent));
    script.Do(Script::VOLUME, s32(volumePercent));
    script.Do(Script::MODE, isInSpace);
    script.Do(Script::PLAY, 0);
    return script.Write({file});
}

// Wind without end, and a bird now and then, never quite the same: from another side, higher or lower, near or far. The
// echo is a section of Places.ini.
std::vector<u8> WriteMeadow(u32 wind, u32 bird, u32 echo) {
    Script script;
    script.Do(Script::ECHO, s32(echo));
    script.Categorize("place");
    script.Do(Script::VOLUME, 35);
    script.Do(Script::DURATION, 0);     // for ever
    script.Do(Script::PLAY, 0);
    const u8 start = script.Place();
    script.DoRandom(Script::WAIT, 1500, 9000);
    script.Categorize("place");
    script.DoRandom(Script::PAN, -80, 80);
    script.DoRandom(Script::PITCH, 85, 120);
    script.DoRandom(Script::VOLUME, 8, 30);
    script.Do(Script::PLAY, 1);
    script.Jump(start);
    return script.Write({wind, bird});
}

// One wave after the other, each of which swells and runs out.
std::vector<u8> WriteSurf(u32 wind) {
    Script script;
    script.Categorize("place");
    script.DoRandom(Script::PITCH, 110, 150);
    script.Do(Script::DURATION, 6000);
    constexpr struct { s32 ms, level; } swell[] = {{0, -4000}, {2500, -300}, {3500, -900}, {6000, -4000}};
    for (const auto& [ms, level] : swell)
        script.AddVolumePoint(ms, level);
    script.Do(Script::PLAY, 0);
    script.DoRandom(Script::WAIT, 2500, 4500);
    script.Jump(0);
    return script.Write({wind});
}

}  // namespace

std::vector<u8> SoundScriptWrite(std::u16string_view names, std::span<const u8> code) {
    HandlePtr<HRiff> riff(RiffCreate(SndScriptVersion));
    auto write = [&](u32 id, const void* data, size_t size) {
        TArray<u8>& chunk = RiffBeginChunkWrite(riff.get(), id);
        for (size_t i = 0; i < size; ++i)
            chunk.Add(static_cast<const u8*>(data)[i]);
        RiffEndChunkWrite(riff.get(), id);
    };
    write(1, names.data(), names.size() * sizeof(char16_t));
    write(2, code.data(), code.size());
    TArray<u8> file;
    RiffWrite(riff.get(), file);
    return {&file[0], &file[0] + file.Count()};
}

void ContentAddSounds(std::vector<ContentFile>& files, const std::string& folder) {
    constexpr u32 categories = 175192, places = 175191, evening = 900'901, wind = 900'903, bird = 900'904,
                  fight = 900'915;
    files.push_back({{categories}, Read(folder + "/Categories.ini")});
    files.push_back({{places}, Read(folder + "/Places.ini")});
    files.push_back({{UI_FILE_SCENE_SOUND}, Read(folder + "/Bell.mp3")});
    files.push_back({{UI_FILE_SCENE_MUSIC}, WriteMusic(evening)});
    files.push_back({{evening}, Read(folder + "/Evening.mp3")});
    files.push_back({{fight}, Read(folder + "/Fight.mp3")});
    files.push_back({{SOUND_MEADOW}, WriteMeadow(wind, bird, 0)});
    files.push_back({{SOUND_HALL}, WriteMeadow(wind, bird, 1)});
    files.push_back({{SOUND_SURF}, WriteSurf(wind)});
    files.push_back({{MUSIC_MEADOW}, WriteMusicOfPlace(evening, fight, 100)});
    files.push_back({{MUSIC_HALL}, WriteMusicOfPlace(evening, fight, 75)});
    files.push_back({{wind}, ReadLoop(folder + "/Wind.mp3")});
    files.push_back({{bird}, Read(folder + "/Bird.mp3")});
    constexpr u32 click = 900'905, page = 900'906, bell = UI_FILE_SCENE_SOUND;
    files.push_back({{click}, Read(folder + "/Click.mp3")});
    files.push_back({{page}, Read(folder + "/Page.mp3")});
    // Everything else is one of these, higher or lower, louder or softer, in percent.
    struct Variant { u32 sound, pitch, volume; std::vector<u32> files; };
    const Variant ofWindows[] = {
        // What the windows play: cards, speech, buttons, trades, skills, messages, flags and pings
        {click, 100, 100, {175322, 175326, 175328, 175332, 175334, 134907, 144759, 144773, 918'001, 63533, 122702}},
        // Items are equipped, used, dyed, traded, made and sold; one that fits improves another
        {click, 90, 100, {91608, 91621, 91622, 91625, 91632, 91633, 134909, 144760, 144761, 144762, 144763, 144764,
                          144765, 144766, 144767, 144768, 144769, 144770, 144771, 144772}},
        {page, 100, 100, {175330, 332785, 332789, 332791, 134892}},
        {page, 140, 60, {175324}},                    // a card under the pointer
        {click, 50, 90, {134899}},                    // somebody wants to trade
        {click, 60, 80, {230194}},                    // something can't be done
    };
    const Variant ofThePlace[] = {
        {bell, 55, 100, {265625}},                    // the player's death
        {bell, 150, 100, {265626}},                   // and return
    };
    const Variant inSpace[] = {
        // Loot falls, and is picked up
        {click, 70, 60, {91602, 91604, 91606, 91607, 91612, 91617, 91619, 91626}},
        {click, 130, 70, {91603, 91605, 91611, 91613, 91614, 91618, 91620, 91627}},
        {page, 60, 35, {230139, 230040, 230106, 230073}},                   // steps, by what is worn
        {page, 190, 60, {301114, 276806}},            // a shot on its way
        // Blows that are heard as a thud, as a clang, or as something else
        {click, 35, 100, {79815, 87269, 78310, 79085}},
        {bell, 200, 45, {107738, 107742, 107746, 111858, 111859, 111860, 111861}},
        {page, 45, 90, {78952, 78953, 175227, 205545, 35027}},
        {page, 30, 100, {SOUND_LID}},
        {bell, 200, 60, {SOUND_LEVEL}},
        {bell, 160, 25, {SOUND_HEALED}},
    };
    const auto add = [&](std::span<const Variant> variants, const char* category, bool isInSpace) {
        for (const auto& [sound, pitch, volume, ids] : variants)
            files.push_back({ids, WriteVariant(category, sound, pitch, volume, isInSpace)});
    };
    add(ofWindows, "window", false);
    add(ofThePlace, "place", false);
    add(inSpace, "effect", true);
    files.push_back({{SOUND_GATHERING}, WriteVariant("effect", wind, 200, 30, true, true)});
    files.push_back({{SOUND_FIRE}, WriteVariant("effect", wind, 60, 100, true, true)});
}
