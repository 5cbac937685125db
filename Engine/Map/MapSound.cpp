#include "Engine/Map/MapSound.h"
#include "Base/rtl/File.h"
#include "Engine/Services/MsChunk.h"

// The Sound chunk: u32 0x6D736E64, u32 2, then these parts, each after its tag byte. Names are indices in the chunk's
// list of files, or -1.
//     0    u16 default ambience, default music
//     1    u16 count, then {u16 ambience, music    s32 x, y    u32 inner, outer, middle radius}

namespace {

constexpr u32 SIGNATURE = 0x6D736E64, VERSION = 2;
constexpr u8  TAG_DEFAULT = 0, TAG_SOURCES = 1;
constexpr u16 NO_NAME = 0xFFFF;
constexpr s32 DEFAULT_SOURCE = -1;
constexpr size_t MAX_SOUNDS = 4;                  // that a mixer plays at the same time
constexpr u32 FADE_MS = 1000, SWITCH_MS = 500;

bool ReadName(MsReader& reader, const MapNames& names, std::u16string& result) {
    const u32 index = reader.Get<u16>();
    if (const char16_t* name = MapNameAt(names, index))
        result = name;
    return index == NO_NAME || index < names.size();
}

// Returns a volume that falls from 1 to 0 between two squared distances.
f32 GetVolume(f32 squaredDistance, f32 start, f32 end) {
    return squaredDistance < start || start >= end ? 1 : (end - squaredDistance) / (end - start);
}

} // namespace

bool MapSound::Import(std::span<const u8> data, const MapNames& names) {
    MsReader reader(data);
    if (reader.Get<u32>() != SIGNATURE || reader.Get<u32>() != VERSION)
        return false;
    if (!MsChunkExpectTag(MAP_STRIPPED, reader, TAG_DEFAULT) || !ReadName(reader, names, m_default.ambience) ||
        !ReadName(reader, names, m_default.music))
        return false;
    if (!MsChunkExpectTag(MAP_STRIPPED, reader, TAG_SOURCES))
        return false;
    const u32 count = reader.Get<u16>();
    for (u32 i = 0; i < count; ++i) {
        Source source;
        if (!ReadName(reader, names, source.ambience) || !ReadName(reader, names, source.music))
            return false;
        source.centre.x = f32(reader.Get<s32>());
        source.centre.y = f32(reader.Get<s32>());
        const f32 inner = f32(reader.Get<u32>()), outer = f32(reader.Get<u32>()), middle = f32(reader.Get<u32>());
        if (reader.HasFailed())
            return false;
        if (!(inner > 0 && middle >= inner && middle <= outer))
            continue;
        source.innerSquared = inner * inner;
        source.middleSquared = middle * middle;
        source.outerSquared = outer * outer;
        m_sources.push_back(std::move(source));
    }
    return !reader.HasFailed();
}

void MapSound::Update(const Vec2& listener) {
    UpdateAmbience(listener);
    UpdateMusic(listener);
}

// Mixes the ambiences of all places around the listener. The default ambience gets the remaining volume.
void MapSound::UpdateAmbience(const Vec2& listener) {
    f32 totalWeight = 0;
    for (const Source& source : m_sources) {
        const f32 squaredDistance = Vec2LengthSq(listener - source.centre);
        if (squaredDistance > source.outerSquared || source.ambience.empty())
            continue;
        const f32 weight = GetVolume(squaredDistance, source.innerSquared, source.outerSquared);
        m_ambience.Add(s32(&source - m_sources.data()), source.ambience, weight);
        totalWeight += weight;
    }
    if (totalWeight < 1)
        m_ambience.Add(DEFAULT_SOURCE, m_default.ambience, 1 - totalWeight);
    m_ambience.Update();
}

MapSound::Source::Ring MapSound::Source::GetRing(f32 squaredDistance) const {
    if (squaredDistance <= innerSquared)
        return INNER;
    return squaredDistance <= middleSquared ? MIDDLE : OUTER;
}

// Returns the place whose music the listener hears, or null. Prefers a place whose inner ring contains the listener,
// then one whose middle ring does. If there are several, the nearest is chosen.
const MapSound::Source* MapSound::FindMusicSource(const Vec2& listener) const {
    const Source* chosen = nullptr;
    f32 chosenSquared = 0;
    Source::Ring chosenRing = Source::INNER;
    for (const Source& source : m_sources) {
        const f32 squaredDistance = Vec2LengthSq(listener - source.centre);
        if (squaredDistance > source.outerSquared || source.music.empty())
            continue;
        const Source::Ring ring = source.GetRing(squaredDistance);
        const bool isCloser = ring < chosenRing || (ring == chosenRing && squaredDistance <= chosenSquared);
        if (!chosen || isCloser) {
            chosen = &source;
            chosenSquared = squaredDistance;
            chosenRing = ring;
        }
    }
    return chosen;
}

// Plays the music of a single place. It fades out towards the place's middle radius. From there to the outer radius,
// the default music fades in.
void MapSound::UpdateMusic(const Vec2& listener) {
    const Source* source = FindMusicSource(listener);
    if (!source) {
        m_music.Add(DEFAULT_SOURCE, m_default.music, 1);
        m_music.Update();
        return;
    }
    const f32 squaredDistance = Vec2LengthSq(listener - source->centre);
    if (squaredDistance <= source->middleSquared)
        m_music.Add(s32(source - m_sources.data()), source->music,
                    GetVolume(squaredDistance, source->innerSquared, source->middleSquared));
    else
        m_music.Add(DEFAULT_SOURCE, m_default.music,
                    1 - GetVolume(squaredDistance, source->middleSquared, source->outerSquared));
    m_music.Update();
}

void MapSound::SetEnabled(bool music, bool ambience) {
    m_music.SetEnabled(music);
    m_ambience.SetEnabled(ambience);
}

// Sets the weight of a source's sound for the next update.
void MapSound::Mixer::Add(s32 source, const std::u16string& name, f32 weight) {
    if (!m_isEnabled || name.empty() || !(weight > 0))
        return;
    for (Entry& entry : m_entries)
        if (entry.source == source) {
            entry.weight = weight;
            return;
        }
    m_entries.push_back({source, name, weight, nullptr});
}

void MapSound::Mixer::Stop(Entry& entry, u32 fadeMs) {
    if (entry.sound)
        SndStop(entry.sound.get(), fadeMs);
}

void MapSound::Mixer::Restart(u32 fileId) {
    for (Entry& entry : m_entries)
        if (FileNameToId(entry.name.c_str()) == fileId)
            entry.sound.reset();
}

// Plays the sounds that were added since the last update, and stops all others.
void MapSound::Mixer::Update() {
    // The sounds that haven't been added again have the weight 0. If there are too many others, also stop the quietest.
    std::stable_sort(m_entries.begin(), m_entries.end(),
                     [](const Entry& a, const Entry& b) { return a.weight > b.weight; });
    while (!m_entries.empty() && (m_entries.size() > MAX_SOUNDS || m_entries.back().weight == 0)) {
        Stop(m_entries.back(), FADE_MS);
        m_entries.pop_back();
    }

    f32 total = 0;
    for (const Entry& entry : m_entries)
        total += entry.weight;
    for (Entry& entry : m_entries) {
        if (!entry.sound && !entry.hasFailed)
            Start(entry);
        if (entry.sound)
            SndSetVolume(entry.sound.get(), entry.weight / std::max(total, 1.0f));
        entry.weight = 0;                         // Add sets it again before the next update
    }
}

void MapSound::Mixer::Start(Entry& entry) {
    entry.sound.reset(SndPlay(entry.name.c_str(), m_flags));
    entry.hasFailed = !entry.sound;
    // If the file hasn't been downloaded yet, request it. Restart is called when it arrives.
    const u32 id = FileNameToId(entry.name.c_str());
    if (id && !FileArchiveHasStream(nullptr, id, 0))
        m_missing.Add(id, FILE_USE_SOUND);
}

void MapSound::Mixer::SetEnabled(bool on) {
    m_isEnabled = on;
    if (on)
        return;
    for (Entry& entry : m_entries)
        Stop(entry, SWITCH_MS);
    m_entries.clear();
}
