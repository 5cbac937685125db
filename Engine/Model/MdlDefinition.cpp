#include "Engine/Model/MdlChunks.h"
#include "Engine/Model/MdlLoad.h"
#include "Engine/Services/MsReader.h"

#include <algorithm>
#include <cmath>

// Chunk 4001 contains everything that animates a model: MdlDefinitionHeader, and then the sections in the order in
// which MdlReadDefinition reads them, without gaps. Any bytes after the last section are ignored.

namespace {

constexpr u32 MAX_VIS_GROUPS = 32;
constexpr s32 MAX_TIME = 2'000'000'000;           // low enough to add times without an overflow

template <typename T>
MdlTrack<T> ReadTrack(MsReader& in, u32 count) {
    MdlTrack<T> track;
    track.times = in.GetMany<s32>(count);
    track.values = in.GetMany<T>(count);
    return track;
}

template <typename T>
bool ReadNamedTracks(MsReader& in, u32 count, std::vector<MdlNamedTrack<T>>& tracks) {
    for (u32 i = 0; i < count && !in.HasFailed(); ++i) {
        const u32 id = in.Get<u32>(), keyCount = in.Get<u32>();
        tracks.push_back({ReadTrack<T>(in, keyCount), id});
    }
    return !in.HasFailed();
}

MdlSoundEvent ReadSoundEvent(MsReader& in, u32 sequence, u32 variant) {
    MdlSoundEvent event{sequence, variant, in.Get<s32>(), in.Get<u32>(), in.Get<s32>(), {}};
    for (f32* coordinate : {&event.position.x, &event.position.y, &event.position.z})
        *coordinate = in.Get<s16>();
    return event;
}

class DefinitionReader {
public:
    DefinitionReader(std::span<const u8> chunk, MdlDefinitionFile& out) : m_in(chunk), m_out(out) {}

    MdlResult Run() {
        if (m_in.BytesLeft() == 0)
            return MDL_OK;                        // the file has no definition
        if (const MdlResult result = ReadHeader(); result != MDL_OK)
            return result;

        // The sections in the order of the file, and the error if one of them is corrupt.
        constexpr struct { bool (DefinitionReader::*read)(); MdlResult failure; } sections[] = {
            {&DefinitionReader::ReadVectors, MDL_BAD_VECTORS},
            {&DefinitionReader::ReadLocations, MDL_BAD_LOCATIONS},
            {&DefinitionReader::ReadBones, MDL_BAD_BONES},
            {&DefinitionReader::ReadVisTracks, MDL_BAD_VIS_TRACKS},
            {&DefinitionReader::ReadEvents, MDL_BAD_EVENTS},
            {&DefinitionReader::ReadSequences, MDL_BAD_SEQUENCES},
            {&DefinitionReader::ReadDeformers, MDL_BAD_DEFORMERS},
            {&DefinitionReader::ReadSounds, MDL_BAD_SOUNDS},
            {&DefinitionReader::ReadTexAnims, MDL_BAD_TEXANIMS},
            {&DefinitionReader::ReadColorTracks, MDL_BAD_COLOR_TRACKS},
            {&DefinitionReader::ReadSizeTracks, MDL_BAD_PARTICLES},
            {&DefinitionReader::ReadFloatTracks, MDL_BAD_FLOAT_TRACKS},
            {&DefinitionReader::ReadByteTracks, MDL_BAD_BYTE_TRACKS},
            {&DefinitionReader::ReadVectorTracks, MDL_BAD_VECTOR_TRACKS},
            {&DefinitionReader::ReadModelEvents, MDL_BAD_MODEL_EVENTS},
        };
        for (const auto& section : sections)
            if (!(this->*section.read)() || m_in.HasFailed())
                return section.failure;

        if (CanMove())
            m_out.flags |= MDL_DEF_ANIMATED;
        m_out.impostorDistance =
            m_header.impostorDistance > 0 ? m_header.impostorDistance : GetDefaultImpostorDistance();
        return MDL_OK;
    }

private:
    MdlResult ReadHeader() {
        // The header begins with the version.
        MsReader versionReader = m_in;
        if (versionReader.BytesLeft() < sizeof(u32) || versionReader.Get<u32>() != MDL_FORMAT_VERSION)
            return MDL_BAD_VERSION;
        if (m_in.BytesLeft() < sizeof(MdlDefinitionHeader))
            return MDL_BAD_HEADER;
        m_header = m_in.Get<MdlDefinitionHeader>();
        m_out.signature = m_header.signature;
        m_out.visSignature = m_header.visSignature;
        m_out.kindFlags = m_header.kindFlags;
        m_out.attachLocation = m_header.attachLocation;
        m_out.fileScale = m_header.fileScale;
        if (m_header.flags & MDL_SECTION_FOR_PARTS)
            m_out.flags |= MDL_DEF_FOR_PARTS;
        if (m_header.flags & MDL_SECTION_IMPOSTOR)
            m_out.flags |= MDL_DEF_IMPOSTOR;
        return MDL_OK;
    }

    // Reads the sizes of the model. Those without a record get the values of the first record.
    bool ReadVectors() {
        struct Record { u32 index; ModelExtent value; };
        const auto records = m_in.GetMany<Record>(m_header.vectors);
        if (records.empty())
            return true;                          // keep the default sizes
        auto record = records.begin();            // the next one; records are sorted by index
        for (u32 i = 0; i < std::size(m_out.vectors); ++i) {
            m_out.vectors[i] = records[0].value;
            if (record != records.end() && record->index == i) {
                m_out.vectors[i] = record->value;
                ++record;
            }
        }
        return true;
    }

    bool ReadLocations() {
        m_out.skeleton.locations = m_in.GetMany<MdlLocation>(m_header.locations);
        return true;
    }

    bool ReadBones() {
        struct Record { Vec3 pivot; u32 flags; };
        const auto records = m_in.GetMany<Record>(m_header.bones);
        for (u32 i = 0; i < records.size() && !m_in.HasFailed(); ++i) {
            const u32 positions = m_in.Get<u16>(), rotations = m_in.Get<u16>(), scales = m_in.Get<u16>();
            m_out.boneKeys.push_back({records[i].pivot, ReadTrack<Vec3>(m_in, positions),
                                      ReadTrack<MdlRotation>(m_in, rotations), ReadTrack<Vec3>(m_in, scales)});
            m_out.skeleton.bones.push_back({records[i].flags, i});
        }
        return !records.empty();
    }

    bool ReadVisTracks() {
        for (u32 i = 0; i < m_header.visTracks && !m_in.HasFailed(); ++i) {
            const u32 parentGroup = m_in.Get<u32>(), keyCount = m_in.Get<u32>(), hiddenParity = m_in.Get<u32>();
            m_out.visTracks.push_back({parentGroup % MAX_VIS_GROUPS, hiddenParity, m_in.GetMany<s32>(keyCount)});
        }
        return m_header.visTracks <= MAX_VIS_GROUPS;
    }

    bool ReadEvents() {
        const auto times = m_in.GetMany<s32>(m_header.events);
        const auto values = m_in.GetMany<u8>(m_header.events);
        for (u32 i = 0; i < values.size(); ++i)
            m_out.events.push_back({values[i], f32(times[i]) / MDL_TICKS_PER_SECOND});
        return true;
    }

    // Reads which events belong to a sequence. Event indices are stored in one byte, so their higher bits are missing
    // if there are more than 255 events. But a sequence's events usually begin at `previousEnd`, where those of the
    // previous sequence end.
    void ReadEventRange(MdlSequence& sequence, u32 previousEnd) {
        const u8 firstEvent = m_in.Get<u8>(), endEvent = m_in.Get<u8>();
        sequence.firstEvent = firstEvent == u8(previousEnd) ? previousEnd : firstEvent;
        sequence.eventCount = u8(endEvent - firstEvent);
    }

    // Reads the sequences, which are sorted by id. Those with the same id are variants.
    bool ReadSequences() {
        u32 nextEvent = 0;
        for (u32 i = 0; i < m_header.sequences && !m_in.HasFailed(); ++i) {
            MdlSequence sequence{};
            sequence.animationFile = m_in.Get<u8>();
            sequence.id = m_in.Get<u32>();
            sequence.start = m_in.Get<s32>();
            sequence.end = m_in.Get<s32>();
            ReadEventRange(sequence, nextEvent);  // the file only has the lowest byte of each event's index
            nextEvent = sequence.firstEvent + sequence.eventCount;
            sequence.loopStart = std::max(m_in.Get<s32>(), 0);
            sequence.data = m_in.Get<u32>();
            if (!m_out.sequences.empty() && m_out.sequences.back().id == sequence.id)
                sequence.variant = m_out.sequences.back().variant + 1;
            if (sequence.start > sequence.end || sequence.start < -MAX_TIME || sequence.end > MAX_TIME)
                return false;
            if (sequence.animationFile > m_out.animationNames.size() || nextEvent > m_out.events.size())
                return false;
            m_out.sequences.push_back(sequence);
        }
        return m_header.sequences != 0 || !m_out.animationNames.empty();
    }

    bool ReadDeformers() {
        for (u32 i = 0; i < m_header.deformers && !m_in.HasFailed(); ++i) {
            m_in.Skip(4);
            const u32 id = m_in.Get<u32>(), secondKey = m_in.Get<u32>();
            m_out.deformers.push_back({id, secondKey, m_in.GetMany<u32>(m_in.Get<u32>())});
        }
        return true;
    }

    // Reads the sounds of sequences. If the number of a sequence is too high, the sound plays as long as the model
    // exists.
    bool ReadSounds() {
        const auto sequenceNumbers = m_in.GetMany<u32>(m_header.soundEvents);
        const size_t nameCount = m_out.soundNames.size();
        std::vector<std::pair<u32, s32>> order;   // the sequence's number and the time of each event
        for (u32 number : sequenceNumbers) {
            const bool hasSequence = number < m_out.sequences.size();
            const u32 id = hasSequence ? m_out.sequences[number].id : MDL_MODEL_LIFETIME;
            const u32 variant = hasSequence ? m_out.sequences[number].variant : 0;
            const MdlSoundEvent& event = m_out.soundEvents.emplace_back(ReadSoundEvent(m_in, id, variant));
            order.emplace_back(number, event.time);
            if (event.sound >= nameCount)
                return false;
        }
        if (!std::ranges::is_sorted(order))
            return false;                         // CModel::StartSounds needs sorted events for its binary search
        m_out.sounds = m_in.GetMany<MdlSound>(m_header.sounds);
        return std::all_of(m_out.sounds.begin(), m_out.sounds.end(),
                           [&](const MdlSound& sound) { return sound.sound < nameCount; });
    }

    bool ReadTexAnims() {
        struct Record { Vec3 pivot; u32 flags, id; };
        const auto records = m_in.GetMany<Record>(m_header.texAnims);
        for (u32 i = 0; i < records.size() && !m_in.HasFailed(); ++i) {
            const u32 positions = m_in.Get<u16>(), scales = m_in.Get<u16>();
            m_out.texAnimKeys.push_back(
                {records[i].pivot, ReadTrack<Vec3>(m_in, positions), ReadTrack<Vec3>(m_in, scales)});
            m_out.skeleton.texAnims.push_back({records[i].flags, records[i].id, i});
        }
        return true;
    }

    bool ReadColorTracks() { return ReadNamedTracks(m_in, m_header.colorTracks, m_out.colorTracks); }
    bool ReadSizeTracks() { return ReadNamedTracks(m_in, m_header.sizeTracks, m_out.sizeTracks); }
    bool ReadFloatTracks() { return ReadNamedTracks(m_in, m_header.floatTracks, m_out.floatTracks); }
    bool ReadByteTracks() { return ReadNamedTracks(m_in, m_header.byteTracks, m_out.byteTracks); }
    bool ReadVectorTracks() { return ReadNamedTracks(m_in, m_header.vectorTracks, m_out.vectorTracks); }

    bool ReadModelEvents() {
        struct Record { u32 kind, effect; };
        const auto times = m_in.GetMany<s32>(m_header.modelEvents);
        const auto records = m_in.GetMany<Record>(m_header.modelEvents);
        for (u32 i = 0; i < records.size(); ++i) {
            if (records[i].kind == MDL_EVENT_EFFECT && records[i].effect >= m_out.effectNames.size())
                return false;
            m_out.modelEvents.push_back({times[i], records[i].kind, records[i].effect});
        }
        return std::is_sorted(times.begin(), times.end());
    }

    // Returns false if the model never changes, and therefore doesn't have to be posed in every frame.
    bool CanMove() const {
        const MdlBoneKeys& bone = m_out.boneKeys[0];
        return m_out.sequences.size() != 1 || !m_out.visTracks.empty() || m_out.boneKeys.size() != 1 ||
               !bone.position.IsEmpty() || !bone.rotation.IsEmpty() || !bone.scale.IsEmpty() ||
               s32(m_header.endWord) < 0 || !m_out.colorTracks.empty() || !m_out.texAnimKeys.empty();
    }

    // Returns the distance at which the model is about 48 pixels high.
    f32 GetDefaultImpostorDistance() const {
        const ModelExtent& size = m_out.vectors[0];
        const f32 distance = std::max(2 * size.radius, size.top) * 5.2083335f * 1.3032253f;
        return distance > 3000 ? std::min(distance, 16'000.0f) : 3000;
    }

    MsReader m_in;
    MdlDefinitionFile& m_out;
    MdlDefinitionHeader m_header{};
};

}  // namespace

MdlResult MdlReadDefinition(std::span<const u8> chunk, MdlDefinitionFile& out) {
    return DefinitionReader(chunk, out).Run();
}

// Reads the sounds of sequences whose animation file was missing when the model was expanded. The file may exist now.
void MdlReadPendingSounds(std::span<const u8> chunk, MdlDefinitionFile& out) {
    for (MsReader in(chunk); in.BytesLeft();) {
        const u32 sequence = in.Get<u32>(), variant = in.Get<u32>();
        const MdlSoundEvent event = ReadSoundEvent(in, sequence, variant);
        if (!in.HasFailed() && event.sound < out.soundNames.size())
            out.soundEvents.push_back(event);
    }
    std::ranges::stable_sort(out.soundEvents, {}, [](const MdlSoundEvent& event) {
        return std::tuple(event.sequence, event.variant, event.time);
    });
}
