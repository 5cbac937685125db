#include "Base/rtl/File.h"
#include "Base/rtl/Log.h"
#include "Engine/Model/MdlDecomp.h"
#include "Engine/Model/MdlLoad.h"

#include <algorithm>
#include <cmath>
#include <numeric>
#include <optional>

namespace {

constexpr u32 MAX_SEQUENCES = 65535, MAX_EVENTS = 65535, MAX_FILES = 255;
constexpr u32 MODEL_LIFETIME_ID = 0xD3BDF2C9;     // in place of a sequence id: plays as long as the model exists
constexpr u32 NO_SEQUENCE_NUMBER = 0x10000;       // the same in expanded files

// Sections that are copied, in the order of the expanded chunk. Events and sequences are written after VIS_TRACKS, and
// sounds after DEFORMERS.
enum Section : u32 {
    LOCATIONS, BONES, VIS_TRACKS, DEFORMERS, TEX_ANIMS, COLOR_TRACKS, SIZE_TRACKS, FLOAT_TRACKS, BYTE_TRACKS,
    VECTOR_TRACKS, MODEL_EVENTS, SECTIONS,
};

struct TimedEvent { s32 time; u8 value; };
struct SequenceList {
    std::vector<MdlSequence> list;                // sorted by id
    std::vector<TimedEvent> events;
};

struct SoundEvent {
    u32 sequence;                                 // its number, or NO_SEQUENCE_NUMBER; assigned by AssignSounds
    s32 time;
    u32 sound;
    s32 param;
    s16 position[3];
};

class DefinitionExpander {
public:
    DefinitionExpander(std::span<const u8> packed, const std::u16string& name, MdlAnimationList& animations,
                       MdlWriter& pendingSounds)
        : m_in(packed), m_name(name), m_animations(animations), m_pendingSounds(pendingSounds) {}

    bool Run(MdlWriter& out) {
        const auto header = m_in.Take(MDL_PACKED_DEFINITION_HEADER);
        if (m_in.HasFailed())
            return false;
        std::memcpy(&m_header, header.data(), header.size());
        const auto vectors = m_in.Take(u64(m_header.vectors) * (sizeof(u32) + sizeof(ModelExtent)));
        if (!ReadSections())
            return false;
        AddAnimationFiles();
        AssignSounds();

        m_header.events = u16(m_sequences.events.size());
        m_header.sequences = u32(m_sequences.list.size());
        m_header.soundEvents = u32(m_soundEvents.size());
        m_header.sounds = u32(m_sounds.size() / SOUND_RECORD_SIZE);
        out.Put(m_header);
        out.PutBytes(vectors);
        // The expanded chunk has the sequences and sounds between the sections that are copied.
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
        constexpr struct { u32 flag; void (DefinitionExpander::*read)(); } order[] = {
            {MDL_SECTION_LOCATIONS, &DefinitionExpander::ExpandLocations},
            {MDL_SECTION_BONES, &DefinitionExpander::ExpandBones},
            {MDL_SECTION_EVENTS, &DefinitionExpander::ReadEvents},
            {0, &DefinitionExpander::ReadSequences},
            {MDL_SECTION_DEFORMERS, &DefinitionExpander::ExpandDeformers},
            {MDL_SECTION_SOUNDS, &DefinitionExpander::ReadSounds},
            {MDL_SECTION_COLOR_TRACKS, &DefinitionExpander::ExpandColorTracks},
            {MDL_SECTION_TEX_ANIMS, &DefinitionExpander::ExpandTexAnims},
            {MDL_SECTION_FLOAT_TRACKS, &DefinitionExpander::ExpandFloatTracks},
            {MDL_SECTION_BYTE_TRACKS, &DefinitionExpander::ExpandByteTracks},
            {MDL_SECTION_VECTOR_TRACKS, &DefinitionExpander::ExpandVectorTracks},
            {MDL_SECTION_MODEL_EVENTS, &DefinitionExpander::ExpandModelEvents},
            {MDL_SECTION_VIS_TRACKS, &DefinitionExpander::ExpandVisTracks},
            {MDL_SECTION_SIZE_TRACKS, &DefinitionExpander::ExpandSizeTracks},
        };
        // Sections without a flag are in every file.
        for (const auto& section : order)
            if (!section.flag || m_header.flags & section.flag)
                (this->*section.read)();
        return !m_in.HasFailed() && m_in.BytesLeft() == 0;
    }

    void CopyBytes(Section section, u64 size) { m_sections[section].PutBytes(m_in.Take(size)); }
    u32 CopyWord(Section section) {
        const u32 value = m_in.Get<u32>();
        m_sections[section].Put(value);
        return value;
    }
    // Reads the number of records that follow, and stores it in the header of the expanded chunk.
    template <typename Count>
    u32 ReadCount(Count& headerCount) {
        const u32 count = m_in.Get<u32>();
        headerCount = Count(count);
        if (headerCount != count)
            m_in.Fail();
        return count;
    }
    // Copies records of variable size. `copy` copies one of them.
    template <typename Count, typename CopyRecord>
    void CopyMany(Count& headerCount, CopyRecord copy) {
        for (u32 remaining = ReadCount(headerCount); remaining > 0 && !m_in.HasFailed(); --remaining)
            copy();
    }
    template <typename Count>
    void CopyTracks(Section section, Count& headerCount, u32 valueSize) {
        CopyMany(headerCount, [&] {
            CopyBytes(section, 4);
            CopyBytes(section, u64(CopyWord(section)) * (sizeof(s32) + valueSize));
        });
    }

    void ExpandLocations() { CopyBytes(LOCATIONS, u64(ReadCount(m_header.locations)) * sizeof(MdlLocation)); }

    // Copies the pivots and flags of all bones first, and then their keys.
    void ExpandBones() {
        const u32 count = ReadCount(m_header.bones);
        m_header.endWord = m_in.Get<u32>();       // copied; see MdlDefinitionHeader
        MdlWriter keys;
        for (u32 i = 0; i < count && !m_in.HasFailed(); ++i) {
            CopyBytes(BONES, sizeof(Vec3) + sizeof(u32));       // pivot and flags
            const u16 positions = m_in.Get<u16>(), rotations = m_in.Get<u16>(), scales = m_in.Get<u16>();
            for (u16 keyCount : {positions, rotations, scales})
                keys.Put(keyCount);
            CopyVectors(keys, positions);
            keys.PutMany(MdlReadPackedTimes(m_in, rotations));
            keys.PutMany(MdlReadPackedRotations(m_in, rotations));
            CopyVectors(keys, scales);
        }
        m_sections[BONES].PutBytes(keys.bytes);
    }
    void CopyVectors(MdlWriter& out, u32 count) {
        out.PutMany(MdlReadPackedTimes(m_in, count));
        out.PutBytes(m_in.Take(u64(count) * sizeof(Vec3)));
    }

    // Copies the fixed values of all texture animations first, and then their keys.
    void ExpandTexAnims() {
        const u32 count = ReadCount(m_header.texAnims);
        m_header.texAnimWord = m_in.Get<u32>();   // only copied
        MdlWriter keys;
        for (u32 i = 0; i < count && !m_in.HasFailed(); ++i) {
            CopyBytes(TEX_ANIMS, sizeof(Vec3) + 2 * sizeof(u32));       // pivot, flags and id
            const u16 positions = m_in.Get<u16>(), scales = m_in.Get<u16>();
            keys.Put(positions);
            keys.Put(scales);
            CopyVectors(keys, positions);
            CopyVectors(keys, scales);
        }
        m_sections[TEX_ANIMS].PutBytes(keys.bytes);
    }

    void ReadEvents() {
        const u32 count = ReadCount(m_header.events);
        const auto times = m_in.GetMany<s32>(count);
        const auto values = m_in.GetMany<u8>(count);
        for (u32 i = 0; i < values.size(); ++i)
            m_sequences.events.push_back({times[i], values[i]});
    }

    void ReadSequences() {
        for (u32 i = 0; i < m_header.sequences && !m_in.HasFailed(); ++i) {
            MdlSequence sequence{};
            sequence.id = m_in.Get<u32>();
            sequence.start = m_in.Get<s32>();
            sequence.end = m_in.Get<s32>();
            sequence.firstEvent = m_in.Get<u8>();
            const u32 endEvent = m_in.Get<u8>();
            sequence.eventCount = endEvent - sequence.firstEvent;
            sequence.data = m_in.Get<u32>();
            sequence.loopStart = m_in.Get<s32>();
            if (endEvent < sequence.firstEvent || endEvent > m_sequences.events.size())
                m_in.Fail();
            m_sequences.list.push_back(sequence);
        }
    }

    void ExpandDeformers() {
        CopyMany(m_header.deformers, [&] {
            CopyBytes(DEFORMERS, 12);
            CopyBytes(DEFORMERS, u64(CopyWord(DEFORMERS)) * sizeof(u32));
        });
    }
    void ExpandColorTracks() { CopyTracks(COLOR_TRACKS, m_header.colorTracks, sizeof(Color32)); }
    void ExpandSizeTracks() { CopyTracks(SIZE_TRACKS, m_header.sizeTracks, sizeof(f32)); }
    void ExpandFloatTracks() { CopyTracks(FLOAT_TRACKS, m_header.floatTracks, sizeof(f32)); }
    void ExpandByteTracks() { CopyTracks(BYTE_TRACKS, m_header.byteTracks, sizeof(u8)); }
    void ExpandVectorTracks() { CopyTracks(VECTOR_TRACKS, m_header.vectorTracks, sizeof(Vec4)); }

    void ExpandVisTracks() {
        CopyMany(m_header.visTracks, [&] {
            CopyBytes(VIS_TRACKS, 4);
            CopyBytes(VIS_TRACKS, 4 + u64(CopyWord(VIS_TRACKS)) * sizeof(s32));
        });
    }

    void ExpandModelEvents() {
        const u32 count = ReadCount(m_header.modelEvents);
        CopyBytes(MODEL_EVENTS, u64(count) * sizeof(s32));
        const auto kinds = m_in.GetMany<u8>(count), effects = m_in.GetMany<u8>(count);
        for (u32 i = 0; i < effects.size(); ++i)
            for (u32 value : {kinds[i], effects[i]})
                m_sections[MODEL_EVENTS].Put(value);
    }

    void ReadSounds() {
        // The first number contains the number of events, and whether their variants have 16 bits instead of 8.
        constexpr u32 eventCountMask = 0xFFFF, wideVariantsFlag = 0x10000;
        const u32 header = m_in.Get<u32>(), soundCount = m_in.Get<u32>();
        const u32 eventCount = header & eventCountMask;
        const bool hasWideVariants = header & wideVariantsFlag;
        for (u32 i = 0; i < eventCount && !m_in.HasFailed(); ++i) {
            SoundEvent event{};
            event.time = m_in.Get<s32>();
            const u32 sequence = m_in.Get<u32>(), variant = hasWideVariants ? m_in.Get<u16>() : m_in.Get<u8>();
            event.sound = m_in.Get<u8>();
            event.param = m_in.Get<s32>();
            for (s16& coordinate : event.position)
                coordinate = m_in.Get<s16>();
            m_soundEvents.push_back(event);
            m_soundKeys.push_back({sequence, variant});
        }
        const auto records = m_in.Take(u64(soundCount) * SOUND_RECORD_SIZE);
        m_sounds.assign(records.begin(), records.end());
    }

    // ---- Sequences of animation files ----

    // Adds the sequences of the animation files to those of the model, with their events.
    void AddAnimationFiles() {
        const MdlAnimationList listedNames = m_animations;
        m_animations.clear();                     // AddAnimationFile adds the files that can be used
        std::vector<SequenceList> fileSequences;
        for (const std::u16string& name : listedNames)
            AddAnimationFile(name, fileSequences);
        if (fileSequences.empty())
            return;
        fileSequences.insert(fileSequences.begin(), m_sequences);       // the model itself has number 0
        m_sequences = JoinFiles(fileSequences);
    }

    // Returns the sequences and events of all files.
    SequenceList JoinFiles(const std::vector<SequenceList>& files) const {
        std::vector<const std::vector<MdlSequence>*> sequenceLists;
        for (const SequenceList& sequences : files)
            sequenceLists.push_back(&sequences.list);
        SequenceList joined;
        for (MdlSequence sequence : MdlJoinSequences(sequenceLists)) {
            const auto sourceEvents = files[sequence.animationFile].events.begin() + sequence.firstEvent;
            if (joined.events.size() + sequence.eventCount > MAX_EVENTS) {
                LogPrintf(LOG_ERROR, "Model (%S): too many events; those of sequence %#x are left out",
                          FileNameForLog(m_name.c_str()), sequence.id);
                sequence.eventCount = 0;
            }
            sequence.firstEvent = u32(joined.events.size());
            joined.events.insert(joined.events.end(), sourceEvents, sourceEvents + sequence.eventCount);
            joined.list.push_back(sequence);
        }
        return joined;
    }

    // Returns why an animation file can't be used, or null if it can. A missing file is no problem, because it may
    // still arrive.
    const char* FindProblem(const MdlFileContent& content, size_t addedFileCount) const {
        if (addedFileCount == MAX_FILES)
            return "Too many animation files";
        if (content.isMissing)
            return nullptr;
        const MdlDefinitionFile* file = content.definition.get();
        if (!file || (file->sequences.empty() && file->animationNames.empty()))
            return "Parse error";
        return MdlFindMismatch(*file, m_name, m_header.signature, m_header.bones, m_header.visSignature);
    }

    // Adds an animation file, and then those that it lists. Missing files are included, but have no sequences yet.
    void AddAnimationFile(const std::u16string& name, std::vector<SequenceList>& fileSequences) {
        if (name == m_name || std::ranges::find(m_animations, name) != m_animations.end())
            return;
        // Only files with a number can be read here. For others, FindProblem reports the empty content.
        const MdlFileContent content =
            FileNameToId(name.c_str()) ? MdlReadFile(name.c_str(), MDL_WANT_DEFINITION) : MdlFileContent();
        if (const char* problem = FindProblem(content, fileSequences.size())) {
            LogPrintf(LOG_ERROR, "MdlBloat: %s", problem);
            LogPrintf(LOG_ERROR, "failed to combine skeleton %S", FileNameForLog(name.c_str()));
            return;
        }
        if (content.isMissing)
            m_isIncomplete = true;

        static const MdlDefinitionFile emptyFile;
        const MdlDefinitionFile& file = content.definition ? *content.definition : emptyFile;
        m_animations.push_back(name);
        SequenceList& added = fileSequences.emplace_back();
        added.list = file.sequences;
        for (const ModelSequenceEvent& event : file.events)
            added.events.push_back({s32(std::lround(event.seconds * MDL_TICKS_PER_SECOND)), u8(event.value)});
        for (const std::u16string& nextName : file.animationNames)
            AddAnimationFile(nextName, fileSequences);
    }

    // ---- The expanded chunk ----

    void WriteSequences(MdlWriter& out) const {
        for (const TimedEvent& event : m_sequences.events)
            out.Put(event.time);
        for (const TimedEvent& event : m_sequences.events)
            out.Put(event.value);
        for (const MdlSequence& sequence : m_sequences.list) {
            out.Put(u8(sequence.animationFile));
            out.Put(sequence.id);
            out.Put(sequence.start);
            out.Put(sequence.end);
            out.Put(u8(sequence.firstEvent));
            out.Put(u8(sequence.firstEvent + sequence.eventCount));
            out.Put(sequence.loopStart);
            out.Put(sequence.data);
        }
    }

    // Returns the number of a sequence, or nothing if neither the model nor its animation files have it.
    std::optional<u32> FindSequenceNumber(u32 id, u32 variant) const {
        const auto& sequences = m_sequences.list;
        const auto firstVariant = std::ranges::lower_bound(sequences, id, {}, &MdlSequence::id);
        const size_t number = size_t(firstVariant - sequences.begin()) + variant;
        if (number < sequences.size() && sequences[number].id == id)
            return u32(number);
        return std::nullopt;
    }

    // Packed files identify the sequence of a sound by its id, and by its index among the sequences with this id.
    // Expanded files use the sequence's number.
    void AssignSounds() {
        std::vector<SoundEvent> assigned;
        for (u32 i = 0; i < m_soundEvents.size(); ++i) {
            SoundEvent event = m_soundEvents[i];
            const auto [id, variant] = m_soundKeys[i];
            if (const auto number = FindSequenceNumber(id, variant)) {
                event.sequence = *number;
            } else if (id == MODEL_LIFETIME_ID) {
                event.sequence = NO_SEQUENCE_NUMBER;
                event.time = 0;
            } else if (m_isIncomplete) {          // the sequence may be in a file that is still missing
                m_pendingSounds.Put(id);
                m_pendingSounds.Put(variant);
                PutSound(m_pendingSounds, event);
                continue;
            } else {
                LogPrintf(LOG_ERROR, "Model (%S): Sound effect missing sequence %u:%u", FileNameForLog(m_name.c_str()),
                          id, variant);
                continue;
            }
            assigned.push_back(event);
        }
        std::ranges::stable_sort(assigned, {},
                                 [](const SoundEvent& event) { return std::pair(event.sequence, event.time); });
        m_soundEvents = std::move(assigned);
    }

    void WriteSounds(MdlWriter& out) const {
        for (const SoundEvent& event : m_soundEvents)
            out.Put(event.sequence);
        for (const SoundEvent& event : m_soundEvents)
            PutSound(out, event);
        out.PutBytes(m_sounds);
    }
    static void PutSound(MdlWriter& out, const SoundEvent& event) {
        out.Put(event.time);
        out.Put(event.sound);
        out.Put(event.param);
        out.Put(event.position);
    }

    static constexpr u32 SOUND_RECORD_SIZE = 12;

    MsReader m_in;
    const std::u16string& m_name;
    MdlAnimationList& m_animations;               // the listed files, and then those whose sequences have been added
    MdlWriter& m_pendingSounds;
    bool m_isIncomplete = false;                  // an animation file is missing
    MdlDefinitionHeader m_header{};
    MdlWriter m_sections[SECTIONS];
    SequenceList m_sequences;
    std::vector<SoundEvent> m_soundEvents;
    struct SoundKey { u32 sequence, variant; };   // id and variant
    std::vector<SoundKey> m_soundKeys;            // the sequence of each sound event in the packed file
    std::vector<u8> m_sounds;
};

}  // namespace

// Returns the sequences sorted by id. If several files have sequences with the same id, only those of the first of
// these files are included.
std::vector<MdlSequence> MdlJoinSequences(std::span<const std::vector<MdlSequence>* const> files) {
    std::vector<MdlSequence> sequences;           // of all files
    for (u32 number = 0; number < files.size(); ++number)
        for (MdlSequence sequence : *files[number]) {
            const bool isOwnSequence = sequence.animationFile == 0;
            if (!isOwnSequence)
                continue;                         // added with the file that it belongs to
            sequence.animationFile = number;
            sequences.push_back(sequence);
        }
    std::ranges::stable_sort(sequences, {}, &MdlSequence::id);
    std::vector<MdlSequence> merged;
    for (MdlSequence& sequence : sequences) {
        const bool isFirstVariant = merged.empty() || merged.back().id != sequence.id;
        const bool isIdOfEarlierFile = !isFirstVariant && merged.back().animationFile != sequence.animationFile;
        if (isIdOfEarlierFile)
            continue;
        sequence.variant = isFirstVariant ? 0 : merged.back().variant + 1;
        merged.push_back(sequence);
    }
    if (merged.size() > MAX_SEQUENCES) {
        LogPrintf(LOG_ERROR, "skeleton exceeds maximum sequences after combination");
        merged.resize(MAX_SEQUENCES);
    }
    return merged;
}

const char* MdlFindMismatch(const MdlDefinitionFile& animationFile, const std::u16string& modelName, u32 signature,
                            size_t boneCount, u32 visSignature) {
    if (animationFile.signature != signature)
        return "Model signatures differ";
    if (animationFile.boneKeys.size() != boneCount)
        return "Animation counts differ";
    if (animationFile.visSignature != visSignature)
        return "Vis signatures differ";
    const auto& names = animationFile.animationNames;
    if (std::ranges::find(names, modelName) != names.end())
        return "The animation file uses animations of the model";
    return nullptr;
}

bool MdlExpandDefinition(std::span<const u8> packed, const std::u16string& name, MdlAnimationList& animations,
                         MdlWriter& out, MdlWriter& pendingSounds) {
    return DefinitionExpander(packed, name, animations, pendingSounds).Run(out);
}
