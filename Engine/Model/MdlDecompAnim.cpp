#include "Base/rtl/File.h"
#include "Base/rtl/Log.h"
#include "Engine/Model/MdlDecomp.h"
#include "Engine/Model/MdlLoad.h"

#include <algorithm>
#include <cmath>
#include <numeric>

namespace {

constexpr u32 MAX_SEQUENCES = 65535, MAX_EVENTS = 65535, MAX_FILES = 255;
constexpr u32 WHILE_THERE = 0xD3BDF2C9,
              NO_SEQUENCE = 0x10000;    // for sounds that belong to the model, not to a sequence

// Sections that pass through, in the order of the expanded chunk. Events and sequences stand behind the second mark,
// sounds behind the third.
enum Section : u32 {
    LOCATIONS, BONES, VIS_TRACKS, DEFORMERS, TEX_ANIMS, COLOR_TRACKS, SIZE_TRACKS, FLOAT_TRACKS, BYTE_TRACKS,
    VECTOR_TRACKS, MODEL_EVENTS, SECTIONS,
};

struct Event { s32 time; u8 value; };
struct Sequences {
    std::vector<MdlSequence> list;                // by id
    std::vector<Event> events;
};

struct SoundEvent {
    u32 sequence;
    s32 time;
    u32 sound;
    s32 param;
    s16 position[3];
};

class Expander {
public:
    Expander(std::span<const u8> packed, const std::u16string& name, MdlAnimationList& animations,
             MdlWriter& lateSounds)
        : m_in(packed), m_name(name), m_animations(animations), m_lateSounds(lateSounds) {}

    bool Run(MdlWriter& out) {
        const auto head = m_in.Take(MDL_PACKED_DEFINITION_HEADER);
        if (m_in.HasFailed())
            return false;
        std::memcpy(&m_head, head.data(), head.size());
        const auto vectors = m_in.Take(u64(m_head.vectors) * 16);
        if (!ReadSections())
            return false;
        AddAnimationFiles();
        PlaceSounds();

        m_head.events = u16(m_sequences.events.size());
        m_head.sequences = u32(m_sequences.list.size());
        m_head.soundEvents = u32(m_soundEvents.size());
        m_head.sounds = u32(m_sounds.size() / SOUND_RECORD);
        out.Put(m_head);
        out.PutBytes(vectors);
        for (u32 i = 0; i < SECTIONS; ++i) {
            out.PutBytes(m_sections[i].bytes);
            if (i == VIS_TRACKS)
                WriteSequences(out);
            if (i == DEFORMERS)
                WriteSounds(out);
        }
        return true;
    }

private:
    // ---- The packed file ----

    bool ReadSections() {
        constexpr struct { u32 flag; void (Expander::*read)(); } order[] = {
            {MDL_SECTION_LOCATIONS, &Expander::Locations},
            {MDL_SECTION_BONES, &Expander::Bones},
            {MDL_SECTION_EVENTS, &Expander::Events},
            {0, &Expander::ReadSequences},
            {MDL_SECTION_DEFORMERS, &Expander::Deformers},
            {MDL_SECTION_SOUNDS, &Expander::Sounds},
            {MDL_SECTION_COLOR_TRACKS, &Expander::ColorTracks},
            {MDL_SECTION_TEX_ANIMS, &Expander::TexAnims},
            {MDL_SECTION_FLOAT_TRACKS, &Expander::FloatTracks},
            {MDL_SECTION_BYTE_TRACKS, &Expander::ByteTracks},
            {MDL_SECTION_VECTOR_TRACKS, &Expander::VectorTracks},
            {MDL_SECTION_MODEL_EVENTS, &Expander::ModelEvents},
            {MDL_SECTION_VIS_TRACKS, &Expander::VisTracks},
            {MDL_SECTION_SIZE_TRACKS, &Expander::SizeTracks},
        };
        for (const auto& section : order)
            if (!section.flag || m_head.flags & section.flag)
                (this->*section.read)();
        return !m_in.HasFailed() && m_in.BytesLeft() == 0;
    }

    void Copy(Section section, u64 size) { m_sections[section].PutBytes(m_in.Take(size)); }
    u32 CopyWord(Section section) {
        const u32 value = m_in.Get<u32>();
        m_sections[section].Put(value);
        return value;
    }
    // How many records follow; the expanded header has that number.
    template <typename Count>
    u32 TakeCount(Count& out) {
        const u32 count = m_in.Get<u32>();
        out = Count(count);
        if (out != count)
            m_in.Fail();
        return count;
    }
    template <typename Count, typename CopyRecord>
    void CopyMany(Count& out, CopyRecord copy) {
        for (u32 left = TakeCount(out); left > 0 && !m_in.HasFailed(); --left)
            copy();
    }
    template <typename Count>
    void CopyTracks(Section section, Count& count, u32 valueSize) {
        CopyMany(count, [&] {
            Copy(section, 4);
            Copy(section, u64(CopyWord(section)) * (sizeof(s32) + valueSize));
        });
    }

    void Locations() { Copy(LOCATIONS, u64(TakeCount(m_head.locations)) * sizeof(MdlLocation)); }

    void Bones() {
        const u32 count = TakeCount(m_head.bones);
        m_head.endWord = m_in.Get<u32>();
        MdlWriter keys;
        for (u32 i = 0; i < count && !m_in.HasFailed(); ++i) {
            Copy(BONES, 16);
            u16 counts[3];
            for (u16& keyCount : counts)
                keyCount = m_in.Get<u16>();
            keys.Put(counts);
            CopyVectors(keys, counts[0]);
            keys.PutMany(MdlReadPackedTimes(m_in, counts[1]));
            keys.PutMany(MdlReadPackedRotations(m_in, counts[1]));
            CopyVectors(keys, counts[2]);
        }
        m_sections[BONES].PutBytes(keys.bytes);
    }
    void CopyVectors(MdlWriter& out, u32 count) {
        out.PutMany(MdlReadPackedTimes(m_in, count));
        out.PutBytes(m_in.Take(u64(count) * sizeof(Vec3)));
    }

    void TexAnims() {
        const u32 count = TakeCount(m_head.texAnims);
        m_head.texAnimWord = m_in.Get<u32>();
        MdlWriter keys;
        for (u32 i = 0; i < count && !m_in.HasFailed(); ++i) {
            Copy(TEX_ANIMS, 20);
            const u16 positions = m_in.Get<u16>(), scales = m_in.Get<u16>();
            keys.Put(positions);
            keys.Put(scales);
            CopyVectors(keys, positions);
            CopyVectors(keys, scales);
        }
        m_sections[TEX_ANIMS].PutBytes(keys.bytes);
    }

    void Events() {
        const u32 count = TakeCount(m_head.events);
        const auto times = m_in.GetMany<s32>(count);
        const auto values = m_in.GetMany<u8>(count);
        for (u32 i = 0; i < values.size(); ++i)
            m_sequences.events.push_back({times[i], values[i]});
    }

    void ReadSequences() {
        for (u32 i = 0; i < m_head.sequences && !m_in.HasFailed(); ++i) {
            MdlSequence s{};
            s.id = m_in.Get<u32>();
            s.start = m_in.Get<s32>();
            s.end = m_in.Get<s32>();
            s.firstEvent = m_in.Get<u8>();
            const u32 endEvent = m_in.Get<u8>();
            s.eventCount = endEvent - s.firstEvent;
            s.data = m_in.Get<u32>();
            s.loopStart = m_in.Get<s32>();
            if (endEvent < s.firstEvent || endEvent > m_sequences.events.size())
                m_in.Fail();
            m_sequences.list.push_back(s);
        }
    }

    void Deformers() {
        CopyMany(m_head.deformers, [&] {
            Copy(DEFORMERS, 12);
            Copy(DEFORMERS, u64(CopyWord(DEFORMERS)) * sizeof(u32));
        });
    }
    void ColorTracks() { CopyTracks(COLOR_TRACKS, m_head.colorTracks, sizeof(Color32)); }
    void SizeTracks() { CopyTracks(SIZE_TRACKS, m_head.sizeTracks, sizeof(f32)); }
    void FloatTracks() { CopyTracks(FLOAT_TRACKS, m_head.floatTracks, sizeof(f32)); }
    void ByteTracks() { CopyTracks(BYTE_TRACKS, m_head.byteTracks, sizeof(u8)); }
    void VectorTracks() { CopyTracks(VECTOR_TRACKS, m_head.vectorTracks, sizeof(Vec4)); }

    void VisTracks() {
        CopyMany(m_head.visTracks, [&] {
            Copy(VIS_TRACKS, 4);
            Copy(VIS_TRACKS, 4 + u64(CopyWord(VIS_TRACKS)) * sizeof(s32));
        });
    }

    void ModelEvents() {
        const u32 count = TakeCount(m_head.modelEvents);
        Copy(MODEL_EVENTS, u64(count) * sizeof(s32));
        const auto kinds = m_in.GetMany<u8>(count), effects = m_in.GetMany<u8>(count);
        for (u32 i = 0; i < effects.size(); ++i)
            for (u32 value : {kinds[i], effects[i]})
                m_sections[MODEL_EVENTS].Put(value);
    }

    void Sounds() {
        constexpr u32 isWide = 0x10000;
        const u32 word = m_in.Get<u32>(), sounds = m_in.Get<u32>();
        for (u32 left = word & 0xFFFF; left > 0 && !m_in.HasFailed(); --left) {
            SoundEvent e{};
            e.time = m_in.Get<s32>();
            const u32 sequence = m_in.Get<u32>(), variant = word & isWide ? m_in.Get<u16>() : m_in.Get<u8>();
            e.sound = m_in.Get<u8>();
            e.param = m_in.Get<s32>();
            for (s16& coordinate : e.position)
                coordinate = m_in.Get<s16>();
            m_soundEvents.push_back(e);
            m_soundKeys.push_back({sequence, variant});
        }
        const auto records = m_in.Take(u64(sounds) * SOUND_RECORD);
        m_sounds.assign(records.begin(), records.end());
    }

    // ---- Sequences of other files ----

    void AddAnimationFiles() {
        const MdlAnimationList listed = std::exchange(m_animations, {});
        std::vector<Sequences> files;
        for (const std::u16string& name : listed)
            AddAnimationFile(name, files);
        if (files.empty())
            return;

        files.insert(files.begin(), std::exchange(m_sequences, {}));
        std::vector<const std::vector<MdlSequence>*> lists;
        for (const Sequences& file : files)
            lists.push_back(&file.list);
        std::vector<Event>& events = m_sequences.events;
        for (MdlSequence s : MdlJoinSequences(lists)) {
            const auto from = files[s.animationFile].events.begin() + s.firstEvent;
            if (events.size() + s.eventCount > MAX_EVENTS) {
                LogPrintf(LOG_ERROR, "Model (%S): no room for the events of sequence %#x",
                          FileNameForLog(m_name.c_str()), s.id);
                s.eventCount = 0;
            }
            s.firstEvent = u32(events.size());
            events.insert(events.end(), from, from + s.eventCount);
            m_sequences.list.push_back(s);
        }
    }

    void AddAnimationFile(const std::u16string& name, std::vector<Sequences>& files) {
        if (name == m_name || std::ranges::find(m_animations, name) != m_animations.end())
            return;
        static const MdlDefinitionFile nothing;
        const MdlFileContent content =
            FileNameToId(name.c_str()) ? MdlReadFile(name.c_str(), MDL_WANT_DEFINITION) : MdlFileContent();
        const MdlDefinitionFile& file = content.definition ? *content.definition : nothing;
        const char* problem = nullptr;
        if (files.size() == MAX_FILES)
            problem = "Too many animation files";
        else if (content.isMissing)
            m_isIncomplete = true;
        else if (file.sequences.empty() && file.animationNames.empty())
            problem = "Parse error";
        else
            problem = MdlFindMismatch(file, m_name, m_head.signature, m_head.bones, m_head.visSignature);
        if (problem) {
            LogPrintf(LOG_ERROR, "MdlBloat: %s", problem);
            LogPrintf(LOG_ERROR, "failed to combine skeleton %S", FileNameForLog(name.c_str()));
            return;
        }

        m_animations.push_back(name);
        Sequences& sequences = files.emplace_back();
        sequences.list = file.sequences;
        for (const ModelSequenceEvent& event : file.events)
            sequences.events.push_back({s32(std::lround(event.seconds * MDL_TICKS_PER_SECOND)), u8(event.value)});
        for (const std::u16string& further : file.animationNames)
            AddAnimationFile(further, files);
    }

    // ---- The expanded file ----

    void WriteSequences(MdlWriter& out) const {
        for (const Event& event : m_sequences.events)
            out.Put(event.time);
        for (const Event& event : m_sequences.events)
            out.Put(event.value);
        for (const MdlSequence& s : m_sequences.list) {
            out.Put(u8(s.animationFile));
            out.Put(s.id);
            out.Put(s.start);
            out.Put(s.end);
            out.Put(u8(s.firstEvent));
            out.Put(u8(s.firstEvent + s.eventCount));
            out.Put(s.loopStart);
            out.Put(s.data);
        }
    }

    // In the packed file they name their sequence by its id and, where several have that one, its place among them.
    void PlaceSounds() {
        std::vector<SoundEvent> placed;
        for (u32 i = 0; i < m_soundEvents.size(); ++i) {
            SoundEvent e = m_soundEvents[i];
            const auto [id, variant] = m_soundKeys[i];
            const auto& list = m_sequences.list;
            const size_t at =
                size_t(std::ranges::lower_bound(list, id, {}, &MdlSequence::id) - list.begin()) + variant;
            if (at < list.size() && list[at].id == id) {
                e.sequence = u32(at);
            } else if (id == WHILE_THERE) {
                e.sequence = NO_SEQUENCE;
                e.time = 0;
            } else if (m_isIncomplete) {
                m_lateSounds.Put(id);
                m_lateSounds.Put(variant);
                PutSound(m_lateSounds, e);
                continue;
            } else {
                LogPrintf(LOG_ERROR, "Model (%S): Sound effect missing sequence %u:%u", FileNameForLog(m_name.c_str()),
                          id, variant);
                continue;
            }
            placed.push_back(e);
        }
        std::ranges::stable_sort(placed, {}, [](const SoundEvent& e) { return std::pair(e.sequence, e.time); });
        m_soundEvents = std::move(placed);
    }

    void WriteSounds(MdlWriter& out) const {
        for (const SoundEvent& e : m_soundEvents)
            out.Put(e.sequence);
        for (const SoundEvent& e : m_soundEvents)
            PutSound(out, e);
        out.PutBytes(m_sounds);
    }
    static void PutSound(MdlWriter& out, const SoundEvent& e) {
        out.Put(e.time);
        out.Put(e.sound);
        out.Put(e.param);
        out.Put(e.position);
    }

    static constexpr u32 SOUND_RECORD = 12;

    MsReader m_in;
    const std::u16string& m_name;
    MdlAnimationList& m_animations;
    MdlWriter& m_lateSounds;
    bool m_isIncomplete = false;
    MdlDefinitionHeader m_head{};
    MdlWriter m_sections[SECTIONS];
    Sequences m_sequences;
    std::vector<SoundEvent> m_soundEvents;
    struct SoundKey { u32 sequence, variant; };
    std::vector<SoundKey> m_soundKeys;
    std::vector<u8> m_sounds;
};

}  // namespace

std::vector<MdlSequence> MdlJoinSequences(std::span<const std::vector<MdlSequence>* const> files) {
    std::vector<MdlSequence> all, kept;
    for (u32 number = 0; number < files.size(); ++number)
        for (MdlSequence sequence : *files[number])
            if (sequence.animationFile == 0) {
                sequence.animationFile = number;
                all.push_back(sequence);
            }
    std::ranges::stable_sort(all, {}, &MdlSequence::id);
    for (MdlSequence& sequence : all) {
        const MdlSequence* last = kept.empty() || kept.back().id != sequence.id ? nullptr : &kept.back();
        if (last && last->animationFile != sequence.animationFile)
            continue;
        sequence.variant = last ? last->variant + 1 : 0;
        kept.push_back(sequence);
    }
    if (kept.size() > MAX_SEQUENCES) {
        LogPrintf(LOG_ERROR, "skeleton exceeds maximum sequences after combination");
        kept.resize(MAX_SEQUENCES);
    }
    return kept;
}

const char* MdlFindMismatch(const MdlDefinitionFile& lender, const std::u16string& model, u32 signature, size_t bones,
                            u32 visSignature) {
    const auto& names = lender.animationNames;
    return lender.signature != signature                    ? "Model signatures differ"
           : lender.boneKeys.size() != bones                ? "Animation counts differ"
           : lender.visSignature != visSignature            ? "Vis signatures differ"
           : std::ranges::find(names, model) != names.end() ? "It takes its own animations from the model"
                                                            : nullptr;
}

bool MdlExpandDefinition(std::span<const u8> packed, const std::u16string& name, MdlAnimationList& animations,
                         MdlWriter& out, MdlWriter& lateSounds) {
    return Expander(packed, name, animations, lateSounds).Run(out);
}
