#include "Engine/Model/MdlChunks.h"
#include "Engine/Model/MdlLoad.h"
#include "Engine/Services/MsReader.h"

#include <algorithm>
#include <cmath>
#include <limits>

// Chunk 4001, everything of a model that moves: MdlDefinitionHeader, then the sections in the order in which
// MdlReadDefinition reads them, back to back. Bytes behind the last one don't matter.

namespace {

constexpr u32 MAX_VIS_GROUPS = 32;
constexpr s32 LATEST = 2'000'000'000;             // so that times can be added up

template <typename T>
MdlTrack<T> ReadTrack(MsReader& in, u32 count) {
    MdlTrack<T> track;
    track.times = in.GetMany<s32>(count);
    track.values = in.GetMany<T>(count);
    return track;
}

template <typename T>
bool ReadNamedTracks(MsReader& in, u32 count, std::vector<MdlNamedTrack<T>>& out) {
    for (u32 i = 0; i < count && !in.HasFailed(); ++i) {
        const u32 id = in.Get<u32>(), keys = in.Get<u32>();
        out.push_back({ReadTrack<T>(in, keys), id});
    }
    return !in.HasFailed();
}

MdlSoundEvent ReadSoundEvent(MsReader& in, u32 sequence, u32 variant) {
    MdlSoundEvent e{sequence, variant, in.Get<s32>(), in.Get<u32>(), in.Get<s32>(), {}};
    for (f32* coordinate : {&e.position.x, &e.position.y, &e.position.z})
        *coordinate = in.Get<s16>();
    return e;
}

class Loader {
public:
    Loader(std::span<const u8> chunk, MdlDefinitionFile& out) : m_in(chunk), m_out(out) {}

    MdlResult Run() {
        if (m_in.BytesLeft() == 0)
            return MDL_OK;
        if (m_in.BytesLeft() < sizeof(MdlDefinitionHeader))
            return m_in.BytesLeft() < 4 || m_in.Get<u32>() != MDL_FORMAT_VERSION ? MDL_BAD_VERSION : MDL_BAD_HEADER;
        m_head = m_in.Get<MdlDefinitionHeader>();
        if (m_head.version != MDL_FORMAT_VERSION)
            return MDL_BAD_VERSION;
        m_out.signature = m_head.signature;
        m_out.visSignature = m_head.visSignature;
        m_out.kindFlags = m_head.kindFlags;
        m_out.attachLocation = m_head.attachLocation;
        m_out.fileScale = m_head.fileScale;
        if (m_head.flags & MDL_SECTION_FOR_PARTS)
            m_out.flags |= MDL_DEF_FOR_PARTS;
        if (m_head.flags & MDL_SECTION_IMPOSTOR)
            m_out.flags |= MDL_DEF_IMPOSTOR;

        constexpr struct { bool (Loader::*read)(); MdlResult failure; } sections[] = {
            {&Loader::Vectors, MDL_BAD_VECTORS},          {&Loader::Locations, MDL_BAD_LOCATIONS},
            {&Loader::Bones, MDL_BAD_BONES},              {&Loader::VisTracks, MDL_BAD_VIS_TRACKS},
            {&Loader::Events, MDL_BAD_EVENTS},            {&Loader::Sequences, MDL_BAD_SEQUENCES},
            {&Loader::Deformers, MDL_BAD_DEFORMERS},      {&Loader::Sounds, MDL_BAD_SOUNDS},
            {&Loader::TexAnims, MDL_BAD_TEXANIMS},        {&Loader::ColorTracks, MDL_BAD_COLOR_TRACKS},
            {&Loader::SizeTracks, MDL_BAD_PARTICLES},     {&Loader::FloatTracks, MDL_BAD_FLOAT_TRACKS},
            {&Loader::ByteTracks, MDL_BAD_BYTE_TRACKS},   {&Loader::VectorTracks, MDL_BAD_VECTOR_TRACKS},
            {&Loader::ModelEvents, MDL_BAD_MODEL_EVENTS},
        };
        for (const auto& section : sections)
            if (!(this->*section.read)() || m_in.HasFailed())
                return section.failure;

        if (CanMove())
            m_out.flags |= MDL_DEF_ANIMATED;
        m_out.impostorDistance = m_head.impostorDistance > 0 ? m_head.impostorDistance : DefaultImpostorDistance();
        return MDL_OK;
    }

private:
    // Each vector takes the next record if that one is meant for it, and else the values of the first record.
    bool Vectors() {
        struct Record { u32 index; ModelFileVector value; };
        const auto records = m_in.GetMany<Record>(m_head.vectors);
        size_t next = 0;
        for (u32 i = 0; i < std::size(m_out.vectors) && !records.empty(); ++i)
            m_out.vectors[i] =
                next < records.size() && records[next].index == i ? records[next++].value : records[0].value;
        return true;
    }

    bool Locations() {
        m_out.skeleton.locations = m_in.GetMany<MdlLocation>(m_head.locations);
        return true;
    }

    bool Bones() {
        struct Record { Vec3 pivot; u32 flags; };
        const auto records = m_in.GetMany<Record>(m_head.bones);
        for (u32 i = 0; i < records.size() && !m_in.HasFailed(); ++i) {
            const u32 positions = m_in.Get<u16>(), rotations = m_in.Get<u16>(), scales = m_in.Get<u16>();
            m_out.boneKeys.push_back({records[i].pivot, ReadTrack<Vec3>(m_in, positions),
                                      ReadTrack<MdlRotation>(m_in, rotations), ReadTrack<Vec3>(m_in, scales)});
            m_out.skeleton.bones.push_back({records[i].flags, i});
        }
        return !records.empty();
    }

    bool VisTracks() {
        for (u32 i = 0; i < m_head.visTracks && !m_in.HasFailed(); ++i) {
            const u32 group = m_in.Get<u32>(), keys = m_in.Get<u32>(), off = m_in.Get<u32>();
            m_out.visTracks.push_back({group % MAX_VIS_GROUPS, off, m_in.GetMany<s32>(keys)});
        }
        return m_head.visTracks <= MAX_VIS_GROUPS;
    }

    bool Events() {
        const auto times = m_in.GetMany<s32>(m_head.events);
        const auto values = m_in.GetMany<u8>(m_head.events);
        for (u32 i = 0; i < values.size(); ++i)
            m_out.events.push_back({values[i], f32(times[i]) / MDL_TICKS_PER_SECOND});
        return true;
    }

    bool Sequences() {
        u32 nextEvent = 0;
        for (u32 i = 0; i < m_head.sequences && !m_in.HasFailed(); ++i) {
            MdlSequence s{};
            s.animationFile = m_in.Get<u8>();
            s.id = m_in.Get<u32>();
            s.start = m_in.Get<s32>();
            s.end = m_in.Get<s32>();
            s.firstEvent = m_in.Get<u8>();
            s.eventCount = u8(m_in.Get<u8>() - s.firstEvent);
            if (s.firstEvent == u8(nextEvent))    // where there are more than 255, only the low byte is in the file
                s.firstEvent = nextEvent;
            nextEvent = s.firstEvent + s.eventCount;
            s.loopStart = std::max(m_in.Get<s32>(), 0);
            s.data = m_in.Get<u32>();
            if (const MdlSequence* last = m_out.sequences.empty() ? nullptr : &m_out.sequences.back())
                s.variant = last->id == s.id ? last->variant + 1 : 0;
            if (s.animationFile > m_out.animationNames.size() || s.start > s.end || s.start < -LATEST || s.end > LATEST ||
                nextEvent > m_out.events.size())
                return false;
            m_out.sequences.push_back(s);
        }
        return m_head.sequences != 0 || !m_out.animationNames.empty();
    }

    bool Deformers() {
        for (u32 i = 0; i < m_head.deformers && !m_in.HasFailed(); ++i) {
            m_in.Skip(4);
            const u32 id = m_in.Get<u32>(), secondKey = m_in.Get<u32>();
            m_out.deformers.push_back({id, secondKey, m_in.GetMany<u32>(m_in.Get<u32>())});
        }
        return true;
    }

    bool Sounds() {
        const auto numbers = m_in.GetMany<u32>(m_head.soundEvents);
        const size_t names = m_out.soundNames.size();
        std::pair<u32, s32> last{0, std::numeric_limits<s32>::min()};
        for (u32 number : numbers) {
            const bool isOfOne = number < m_out.sequences.size();
            const MdlSoundEvent e = ReadSoundEvent(m_in, isOfOne ? m_out.sequences[number].id : MDL_MODEL_LIFETIME,
                                                   isOfOne ? m_out.sequences[number].variant : 0);
            if (e.sound >= names || std::exchange(last, std::pair(number, e.time)) > std::pair(number, e.time))
                return false;
            m_out.soundEvents.push_back(e);
        }
        m_out.sounds = m_in.GetMany<MdlSound>(m_head.sounds);
        return std::all_of(m_out.sounds.begin(), m_out.sounds.end(),
                           [&](const MdlSound& sound) { return sound.sound < names; });
    }

    bool TexAnims() {
        struct Record { Vec3 pivot; u32 flags, id; };
        const auto records = m_in.GetMany<Record>(m_head.texAnims);
        for (u32 i = 0; i < records.size() && !m_in.HasFailed(); ++i) {
            const u32 positions = m_in.Get<u16>(), scales = m_in.Get<u16>();
            m_out.texAnimKeys.push_back(
                {records[i].pivot, ReadTrack<Vec3>(m_in, positions), ReadTrack<Vec3>(m_in, scales)});
            m_out.skeleton.texAnims.push_back({records[i].flags, records[i].id, i});
        }
        return true;
    }

    bool ColorTracks() { return ReadNamedTracks(m_in, m_head.colorTracks, m_out.colorTracks); }
    bool SizeTracks() { return ReadNamedTracks(m_in, m_head.sizeTracks, m_out.sizeTracks); }
    bool FloatTracks() { return ReadNamedTracks(m_in, m_head.floatTracks, m_out.floatTracks); }
    bool ByteTracks() { return ReadNamedTracks(m_in, m_head.byteTracks, m_out.byteTracks); }
    bool VectorTracks() { return ReadNamedTracks(m_in, m_head.vectorTracks, m_out.vectorTracks); }

    bool ModelEvents() {
        struct Record { u32 kind, effect; };
        const auto times = m_in.GetMany<s32>(m_head.modelEvents);
        const auto records = m_in.GetMany<Record>(m_head.modelEvents);
        for (u32 i = 0; i < records.size(); ++i) {
            if (records[i].kind == 0 && records[i].effect >= m_out.effectNames.size())
                return false;
            m_out.modelEvents.push_back({times[i], records[i].kind, records[i].effect});
        }
        return std::is_sorted(times.begin(), times.end());
    }

    bool CanMove() const {
        const MdlBoneKeys& bone = m_out.boneKeys[0];
        return m_out.sequences.size() != 1 || !m_out.visTracks.empty() || m_out.boneKeys.size() != 1 ||
               !bone.position.IsEmpty() || !bone.rotation.IsEmpty() || !bone.scale.IsEmpty() ||
               s32(m_head.endWord) < 0 || !m_out.colorTracks.empty() || !m_out.texAnimKeys.empty();
    }

    // From there on a model is about 48 pixels high.
    f32 DefaultImpostorDistance() const {
        const ModelFileVector& size = m_out.vectors[0];
        const f32 distance = std::max(2 * size.radius, size.top) * 5.2083335f * 1.3032253f;
        return distance > 3000 ? std::min(distance, 16'000.0f) : 3000;
    }

    MsReader m_in;
    MdlDefinitionFile& m_out;
    MdlDefinitionHeader m_head{};
};

}  // namespace

MdlResult MdlReadDefinition(std::span<const u8> chunk, MdlDefinitionFile& out) {
    return Loader(chunk, out).Run();
}

void MdlReadPendingSounds(std::span<const u8> chunk, MdlDefinitionFile& out) {
    for (MsReader in(chunk); in.BytesLeft();) {
        const u32 sequence = in.Get<u32>(), variant = in.Get<u32>();
        const MdlSoundEvent e = ReadSoundEvent(in, sequence, variant);
        if (!in.HasFailed() && e.sound < out.soundNames.size())
            out.soundEvents.push_back(e);
    }
    std::ranges::stable_sort(out.soundEvents, {}, [](const MdlSoundEvent& e) {
        return std::tuple(e.sequence, e.variant, e.time);
    });
}
