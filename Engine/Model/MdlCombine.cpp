#include "Engine/Model/MdlCombine.h"
#include "Base/rtl/Log.h"
#include "Engine/Model/MdlFvf.h"
#include "Engine/Model/MdlLoad.h"

#include <algorithm>
#include <array>
#include <cstring>
#include <map>
#include <optional>

namespace {

constexpr u32 MAX_GROUP_BONES = 4, MAX_BONE_GROUPS = 256, MAX_VERTICES = 65'535, MAX_BONE_LOCATIONS = 30;
constexpr u32 NO_SEAM = 0xFFFFFFFF;
constexpr FvfWord NEEDED_FORMAT = GR_FVF_POSITION | GR_FVF_BLEND_INDEX | GR_FVF_NORMAL;
constexpr u32 GROUP_OFFSET = sizeof(Vec3), NORMAL_OFFSET = GROUP_OFFSET + sizeof(u32);          // in a vertex

using BoneList = std::vector<u32>;                // in ascending order; at most 4

struct Vertex {
    const u8* bytes;
    u32 boneGroup;
    u32 seam;
};

// Return the properties that have to be equal for two materials to be merged.
auto GetKey(const MdlStage& s) { return std::tuple(s.blitId, s.flags, s.texArray, s.texAnimId, s.op, s.texture); }
auto GetKey(const MdlProgramStage& s) { return std::tuple(s.flags, s.texture, s.blitId); }
auto GetKey(const MdlConstant& c) { return std::tuple(c.flags, c.trackId, c.name); }
auto GetKey(const MdlProgramParam& p) { return std::tuple(p.texAnimId, p.remaps); }

template <typename Record>
auto GetKeys(const std::vector<Record>& records) {
    std::vector<decltype(GetKey(records[0]))> keys;
    for (const Record& record : records)
        keys.push_back(GetKey(record));
    return keys;
}

// A material of the combined model, and everything that is drawn with it.
struct MaterialBatch {
    bool isProgram = false;
    MdlMaterial material{};
    MdlProgram  program{};
    std::vector<MdlStage>        stages;
    std::vector<MdlProgramStage> programStages;
    std::vector<MdlConstant>     constants;
    std::vector<MdlProgramParam> params;
    u32 visGroup = 0;                             // the visibility group, counted from 1; 0: none
    FvfWord format = 0;

    std::vector<const MdlGeoset*> geosets;
    std::vector<MdlCloth> cloths;
    struct Emitter {
        MdlEmitter record;
        std::vector<MdlEmitterSource> sources;
        const ModelGeometry* part;
        u32 firstPlane;
    };
    std::vector<Emitter> emitters;

    std::vector<Vertex> vertices;                 // of all geosets
    std::vector<std::vector<u32>> remaps;         // for each geoset, the index in `vertices` of each of its vertices

    std::vector<BoneList> boneGroups;
    u32 FindOrAddBoneGroup(const BoneList& bones) {
        const auto found = std::find(boneGroups.begin(), boneGroups.end(), bones);
        const u32 index = u32(found - boneGroups.begin());
        if (found == boneGroups.end())
            boneGroups.push_back(bones);
        return index;
    }

    // Batches with equal keys are merged. The key contains everything that affects the appearance, but no list indices,
    // because these differ from part to part.
    auto Key() const {
        return std::tuple(isProgram, visGroup, format, material.flags, material.subFlags, material.sortOrder,
                          material.colorTrackId, material.kind, program.flags, program.subFlags, program.name,
                          program.colorTrackId, GetKeys(stages), GetKeys(programStages), GetKeys(constants),
                          GetKeys(params));
    }
};

struct ElementVisGroups { std::vector<u32> geosets, emitters, cloths; };

// Returns the visibility group of each element of a part. Groups are counted from 1, and 0 means none.
ElementVisGroups GetVisGroups(const ModelGeometry& part) {
    ElementVisGroups out{std::vector<u32>(part.geosets.size()), std::vector<u32>(part.emitters.size()),
                         std::vector<u32>(part.cloths.size())};
    for (u32 group = 0; group < part.visTargets.size(); ++group)
        for (const MdlTarget& target : part.visTargets[group]) {
            if (target.kind == MDL_TARGET_GEOSET)
                out.geosets[target.index] = group + 1;
            if (target.kind == MDL_TARGET_EMITTER)
                out.emitters[target.index] = group + 1;
            if (target.kind == MDL_TARGET_CLOTH)
                out.cloths[target.index] = group + 1;
        }
    return out;
}

struct Seam {
    Vec3     position, normal;                    // of the first vertex at this seam
    BoneList bones;                               // of all vertices at this seam
};

bool IsSupportedTarget(u32 kind) {
    return kind == MDL_TARGET_GEOSET || kind == MDL_TARGET_EMITTER || kind == MDL_TARGET_LOCATION ||
           kind == MDL_TARGET_CLOTH;
}

class Combiner {
public:
    Combiner(ModelGeometry& out, ModelDefinition& definition, const bool (&hasOverride)[MODEL_TEXTURE_SLOTS])
        : m_geometry(out), m_definition(definition), m_hasOverride(hasOverride),
          m_boneUse(definition.file->skeleton.bones.size()) {
        std::fill(std::begin(m_slotTextures), std::end(m_slotTextures), -1);
    }

    // Adds the elements of a part to the batches of their materials. Returns the part's class flags, or 0 if it can't
    // be combined with this skeleton.
    u32 Merge(const ModelGeometry& part) {
        const MdlDefinitionFile& file = *m_definition.file;
        if (part.signature != file.signature || part.visSignature != file.visSignature)
            return 0;
        if (!CanMerge(part)) {
            LogPrintf(LOG_ERROR, "Model: part '%S' can't be combined", FileNameForLog(part.name.c_str()));
            return 0;
        }
        m_geometry.classFlags |= part.classFlags;
        // MDL_GEO_OVERRIDES_ONLY depends on how the combined model was created, not on its parts.
        m_geometry.flags |= part.flags & ~u32(MDL_GEO_OVERRIDES_ONLY);

        const ElementVisGroups visGroups = GetVisGroups(part);
        AddEmitters(part, visGroups.emitters);
        for (u32 i = 0; i < part.cloths.size(); ++i)
            if (MaterialBatch* batch = FindOrAddBatch(part, part.cloths[i].material, visGroups.cloths[i], NO_FORMAT))
                batch->cloths.push_back(part.cloths[i]);
        for (u32 i = 0; i < part.geosets.size(); ++i)
            if (MaterialBatch* batch =
                    FindOrAddBatch(part, part.geosets[i].material, visGroups.geosets[i], part.geosets[i].format))
                batch->geosets.push_back(&part.geosets[i]);
        return part.classFlags;
    }

    // Writes the combined model. Returns false if the bones are in an invalid order.
    bool Finish() {
        MarkUsedBones();
        for (auto& batch : m_batches)
            MergeVertices(*batch);
        WriteLocations();
        if (!ReduceBones())
            return false;
        WriteMaterials();
        WriteParts();
        WriteTargets();
        return true;
    }

private:
    static constexpr FvfWord NO_FORMAT = 0;       // only batches of geosets have a vertex format

    // Adds the emitters of a part, with their sources, to the batches of their materials.
    void AddEmitters(const ModelGeometry& part, const std::vector<u32>& visGroups) {
        u32 firstPlane = 0;                       // the number of planes of all previous emitters
        for (u32 i = 0; i < part.emitters.size(); ++i) {
            const MdlEmitter& emitter = part.emitters[i];
            if (MaterialBatch* batch = FindOrAddBatch(part, emitter.material, visGroups[i], NO_FORMAT)) {
                std::vector<MdlEmitterSource> sources;
                for (u32 k = 0; k < part.sources.size(); ++k)
                    if (part.sourceEmitters[k] == i)
                        sources.push_back(part.sources[k]);
                batch->emitters.push_back({emitter, std::move(sources), &part, firstPlane});
            }
            firstPlane += emitter.planeCount;
        }
    }

    bool HasBones(const std::vector<u32>& bones) const {
        return std::ranges::all_of(bones, [&](u32 bone) { return bone < m_boneUse.size(); });
    }

    bool CanMergeGeoset(const MdlGeoset& geoset) const {
        const bool hasNeededFormat = (geoset.format & NEEDED_FORMAT) == NEEDED_FORMAT;
        const bool hasVertexColors = geoset.format & GR_FVF_DIFFUSE;
        if (!hasNeededFormat || hasVertexColors)
            return false;
        if (!HasBones(geoset.groupBones))
            return false;
        if (std::ranges::max(geoset.groupBoneCounts) > MAX_GROUP_BONES)
            return false;
        if (geoset.seams.empty())
            return true;
        // Vertices at a seam must have texture coordinates, because AddVertex compares them.
        const bool hasTexCoords = geoset.format & GR_FVF_TEX_MASK;
        const bool areSeamsSorted = std::ranges::is_sorted(geoset.seams, {}, &MdlSeam::vertex);
        return hasTexCoords && areSeamsSorted && geoset.seams.back().vertex < geoset.vertexCount;
    }

    // Returns whether the skeleton has all bones of a part, and the part has nothing that combined models don't
    // support.
    bool CanMerge(const ModelGeometry& part) const {
        const u32 boneCount = u32(m_boneUse.size());
        for (const MdlGeoset& geoset : part.geosets)
            if (!CanMergeGeoset(geoset))
                return false;
        for (const MdlCloth& cloth : part.cloths) {
            if (!HasBones(cloth.groupBones))
                return false;
            for (const MdlClothCollider& collider : cloth.colliders)
                if (collider.bone >= boneCount)
                    return false;
        }
        for (const MdlEmitterSource& source : part.sources)
            if (source.bone >= boneCount)
                return false;
        for (const MdlEmitter& emitter : part.emitters)
            if (emitter.bone != MDL_NO_BONE && emitter.bone >= boneCount)
                return false;
        for (const auto& group : part.visTargets)
            for (const MdlTarget& target : group)
                if (!IsSupportedTarget(target.kind))
                    return false;
        return part.lights.empty() && part.lightning.empty() && part.streaks.empty() &&
               part.visTargets.size() <= m_definition.file->visTracks.size();
    }

    // ---- Materials ----

    static void CopyMaterial(const ModelGeometry& part, u32 index, MaterialBatch& batch) {
        batch.material = part.materials[index];
        const auto first = part.stages.begin() + batch.material.firstStage;
        batch.stages.assign(first, first + batch.material.stageCount);
    }

    void CopyProgram(const ModelGeometry& part, u32 index, MaterialBatch& batch) {
        const auto copyRange = [](const auto& records, u32 start, u32 count, auto& out) {
            out.assign(records.begin() + start, records.begin() + start + count);
        };
        batch.isProgram = true;
        batch.program = part.programs[index];
        MdlProgram& program = batch.program;
        copyRange(part.programStages, program.firstStage, program.stageCount, batch.programStages);
        copyRange(part.constants, program.firstConstant, program.constantCount, batch.constants);
        copyRange(part.params, program.firstParam, program.paramCount, batch.params);
        // `name` is an index in the part's list of programs. Convert it to an index in the combined model's list.
        program.name =
            FindOrAddName(m_geometry.programNames, MdlResolveName(part.name, part.programNames[program.name].c_str()));
    }

    // Returns the batch for a material of a part, or null if the material uses a texture slot that has no override.
    // Programs are numbered after the materials. This always builds a new batch, in order to compare its key with those
    // of the existing ones.
    MaterialBatch* FindOrAddBatch(const ModelGeometry& part, u32 material, u32 visGroup, FvfWord format) {
        auto batch = std::make_unique<MaterialBatch>();
        batch->visGroup = visGroup;
        batch->format = format;
        const u32 materialCount = u32(part.materials.size());
        if (material < materialCount)
            CopyMaterial(part, material, *batch);
        else
            CopyProgram(part, material - materialCount, *batch);
        for (MdlStage& stage : batch->stages)
            if (!MapTexture(part, stage.blitId, stage.texture))
                return nullptr;
        for (MdlProgramStage& stage : batch->programStages)
            if (!MapTexture(part, stage.blitId, stage.texture))
                return nullptr;

        const auto key = batch->Key();
        for (const auto& existing : m_batches)
            if (existing->Key() == key)
                return existing.get();
        m_batches.push_back(std::move(batch));
        return m_batches.back().get();
    }

    // Adds a texture of a part to the combined model, and returns its new index. An index without a name stays the
    // same: it belongs to a stage that has only a colour.
    u32 AddTexture(const ModelGeometry& part, u32 index) {
        if (index >= part.textureNames.size())
            return index;
        return FindOrAddName(m_geometry.textureNames, MdlResolveName(part.name, part.textureNames[index].c_str()));
    }

    // Returns the index of a slot's texture in the combined model. All parts share the texture of the first part that
    // uses the slot.
    u32 GetSlotTexture(const ModelGeometry& part, u32 slot, u32 index) {
        if (m_slotTextures[slot] < 0)
            m_slotTextures[slot] = s32(AddTexture(part, index));
        return u32(m_slotTextures[slot]);
    }

    // Converts a part's texture index to an index in the combined model. Returns false if the texture belongs to a slot
    // that needs an override, but has none.
    bool MapTexture(const ModelGeometry& part, u32 blitId, u32& texture) {
        const u32 slot = blitId & MDL_BLIT_SLOT, index = texture & MDL_TEXTURE_INDEX;
        const bool hasSlot = slot < MODEL_TEXTURE_SLOTS;
        if (hasSlot && m_geometry.flags & MDL_GEO_OVERRIDES_ONLY && !m_hasOverride[slot])
            return false;
        const u32 newIndex = hasSlot ? GetSlotTexture(part, slot, index) : AddTexture(part, index);
        // An index has only a few bits. Textures that it can't address are replaced with the last one that it can.
        constexpr u32 lastIndex = MDL_TEXTURE_INDEX;
        texture = (texture & ~MDL_TEXTURE_INDEX) | std::min(newIndex, lastIndex);
        return true;
    }

    // Returns the index of a name, and adds the name if it is new.
    static u32 FindOrAddName(std::vector<std::u16string>& names, const std::u16string& name) {
        for (u32 i = 0; i < names.size(); ++i)
            if (StrCompareNIW(names[i].c_str(), name.c_str()) == 0)
                return i;
        names.push_back(name);
        return u32(names.size() - 1);
    }

    // ---- Vertices ----

    // Returns the vertices of a geoset, with their bone groups and seams. A seam is a point where parts meet. All parts
    // have a vertex there, with the same key.
    std::vector<Vertex> ReadVertices(MaterialBatch& batch, const MdlGeoset& geoset) {
        const u32 stride = GrFvfGetVertexSize(batch.format);
        const std::vector<u32> boneGroups = GetBoneGroups(batch, geoset);
        std::vector<Vertex> vertices;
        for (u32 i = 0; i < geoset.vertexCount; ++i)
            vertices.push_back(ReadVertex(&geoset.vertices[size_t(i) * stride], boneGroups));
        for (const MdlSeam& seam : geoset.seams) {
            Vertex& vertex = vertices[seam.vertex];
            vertex.seam = FindOrAddSeam(seam, vertex, batch.boneGroups[vertex.boneGroup]);
        }
        return vertices;
    }

    // Merges the vertices of the batch's geosets into one list. For each geoset, `batch.remaps` receives the new
    // indices of its vertices.
    void MergeVertices(MaterialBatch& batch) {
        if (batch.geosets.empty())
            return;
        std::vector<Vertex> vertices;
        std::vector<std::vector<u32>> remaps;
        SeamVertices seamVertices;
        for (const MdlGeoset* geoset : batch.geosets) {
            std::vector<u32>& newIndices = remaps.emplace_back();
            for (const Vertex& vertex : ReadVertices(batch, *geoset))
                newIndices.push_back(AddVertex(vertex, batch.format, vertices, seamVertices));
        }
        if (vertices.size() > MAX_VERTICES) {
            LogPrintf(LOG_ERROR, "Model: too many vertices for '%S'", FileNameForLog(m_definition.name.c_str()));
            batch.geosets.clear();
            return;
        }
        batch.vertices = std::move(vertices);
        batch.remaps = std::move(remaps);
    }

    // `boneGroups` maps the geoset's bone groups to those of the batch.
    static Vertex ReadVertex(const u8* bytes, const std::vector<u32>& boneGroups) {
        u32 geosetGroup;
        std::memcpy(&geosetGroup, bytes + GROUP_OFFSET, sizeof(u32));
        return {bytes, boneGroups[geosetGroup], NO_SEAM};
    }

    using SeamVertices = std::multimap<u32, u32>;               // for each seam, the indices of its vertices

    // Adds a vertex, and returns its index. If a vertex at the same seam already has the same texture coordinates,
    // returns the index of that vertex instead.
    static u32 AddVertex(const Vertex& vertex, FvfWord format, std::vector<Vertex>& vertices,
                         SeamVertices& seamVertices) {
        const u32 newIndex = u32(vertices.size());
        if (vertex.seam != NO_SEAM) {
            const auto [first, last] = seamVertices.equal_range(vertex.seam);
            for (auto entry = first; entry != last; ++entry)
                if (MdlFvfTexCoordsEqual(format, vertices[entry->second].bytes, vertex.bytes))
                    return entry->second;
            seamVertices.emplace(vertex.seam, newIndex);
        }
        vertices.push_back(vertex);
        return newIndex;
    }

    // Finds or adds the geoset's bone groups in the batch, and returns their indices there.
    std::vector<u32> GetBoneGroups(MaterialBatch& batch, const MdlGeoset& geoset) {
        std::vector<u32> boneGroups;
        auto bone = geoset.groupBones.begin();
        for (u32 count : geoset.groupBoneCounts) {
            BoneList bones(bone, bone + count);
            bone += count;
            std::sort(bones.begin(), bones.end());
            boneGroups.push_back(batch.FindOrAddBoneGroup(bones));
        }
        return boneGroups;
    }

    // Adds the bones of a vertex to the bones of its seam, which stay sorted.
    static void AddSeamBones(BoneList& seamBones, const BoneList& bones) {
        for (u32 bone : bones) {
            if (std::find(seamBones.begin(), seamBones.end(), bone) != seamBones.end())
                continue;
            if (seamBones.size() == MAX_GROUP_BONES)
                LogPrintfOnce(LOG_ERROR, __FILE_NAME__, __LINE__, "too many seam groups for combine");
            else
                seamBones.insert(std::upper_bound(seamBones.begin(), seamBones.end(), bone), bone);
        }
    }

    // Returns the number of a seam, which all parts share. Adds the bones of the vertex to it.
    u32 FindOrAddSeam(const MdlSeam& record, const Vertex& vertex, const BoneList& bones) {
        const auto [entry, isNew] = m_seamNumbers.try_emplace({record.key[0], record.key[1]}, u32(m_seams.size()));
        if (isNew) {
            Seam& seam = m_seams.emplace_back();
            std::memcpy(&seam.position, vertex.bytes, sizeof(Vec3));
            std::memcpy(&seam.normal, vertex.bytes + NORMAL_OFFSET, sizeof(Vec3));
        }
        AddSeamBones(m_seams[entry->second].bones, bones);
        return entry->second;
    }

    // ---- The skeleton ----

    void MarkBoneUsed(u32 bone) { m_boneUse[bone] = USED; }
    void MarkBoneAuxiliary(u32 bone) {
        if (m_boneUse[bone] == UNUSED)
            m_boneUse[bone] = AUXILIARY;
    }
    void MarkBonesUsed(const std::vector<u32>& bones) {
        for (u32 bone : bones)
            MarkBoneUsed(bone);
    }

    // Marks all bones that move something.
    void MarkUsedBones() {
        for (auto& batch : m_batches) {
            for (const MdlGeoset* geoset : batch->geosets)
                MarkBonesUsed(geoset->groupBones);
            for (const MdlCloth& cloth : batch->cloths) {
                MarkBonesUsed(cloth.groupBones);
                for (const MdlClothCollider& collider : cloth.colliders)
                    MarkBoneUsed(collider.bone);
            }
            for (const MaterialBatch::Emitter& emitter : batch->emitters)
                if (emitter.record.bone != MDL_NO_BONE)
                    MarkBoneUsed(emitter.record.bone);
        }
    }

    // Adds a location for every source of particles, and sorts all locations by bone.
    void WriteLocations() {
        struct Entry {
            MdlLocation location;
            MdlEmitterSource* source;             // the source for which the location is added, or null
        };
        std::vector<Entry> entries;
        // With MDL_GEO_OVERRIDES_ONLY, the parts are shown without a wearer, and nothing is attached to them.
        if (!(m_geometry.flags & MDL_GEO_OVERRIDES_ONLY))
            for (const MdlLocation& location : m_definition.file->skeleton.locations)
                entries.push_back({location, nullptr});
        for (auto& batch : m_batches)
            for (MaterialBatch::Emitter& emitter : batch->emitters)
                for (MdlEmitterSource& source : emitter.sources)
                    entries.push_back(
                        {{.key = 0, .position = source.position, .bone = source.bone, .visGroup = 0}, &source});
        std::erase_if(entries, [&](const Entry& entry) { return entry.location.bone >= m_boneUse.size(); });
        std::ranges::stable_sort(entries, {}, [](const Entry& entry) { return entry.location.bone; });

        std::vector<MdlLocation>& locations = m_definition.skeleton.locations;
        locations.clear();
        // The order is final now, so the sources can refer to the indices of their locations.
        for (const Entry& entry : entries) {
            if (entry.source)
                entry.source->location = u32(locations.size());
            locations.push_back(entry.location);
        }
    }

    // Returns the number of a bone's parent, counted from 1, or 0 if it has none. Only skeleton files for assembled
    // models store it in these bits.
    static u32 GetParentNumber(const MdlBone& fileBone) { return fileBone.flags & MDL_BONE_UNWIND; }

    // Removes unused bones, and sets the flags of the others for the combined skeleton. In that skeleton, the low byte
    // isn't the number of the parent, but the number of levels to remove from the transform stack (MDL_BONE_UNWIND).
    // Returns false if a bone comes before its parent, or if there are too many bones or locations.
    bool ReduceBones() {
        const std::vector<MdlBone>& fileBones = m_definition.file->skeleton.bones;
        MdlSkeleton& skeleton = m_definition.skeleton;
        if (!MarkAuxiliaryBones())
            return false;
        skeleton.bones.clear();
        skeleton.keysToBone.assign(fileBones.size(), 0);
        m_skinBoneSlots.assign(fileBones.size(), MDL_NO_BONE);
        std::vector<u32> ancestors;               // bone numbers from 1, from the root to the previous bone
        for (u32 i = 0; i < fileBones.size(); ++i) {
            if (m_boneUse[i] == UNUSED)
                continue;
            // Shorten the list until it ends with the parent, and add this bone.
            const std::optional<u32> unwind = UnwindTo(GetParentNumber(fileBones[i]), ancestors);
            if (!unwind)
                return false;
            ancestors.push_back(i + 1);
            const u32 locationCount = u32(std::ranges::count(skeleton.locations, i, &MdlLocation::bone));
            if (ancestors.size() > MDL_MAX_BONE_LEVELS || locationCount > MAX_BONE_LOCATIONS)
                return false;
            AddBone(i, *unwind, locationCount);
        }
        return true;
    }

    // Removes bones from the end of the list until it ends with the parent. If `parent` is 0, removes all of them.
    // Returns how many were removed, or nothing if the parent isn't in the list.
    static std::optional<u32> UnwindTo(u32 parent, std::vector<u32>& ancestors) {
        u32 removedCount = 0;
        while (!ancestors.empty() && ancestors.back() != parent) {
            ancestors.pop_back();
            ++removedCount;
        }
        const bool isParentMissing = parent != 0 && ancestors.empty();
        return isParentMissing ? std::nullopt : std::optional(removedCount);
    }

    // Adds a bone of the file to the combined skeleton. If it moves vertices, it gets a transform slot.
    void AddBone(u32 fileIndex, u32 unwind, u32 locationCount) {
        MdlSkeleton& skeleton = m_definition.skeleton;
        const MdlBone& fileBone = m_definition.file->skeleton.bones[fileIndex];
        u32 flags = fileBone.flags & (MDL_BONE_BILLBOARD | MDL_BONE_BILLBOARD_UPRIGHT);
        flags |= unwind | locationCount << MDL_BONE_LOCATIONS_SHIFT;
        if (m_boneUse[fileIndex] == USED)
            m_skinBoneSlots[fileIndex] = m_skinBoneCount++;
        else
            flags |= MDL_BONE_AUXILIARY;
        skeleton.bones.push_back({flags, fileBone.keysIndex});
        skeleton.keysToBone[fileBone.keysIndex] = u32(skeleton.bones.size());         // bones are counted from 1 here
    }

    // Marks the bones that have locations, and then the parents of all bones that are needed. Returns false if a bone
    // comes before its parent.
    bool MarkAuxiliaryBones() {
        for (const MdlLocation& location : m_definition.skeleton.locations)
            MarkBoneAuxiliary(location.bone);
        const std::vector<MdlBone>& fileBones = m_definition.file->skeleton.bones;
        for (u32 i = u32(fileBones.size()); i-- > 0;) {
            const u32 parent = GetParentNumber(fileBones[i]);
            if (parent > i)
                return false;
            if (m_boneUse[i] != UNUSED && parent)
                MarkBoneAuxiliary(parent - 1);
        }
        return true;
    }

    // ---- The combined geometry ----

    // Materials with programs come after the others.
    void WriteMaterials() {
        std::stable_partition(m_batches.begin(), m_batches.end(),
                              [](const auto& batch) { return !batch->isProgram; });
        auto appendTo = [](const auto& added, auto& records) {
            const u32 first = u32(records.size());
            records.insert(records.end(), added.begin(), added.end());
            return first;
        };
        for (const auto& batch : m_batches) {
            if (batch->isProgram) {
                MdlProgram& program = m_geometry.programs.emplace_back(batch->program);
                program.firstStage = appendTo(batch->programStages, m_geometry.programStages);
                program.firstConstant = appendTo(batch->constants, m_geometry.constants);
                program.firstParam = appendTo(batch->params, m_geometry.params);
            } else {
                MdlMaterial& material = m_geometry.materials.emplace_back(batch->material);
                material.firstStage = appendTo(batch->stages, m_geometry.stages);
            }
        }
        m_geometry.hasBlitIds = true;
        RemoveUnusedTexAnims();
    }

    // Removes texture animations that no material uses.
    void RemoveUnusedTexAnims() {
        std::erase_if(m_definition.skeleton.texAnims, [&](const MdlTexAnim& anim) {
            auto usesAnimation = [&](const auto& record) { return record.texAnimId == anim.id; };
            return std::none_of(m_geometry.stages.begin(), m_geometry.stages.end(), usesAnimation) &&
                   std::none_of(m_geometry.params.begin(), m_geometry.params.end(), usesAnimation);
        });
    }

    // Writes the geosets, cloths and emitters of all batches. Each batch has the same index as its material.
    void WriteParts() {
        for (u32 material = 0; material < m_batches.size(); ++material) {
            MaterialBatch& batch = *m_batches[material];
            if (!batch.geosets.empty()) {
                MdlGeoset& geoset = m_geometry.geosets.emplace_back();
                geoset.material = material;
                FillGeoset(batch, geoset);
            }
            for (MdlCloth& cloth : batch.cloths) {
                cloth.material = material;
                MapBones(cloth.groupBones);
                for (MdlClothCollider& collider : cloth.colliders)
                    collider.bone = m_skinBoneSlots[collider.bone];
                m_geometry.cloths.push_back(std::move(cloth));
            }
            for (MaterialBatch::Emitter& emitter : batch.emitters) {
                emitter.record.material = material;
                WriteEmitter(emitter);
            }
        }
        WriteSources();
        m_geometry.neededBoneCount = m_skinBoneCount;
    }

    void WriteEmitter(MaterialBatch::Emitter& emitter) {
        if (emitter.record.bone != MDL_NO_BONE)
            emitter.record.bone = m_skinBoneSlots[emitter.record.bone];
        else
            m_geometry.flags |= MDL_GEO_ROOT_SLOT;              // a transform slot for particles in world coordinates
        for (u32 i = 0; i < emitter.sources.size(); ++i)
            m_sources.push_back({emitter.sources[i], u32(m_geometry.emitters.size()), i});
        m_geometry.emitters.push_back(emitter.record);
        const auto plane = emitter.part->planes.begin() + emitter.firstPlane;
        m_geometry.planes.insert(m_geometry.planes.end(), plane, plane + emitter.record.planeCount);
    }

    // Writes the sources of all emitters, sorted by location.
    void WriteSources() {
        std::sort(m_sources.begin(), m_sources.end(),
                  [](const Source& a, const Source& b) { return a.record.location < b.record.location; });
        for (const Source& source : m_sources) {
            m_geometry.sources.push_back(source.record);
            m_geometry.sourceEmitters.push_back(source.emitter);
            m_geometry.sourceIndices.push_back(source.number);
        }
    }

    // Writes the vertices and triangles of a batch to a geoset.
    void FillGeoset(MaterialBatch& batch, MdlGeoset& out) {
        out.format = batch.format;
        out.vertexCount = u32(batch.vertices.size());
        WriteVertices(batch, out);
        JoinTriangles(batch, out);
    }

    // Returns the bone group of a vertex, as an index in the batch's list. The vertices at a seam belong to different
    // parts. To move together, they all get the bones of the whole seam.
    u32 GetFinalBoneGroup(MaterialBatch& batch, const Vertex& vertex) const {
        if (vertex.seam == NO_SEAM)
            return vertex.boneGroup;
        return batch.FindOrAddBoneGroup(m_seams[vertex.seam].bones);
    }

    // Writes the vertices. The geoset only gets the bone groups that they use, in the order of their first use.
    void WriteVertices(MaterialBatch& batch, MdlGeoset& out) {
        const u32 stride = GrFvfGetVertexSize(batch.format);
        out.vertices.resize(batch.vertices.size() * stride);
        std::map<u32, u32> groupNumbers;          // the number in the geoset for each bone group of the batch
        const auto getGroupNumber = [&](u32 boneGroup) {
            const auto [entry, isNew] = groupNumbers.try_emplace(boneGroup, u32(groupNumbers.size()));
            if (isNew)
                WriteBoneGroup(batch.boneGroups[boneGroup], out);
            return entry->second;
        };
        for (u32 i = 0; i < batch.vertices.size(); ++i) {
            const Vertex& vertex = batch.vertices[i];
            u8* bytes = &out.vertices[size_t(i) * stride];
            std::memcpy(bytes, vertex.bytes, stride);
            if (vertex.seam != NO_SEAM)
                CloseSeam(m_seams[vertex.seam], bytes);
            const u32 groupNumber = getGroupNumber(GetFinalBoneGroup(batch, vertex));
            std::memcpy(bytes + GROUP_OFFSET, &groupNumber, sizeof(u32));
        }
        if (groupNumbers.size() > MAX_BONE_GROUPS)
            LogPrintf(LOG_ERROR, "Too many groups for '%S'", FileNameForLog(m_definition.name.c_str()));
    }

    // Gives a vertex the position and normal of its seam, so that no gap appears.
    static void CloseSeam(const Seam& seam, u8* vertexBytes) {
        std::memcpy(vertexBytes, &seam.position, sizeof(Vec3));
        std::memcpy(vertexBytes + NORMAL_OFFSET, &seam.normal, sizeof(Vec3));
    }

    void WriteBoneGroup(const BoneList& bones, MdlGeoset& out) const {
        out.groupBoneCounts.push_back(u32(bones.size()));
        for (u32 bone : bones)
            out.groupBones.push_back(m_skinBoneSlots[bone]);
    }

    // Joins the triangles of all geosets of a batch, for each level of detail. If a geoset doesn't have a level, its
    // triangles from the previous level are used (LevelIndices).
    static void JoinTriangles(const MaterialBatch& batch, MdlGeoset& out) {
        const auto addLevel = [&](u32 level, std::vector<u16>& indices) {
            for (u32 i = 0; i < batch.geosets.size(); ++i)
                for (u16 index : batch.geosets[i]->LevelIndices(level))
                    indices.push_back(u16(batch.remaps[i][index]));
        };
        addLevel(0, out.indices);
        for (u32 level = 1; level < MDL_DETAIL_LEVELS; ++level) {             // `reduced` begins with level 1
            const bool hasLevel = std::ranges::any_of(
                batch.geosets, [&](const MdlGeoset* geoset) { return geoset->reduced[level - 1].has_value(); });
            if (hasLevel)
                addLevel(level, out.reduced[level - 1].emplace());
        }
    }

    void MapBones(std::vector<u32>& bones) const {
        for (u32& bone : bones)
            bone = m_skinBoneSlots[bone];
    }

    // Lists what each visibility group shows and hides.
    void WriteTargets() {
        m_geometry.visTargets.resize(m_definition.file->visTracks.size());
        auto addTarget = [&](u32 group, MdlTargetKind kind, u32 index) {
            if (group && group <= m_geometry.visTargets.size())
                m_geometry.visTargets[group - 1].push_back({kind, index});
        };
        const std::vector<MdlLocation>& locations = m_definition.skeleton.locations;
        for (u32 i = 0; i < locations.size(); ++i)
            addTarget(locations[i].visGroup, MDL_TARGET_LOCATION, i);
        // Count the elements in the order in which WriteParts has written them.
        u32 geoset = 0, cloth = 0, emitter = 0;
        for (const auto& batch : m_batches) {
            if (!batch->geosets.empty())
                addTarget(batch->visGroup, MDL_TARGET_GEOSET, geoset++);
            for (size_t i = 0; i < batch->cloths.size(); ++i)
                addTarget(batch->visGroup, MDL_TARGET_CLOTH, cloth++);
            for (size_t i = 0; i < batch->emitters.size(); ++i)
                addTarget(batch->visGroup, MDL_TARGET_EMITTER, emitter++);
        }
    }

    ModelGeometry&   m_geometry;
    ModelDefinition& m_definition;
    const bool (&m_hasOverride)[MODEL_TEXTURE_SLOTS];
    s32 m_slotTextures[MODEL_TEXTURE_SLOTS];      // the first texture that a part has for each slot, or -1
    std::vector<std::unique_ptr<MaterialBatch>> m_batches;

    std::map<std::pair<u32, u32>, u32> m_seamNumbers;
    std::vector<Seam> m_seams;

    // Auxiliary bones move no vertices. They are only needed for their children or locations.
    enum BoneUse : u8 { UNUSED, AUXILIARY, USED };
    std::vector<BoneUse> m_boneUse;
    std::vector<u32> m_skinBoneSlots;             // the transform slot of each bone that moves vertices, or MDL_NO_BONE
    u32 m_skinBoneCount = 0;
    struct Source { MdlEmitterSource record; u32 emitter, number; };
    std::vector<Source> m_sources;
};

}  // namespace

void MdlCombineModel(ModelGeometry& out, std::span<const MdlRef<ModelGeometry>> parts, ModelDefinition& definition,
                     const bool (&hasOverride)[MODEL_TEXTURE_SLOTS], u32* classFlags) {
    out.signature = definition.file->signature;
    out.visSignature = definition.file->visSignature;
    Combiner combiner(out, definition, hasOverride);
    for (size_t i = 0; i < parts.size(); ++i) {
        const u32 partFlags = combiner.Merge(*parts[i]);
        if (classFlags)
            classFlags[i] = partFlags;
    }
    if (!combiner.Finish()) {
        LogPrintf(LOG_ERROR, "Model: the bones of '%S' are in an invalid order",
                  FileNameForLog(definition.name.c_str()));
        out.Clear();
    }
}
