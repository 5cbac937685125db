#include "Engine/Map/MapSound.h"
#include "Base/rtl/File.h"
#include "Engine/Services/MsChunk.h"

// The chunk: u32 0x6D736E64, u32 2, then parts by their tag alone. Names are indices in the chunk's list of files, or
// -1.
//     0    u16 ambience, music everywhere
//     1    u16 count, then {u16 ambience, music    s32 x, y    u32 inner, outer, middle radius}

namespace {

constexpr u32 SIGNATURE = 0x6D736E64, VERSION = 2;
constexpr u8  TAG_EVERYWHERE = 0, TAG_SOURCES = 1;
constexpr u16 NO_NAME = 0xFFFF;
constexpr s32 EVERYWHERE = -1;
constexpr size_t MOST_SOUNDS = 4;                 // of a mixer
constexpr u32 FADE_MS = 1000, SWITCH_MS = 500;

bool ReadName(MsReader& reader, const MapNames& names, std::u16string& out) {
    const u32 index = reader.Get<u16>();
    if (const char16_t* name = MapNameAt(names, index))
        out = name;
    return index == NO_NAME || index < names.size();
}

} // namespace

bool MapSound::Import(std::span<const u8> data, const MapNames& names) {
    MsReader reader(data);
    if (reader.Get<u32>() != SIGNATURE || reader.Get<u32>() != VERSION ||
        !MsChunkExpectTag(MAP_STRIPPED, reader, TAG_EVERYWHERE) || !ReadName(reader, names, m_everywhere.ambience) ||
        !ReadName(reader, names, m_everywhere.music) || !MsChunkExpectTag(MAP_STRIPPED, reader, TAG_SOURCES))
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
        source.inner = inner * inner;
        source.middle = middle * middle;
        source.outer = outer * outer;
        m_sources.push_back(std::move(source));
    }
    return !reader.HasFailed();
}

void MapSound::Update(const Vec2& listener) {
    // Falls from 1 to 0 between two squared distances
    const auto fall = [](f32 squared, f32 from, f32 to) {
        return squared < from || from >= to ? 1 : (to - squared) / (to - from);
    };
    f32 ambience = 0;
    const Source* best = nullptr;
    f32 bestSquared = 0;
    u32 bestKind = 0;
    for (const Source& source : m_sources) {
        const f32 squared = Vec2LengthSq(listener - source.centre);
        if (squared > source.outer)
            continue;
        if (!source.ambience.empty()) {
            const f32 weight = fall(squared, source.inner, source.outer);
            m_ambience.Add(s32(&source - m_sources.data()), source.ambience, weight);
            ambience += weight;
        }
        const u32 kind = squared <= source.inner ? 0 : squared <= source.middle ? 1 : 2;
        if (!source.music.empty() && (!best || kind < bestKind || (kind == bestKind && squared <= bestSquared))) {
            best = &source;
            bestSquared = squared;
            bestKind = kind;
        }
    }
    if (ambience < 1)
        m_ambience.Add(EVERYWHERE, m_everywhere.ambience, 1 - ambience);

    if (!best)
        m_music.Add(EVERYWHERE, m_everywhere.music, 1);
    else if (bestSquared <= best->middle)
        m_music.Add(s32(best - m_sources.data()), best->music, fall(bestSquared, best->inner, best->middle));
    else
        m_music.Add(EVERYWHERE, m_everywhere.music, 1 - fall(bestSquared, best->middle, best->outer));
    m_ambience.Update();
    m_music.Update();
}

void MapSound::SetEnabled(bool music, bool ambience) {
    m_music.SetEnabled(music);
    m_ambience.SetEnabled(ambience);
}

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

void MapSound::Mixer::PlayAgain(u32 fileId) {
    for (Entry& entry : m_entries)
        if (FileNameToId(entry.name.c_str()) == fileId)
            entry.sound.reset();
}

void MapSound::Mixer::Update() {
    std::stable_sort(m_entries.begin(), m_entries.end(),
                     [](const Entry& a, const Entry& b) { return a.weight > b.weight; });
    while (!m_entries.empty() && (m_entries.size() > MOST_SOUNDS || m_entries.back().weight == 0)) {
        Stop(m_entries.back(), FADE_MS);
        m_entries.pop_back();
    }
    f32 total = 0;
    for (const Entry& entry : m_entries)
        total += entry.weight;
    for (Entry& entry : m_entries) {
        if (!entry.sound && !entry.hasFailed) {
            entry.sound.reset(SndPlay(entry.name.c_str(), m_flags));
            entry.hasFailed = !entry.sound;
            if (const u32 id = FileNameToId(entry.name.c_str()); id && !FileArchiveHasStream(nullptr, id, 0))
                m_missing.Add(id, FILE_USE_SOUND);
        }
        if (entry.sound)
            SndSetVolume(entry.sound.get(), entry.weight / std::max(total, 1.0f));
        entry.weight = 0;
    }
}

void MapSound::Mixer::SetEnabled(bool on) {
    m_isEnabled = on;
    if (on)
        return;
    for (Entry& entry : m_entries)
        Stop(entry, SWITCH_MS);
    m_entries.clear();
}
