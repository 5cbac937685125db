#include "Engine/Model/MdlCombine.h"
#include "Base/rtl/Log.h"
#include "Engine/Model/MdlFvf.h"
#include "Engine/Model/MdlLoad.h"

#include <algorithm>
#include <array>
#include <cstring>
#include <map>

namespace {

constexpr u32 MAX_GROUP_BONES = 4, MAX_GROUPS = 256, MAX_VERTICES = 65'535, MAX_BONE_LOCATIONS = 30;
constexpr u32 NO_SEAM = 0xFFFFFFFF;
constexpr FvfWord NEEDED = GR_FVF_POSITION | GR_FVF_BLEND_INDEX | GR_FVF_NORMAL;
constexpr u32 GROUP_OFFSET = sizeof(Vec3), NORMAL_OFFSET = GROUP_OFFSET + sizeof(u32);

using Bones = std::vector<u32>;                   // ascending, at most 4

// A material of the new model, with everything that it is drawn on.
struct Output {
    bool isProgram = false;
    MdlMaterial material{};
    MdlProgram  program{};
    std::vector<MdlStage>        stages;
    std::vector<MdlProgramStage> programStages;
    std::vector<MdlConstant>     constants;
    std::vector<MdlProgramParam> params;
    u32 visGroup = 0;                             // from 1; 0 none
    FvfWord format = 0;

    std::vector<const MdlGeoset*> geosets;
    std::vector<MdlCloth> cloths;
    struct Emitter {
        MdlEmitter record;
        std::vector<MdlEmitterSource> sources;
        const ModelGeometry* from;
        u32 firstPlane;
    };
    std::vector<Emitter> emitters;

    std::vector<Bones> groups;
    u32 FindGroup(const Bones& bones) {
        const auto at = std::find(groups.begin(), groups.end(), bones);
        if (at == groups.end())
            groups.push_back(bones);
        return u32(std::find(groups.begin(), groups.end(), bones) - groups.begin());
    }

    auto Key() const {
        auto stage = [](const MdlStage& s) {
            return std::tuple(s.blitId, s.flags, s.texArray, s.texAnimId, s.op, s.texture);
        };
        auto programStage = [](const MdlProgramStage& s) { return std::tuple(s.flags, s.texture, s.blitId); };
        auto constant = [](const MdlConstant& c) { return std::tuple(c.flags, c.trackId, c.name); };
        auto param = [](const MdlProgramParam& p) { return std::tuple(p.texAnimId, p.remaps); };
        auto all = [](const auto& list, auto one) {
            std::vector<decltype(one(list[0]))> keys;
            for (const auto& item : list)
                keys.push_back(one(item));
            return keys;
        };
        return std::tuple(isProgram, visGroup, format, material.flags, material.subFlags, material.sortOrder,
                          material.colorTrackId, material.kind, program.flags, program.subFlags, program.name,
                          program.colorTrackId, all(stages, stage), all(programStages, programStage),
                          all(constants, constant), all(params, param));
    }
};

struct Seam {
    Vec3  position, normal;                       // of the vertex that came first
    Bones bones;                                  // of all its copies
};
struct Vertex {
    const u8* bytes;
    u32 group;
    u32 seam;
};

class Combiner {
public:
    Combiner(ModelGeometry& out, ModelDefinition& definition, const bool (&hasOverride)[MODEL_TEXTURE_SLOTS])
        : m_out(out), m_definition(definition), m_hasOverride(hasOverride),
          m_boneUse(definition.file->skeleton.bones.size()) {
        std::fill(std::begin(m_slotTextures), std::end(m_slotTextures), -1);
    }

    u32 Merge(const ModelGeometry& part) {
        const MdlDefinitionFile& file = *m_definition.file;
        if (part.signature != file.signature || part.visSignature != file.visSignature)
            return 0;
        if (!CanMerge(part)) {
            LogPrintf(LOG_ERROR, "Model: part '%S' can't be combined", FileNameForLog(part.name.c_str()));
            return 0;
        }
        m_out.classFlags |= part.classFlags;
        m_out.flags |= part.flags & ~u32(MDL_GEO_OVERRIDES_ONLY);

        std::vector<u32> geosetGroups(part.geosets.size()), emitterGroups(part.emitters.size()),
            clothGroups(part.cloths.size());
        for (u32 group = 0; group < part.visTargets.size(); ++group)
            for (const MdlTarget& target : part.visTargets[group]) {
                if (target.kind == MDL_TARGET_GEOSET)
                    geosetGroups[target.index] = group + 1;
                if (target.kind == MDL_TARGET_EMITTER)
                    emitterGroups[target.index] = group + 1;
                if (target.kind == MDL_TARGET_CLOTH)
                    clothGroups[target.index] = group + 1;
            }

        u32 firstPlane = 0;
        for (u32 i = 0; i < part.emitters.size(); ++i) {
            const MdlEmitter& emitter = part.emitters[i];
            if (Output* output = FindOutput(part, emitter.material, emitterGroups[i], 0)) {
                output->emitters.push_back({emitter, {}, &part, firstPlane});
                for (u32 k = 0; k < part.sources.size(); ++k)
                    if (part.sourceEmitters[k] == i)
                        output->emitters.back().sources.push_back(part.sources[k]);
            }
            firstPlane += emitter.planeCount;
        }
        for (u32 i = 0; i < part.cloths.size(); ++i)
            if (Output* output = FindOutput(part, part.cloths[i].material, clothGroups[i], 0))
                output->cloths.push_back(part.cloths[i]);
        for (u32 i = 0; i < part.geosets.size(); ++i)
            if (Output* output = FindOutput(part, part.geosets[i].material, geosetGroups[i], part.geosets[i].format))
                output->geosets.push_back(&part.geosets[i]);
        return part.classFlags;
    }

    bool Finish() {
        for (auto& output : m_outputs)
            WriteGeoset(*output);
        for (auto& output : m_outputs)
            for (const MdlCloth& cloth : output->cloths) {
                UseBones(cloth.groupBones);
                for (const MdlClothCollider& collider : cloth.colliders)
                    UseBone(collider.bone);
            }
        for (auto& output : m_outputs)
            for (const Output::Emitter& emitter : output->emitters)
                if (emitter.record.bone != MDL_NO_BONE)
                    UseBone(emitter.record.bone);
        WriteLocations();
        if (!ReduceBones())
            return false;
        WriteMaterials();
        WriteRest();
        WriteTargets();
        return true;
    }

private:
    bool CanMerge(const ModelGeometry& part) const {
        const u32 bones = u32(m_boneUse.size());
        auto exist = [&](const std::vector<u32>& used) {
            return std::all_of(used.begin(), used.end(), [&](u32 bone) { return bone < bones; });
        };
        for (const MdlGeoset& geoset : part.geosets) {
            const bool isSorted =
                std::is_sorted(geoset.seams.begin(), geoset.seams.end(),
                               [](const MdlSeam& a, const MdlSeam& b) { return a.vertex < b.vertex; });
            if ((geoset.format & (NEEDED | GR_FVF_DIFFUSE)) != NEEDED || !isSorted || !exist(geoset.groupBones) ||
                *std::max_element(geoset.groupBoneCounts.begin(), geoset.groupBoneCounts.end()) > MAX_GROUP_BONES ||
                (!geoset.seams.empty() && (geoset.seams.back().vertex >= geoset.vertexCount ||
                                           !(geoset.format & GR_FVF_TEX_MASK))))
                return false;
        }
        for (const MdlCloth& cloth : part.cloths) {
            if (!exist(cloth.groupBones))
                return false;
            for (const MdlClothCollider& collider : cloth.colliders)
                if (collider.bone >= bones)
                    return false;
        }
        for (const MdlEmitterSource& source : part.sources)
            if (source.bone >= bones)
                return false;
        for (const MdlEmitter& emitter : part.emitters)
            if (emitter.bone != MDL_NO_BONE && emitter.bone >= bones)
                return false;
        for (const auto& group : part.visTargets)
            for (const MdlTarget& target : group)
                if (target.kind == MDL_TARGET_LIGHT || target.kind > MDL_TARGET_CLOTH)
                    return false;
        return part.lights.empty() && part.lightning.empty() && part.streaks.empty() &&
               part.visTargets.size() <= m_definition.file->visTracks.size();
    }

    // ---- Materials ----

    // Null: the material has a slot for which nobody gave a texture.
    Output* FindOutput(const ModelGeometry& part, u32 material, u32 visGroup, FvfWord format) {
        auto fresh = std::make_unique<Output>();
        fresh->visGroup = visGroup;
        fresh->format = format;
        if (material < part.materials.size()) {
            fresh->material = part.materials[material];
            const auto first = part.stages.begin() + fresh->material.firstStage;
            fresh->stages.assign(first, first + fresh->material.stageCount);
        } else {
            fresh->isProgram = true;
            MdlProgram& program = fresh->program = part.programs[material - part.materials.size()];
            auto take = [](const auto& from, u32 start, u32 count, auto& to) {
                to.assign(from.begin() + start, from.begin() + start + count);
            };
            take(part.programStages, program.firstStage, program.stageCount, fresh->programStages);
            take(part.constants, program.firstConstant, program.constantCount, fresh->constants);
            take(part.params, program.firstParam, program.paramCount, fresh->params);
            program.name =
                FindName(m_out.programNames, MdlResolveName(part.name, part.programNames[program.name].c_str()));
        }
        for (MdlStage& stage : fresh->stages)
            if (!MapTexture(part, stage.blitId, stage.texture))
                return nullptr;
        for (MdlProgramStage& stage : fresh->programStages)
            if (!MapTexture(part, stage.blitId, stage.texture))
                return nullptr;

        const auto key = fresh->Key();
        for (const auto& known : m_outputs)
            if (known->Key() == key)
                return known.get();
        m_outputs.push_back(std::move(fresh));
        return m_outputs.back().get();
    }

    // All parts have the same texture in a slot.
    bool MapTexture(const ModelGeometry& part, u32 blitId, u32& texture) {
        const u32 slot = blitId & MDL_BLIT_SLOT, index = texture & MDL_TEXTURE_INDEX;
        const bool isSlot = slot < MODEL_TEXTURE_SLOTS;
        if (isSlot && m_out.flags & MDL_GEO_OVERRIDES_ONLY && !m_hasOverride[slot])
            return false;
        u32 mapped = index;
        if (isSlot && m_slotTextures[slot] >= 0)
            mapped = u32(m_slotTextures[slot]);
        else if (index < part.textureNames.size())
            mapped = FindName(m_out.textureNames, MdlResolveName(part.name, part.textureNames[index].c_str()));
        if (isSlot)
            m_slotTextures[slot] = s32(mapped);
        texture = (texture & ~MDL_TEXTURE_INDEX) | std::min(mapped, MDL_TEXTURE_INDEX);
        return true;
    }

    static u32 FindName(std::vector<std::u16string>& names, const std::u16string& name) {
        for (u32 i = 0; i < names.size(); ++i)
            if (StrCompareNIW(names[i].c_str(), name.c_str()) == 0)
                return i;
        names.push_back(name);
        return u32(names.size() - 1);
    }

    // ---- Vertices ----

    void WriteGeoset(Output& output) {
        if (output.geosets.empty())
            return;
        const u32 stride = GrFvfGetVertexSize(output.format);
        std::vector<Vertex> vertices;
        std::vector<std::vector<u32>> remaps;
        std::multimap<u32, u32> copies;           // seam to vertices that already stand for it here
        for (const MdlGeoset* geoset : output.geosets) {
            const std::vector<u32> groups = MapGroups(output, *geoset);
            std::vector<u32>& remap = remaps.emplace_back(geoset->vertexCount);
            auto seam = geoset->seams.begin();
            for (u32 i = 0; i < geoset->vertexCount; ++i) {
                Vertex vertex{&geoset->vertices[size_t(i) * stride], 0, NO_SEAM};
                std::memcpy(&vertex.group, vertex.bytes + GROUP_OFFSET, sizeof(u32));
                vertex.group = groups[vertex.group];
                remap[i] = u32(vertices.size());
                for (; seam != geoset->seams.end() && seam->vertex == i; ++seam)
                    vertex.seam = FindSeam(*seam, vertex, output.groups[vertex.group]);
                if (vertex.seam != NO_SEAM) {
                    const auto [first, last] = copies.equal_range(vertex.seam);
                    const auto same = std::find_if(first, last, [&](const auto& copy) {
                        return MdlFvfTexCoordsEqual(output.format, vertices[copy.second].bytes, vertex.bytes);
                    });
                    if (same != last) {
                        remap[i] = same->second;
                        continue;
                    }
                    copies.emplace(vertex.seam, remap[i]);
                }
                vertices.push_back(vertex);
            }
        }
        if (vertices.size() > MAX_VERTICES) {
            LogPrintf(LOG_ERROR, "Model: too many vertices for '%S'", FileNameForLog(m_definition.name.c_str()));
            output.geosets.clear();
            return;
        }
        m_vertices[&output] = std::move(vertices);
        m_remaps[&output] = std::move(remaps);
    }

    std::vector<u32> MapGroups(Output& output, const MdlGeoset& geoset) {
        std::vector<u32> groups;
        auto bone = geoset.groupBones.begin();
        for (u32 count : geoset.groupBoneCounts) {
            Bones bones(bone, bone + count);
            bone += count;
            std::sort(bones.begin(), bones.end());
            UseBones(bones);
            groups.push_back(output.FindGroup(bones));
        }
        return groups;
    }

    u32 FindSeam(const MdlSeam& record, const Vertex& vertex, const Bones& bones) {
        const auto [at, isNew] = m_seamNumbers.try_emplace({record.key[0], record.key[1]}, u32(m_seams.size()));
        if (isNew) {
            Seam& seam = m_seams.emplace_back();
            std::memcpy(&seam.position, vertex.bytes, sizeof(Vec3));
            std::memcpy(&seam.normal, vertex.bytes + NORMAL_OFFSET, sizeof(Vec3));
        }
        Bones& all = m_seams[at->second].bones;
        for (u32 bone : bones) {
            if (std::find(all.begin(), all.end(), bone) != all.end())
                continue;
            if (all.size() == MAX_GROUP_BONES)
                LogPrintfOnce(LOG_ERROR, __FILE_NAME__, __LINE__, "too many seam groups for combine");
            else
                all.insert(std::upper_bound(all.begin(), all.end(), bone), bone);
        }
        return at->second;
    }

    // ---- The skeleton ----

    void UseBone(u32 bone) { m_boneUse[bone] = USED; }
    void UseBones(const std::vector<u32>& bones) {
        for (u32 bone : bones)
            UseBone(bone);
    }

    // Every source of particles gets a place of its own on the skeleton.
    void WriteLocations() {
        std::vector<MdlLocation>& locations = m_definition.skeleton.locations;
        locations.clear();
        if (!(m_out.flags & MDL_GEO_OVERRIDES_ONLY))
            locations = m_definition.file->skeleton.locations;
        std::vector<std::pair<u32, MdlEmitterSource*>> order;   // old index, or a source
        for (u32 i = 0; i < locations.size(); ++i)
            order.emplace_back(i, nullptr);
        for (auto& output : m_outputs)
            for (Output::Emitter& emitter : output->emitters)
                for (MdlEmitterSource& source : emitter.sources) {
                    order.emplace_back(u32(locations.size()), &source);
                    locations.push_back({0, source.position, source.bone, 0});
                }
        std::erase_if(order, [&](const auto& entry) { return locations[entry.first].bone >= m_boneUse.size(); });
        std::stable_sort(order.begin(), order.end(), [&](const auto& a, const auto& b) {
            return locations[a.first].bone < locations[b.first].bone;
        });
        std::vector<MdlLocation> sorted;
        for (const auto& [index, source] : order) {
            const u32 bone = locations[index].bone;
            if (source)
                source->location = u32(sorted.size());
            sorted.push_back(locations[index]);
            if (m_boneUse[bone] == UNUSED)
                m_boneUse[bone] = KEPT;
        }
        locations = std::move(sorted);
    }

    // In a skeleton for parts the low byte of a bone's word is the number of its parent, from 1. From here on it is
    // how many levels of the transform stack to drop.
    bool ReduceBones() {
        const std::vector<MdlBone>& old = m_definition.file->skeleton.bones;
        for (u32 i = u32(old.size()); i-- > 0;) {
            const u32 parent = old[i].flags & MDL_BONE_UNWIND;
            if (parent > i)
                return false;
            if (m_boneUse[i] != UNUSED && parent && m_boneUse[parent - 1] == UNUSED)
                m_boneUse[parent - 1] = KEPT;
        }
        MdlSkeleton& skeleton = m_definition.skeleton;
        skeleton.bones.clear();
        skeleton.keysToBone.assign(old.size(), 0);
        m_skinOf.assign(old.size(), MDL_NO_BONE);
        std::vector<u32> path;                    // numbers from 1
        for (u32 i = 0; i < old.size(); ++i) {
            if (m_boneUse[i] == UNUSED)
                continue;
            const u32 parent = old[i].flags & MDL_BONE_UNWIND;
            u32 unwind = 0;
            for (; !path.empty() && path.back() != parent; path.pop_back())
                ++unwind;
            if (path.empty() && parent)
                return false;
            path.push_back(i + 1);
            const u32 carried = u32(std::count_if(skeleton.locations.begin(), skeleton.locations.end(),
                                                  [&](const MdlLocation& location) { return location.bone == i; }));
            if (path.size() > MDL_MAX_BONE_LEVELS || carried > MAX_BONE_LOCATIONS)
                return false;
            const u32 auxiliary = m_boneUse[i] == USED ? 0 : u32(MDL_BONE_AUXILIARY);
            if (!auxiliary)
                m_skinOf[i] = m_skinBones++;
            skeleton.bones.push_back({unwind | carried << MDL_BONE_LOCATIONS_SHIFT | auxiliary |
                                          (old[i].flags & (MDL_BONE_BILLBOARD | MDL_BONE_BILLBOARD_UPRIGHT)),
                                      old[i].keysIndex});
            skeleton.keysToBone[old[i].keysIndex] = u32(skeleton.bones.size());
        }
        return true;
    }

    // ---- What the renderer model is built from ----

    void WriteMaterials() {
        std::stable_partition(m_outputs.begin(), m_outputs.end(),
                              [](const auto& output) { return !output->isProgram; });
        auto append = [](const auto& from, auto& to) {
            const u32 first = u32(to.size());
            to.insert(to.end(), from.begin(), from.end());
            return first;
        };
        for (const auto& output : m_outputs) {
            if (output->isProgram) {
                MdlProgram& program = m_out.programs.emplace_back(output->program);
                program.firstStage = append(output->programStages, m_out.programStages);
                program.firstConstant = append(output->constants, m_out.constants);
                program.firstParam = append(output->params, m_out.params);
            } else {
                m_out.materials.emplace_back(output->material).firstStage = append(output->stages, m_out.stages);
            }
        }
        m_out.hasBlitIds = true;
        std::erase_if(m_definition.skeleton.texAnims, [&](const MdlTexAnim& anim) {
            auto uses = [&](const auto& user) { return user.texAnimId == anim.id; };
            return std::none_of(m_out.stages.begin(), m_out.stages.end(), uses) &&
                   std::none_of(m_out.params.begin(), m_out.params.end(), uses);
        });
    }

    void WriteRest() {
        for (u32 number = 0; number < m_outputs.size(); ++number) {
            Output& output = *m_outputs[number];
            if (!output.geosets.empty())
                FillGeoset(output, m_out.geosets.emplace_back()).material = number;
            for (MdlCloth& cloth : output.cloths) {
                cloth.material = number;
                MapBones(cloth.groupBones);
                for (MdlClothCollider& collider : cloth.colliders)
                    collider.bone = m_skinOf[collider.bone];
                m_out.cloths.push_back(std::move(cloth));
            }
            for (Output::Emitter& emitter : output.emitters) {
                const u32 emitterNumber = u32(m_out.emitters.size());
                emitter.record.material = number;
                if (emitter.record.bone != MDL_NO_BONE)
                    emitter.record.bone = m_skinOf[emitter.record.bone];
                if (emitter.record.bone == MDL_NO_BONE)
                    m_out.flags |= MDL_GEO_ROOT_SLOT;
                m_out.emitters.push_back(emitter.record);
                for (u32 i = 0; i < emitter.sources.size(); ++i)
                    m_sources.push_back({emitter.sources[i], emitterNumber, i});
                const auto plane = emitter.from->planes.begin() + emitter.firstPlane;
                m_out.planes.insert(m_out.planes.end(), plane, plane + emitter.record.planeCount);
            }
        }
        std::sort(m_sources.begin(), m_sources.end(),
                  [](const Source& a, const Source& b) { return a.record.location < b.record.location; });
        for (const Source& source : m_sources) {
            m_out.sources.push_back(source.record);
            m_out.sourceEmitters.push_back(source.emitter);
            m_out.sourceIndices.push_back(source.number);
        }
        m_out.neededBoneCount = m_skinBones;
    }

    MdlGeoset& FillGeoset(Output& output, MdlGeoset& out) {
        const u32 stride = GrFvfGetVertexSize(output.format);
        const std::vector<Vertex>& vertices = m_vertices[&output];
        const std::vector<std::vector<u32>>& remaps = m_remaps[&output];
        out.format = output.format;
        out.vertexCount = u32(vertices.size());
        out.vertices.resize(vertices.size() * stride);
        std::map<u32, u32> numbers;               // of the groups that are in use
        for (u32 i = 0; i < vertices.size(); ++i) {
            const Vertex& vertex = vertices[i];
            u8* bytes = &out.vertices[size_t(i) * stride];
            std::memcpy(bytes, vertex.bytes, stride);
            u32 group = vertex.group;
            if (vertex.seam != NO_SEAM) {
                const Seam& seam = m_seams[vertex.seam];
                std::memcpy(bytes, &seam.position, sizeof(Vec3));
                std::memcpy(bytes + NORMAL_OFFSET, &seam.normal, sizeof(Vec3));
                group = output.FindGroup(seam.bones);
            }
            const auto [at, isNew] = numbers.try_emplace(group, u32(numbers.size()));
            if (isNew) {
                const Bones& bones = output.groups[group];
                out.groupBoneCounts.push_back(u32(bones.size()));
                for (u32 bone : bones)
                    out.groupBones.push_back(m_skinOf[bone]);
            }
            std::memcpy(bytes + GROUP_OFFSET, &at->second, sizeof(u32));
        }
        if (numbers.size() > MAX_GROUPS)
            LogPrintf(LOG_ERROR, "Too many groups for '%S'", FileNameForLog(m_definition.name.c_str()));

        const auto put = [&](u32 level, std::vector<u16>& indices) {
            for (u32 i = 0; i < output.geosets.size(); ++i)
                for (u16 index : output.geosets[i]->LevelIndices(level))
                    indices.push_back(u16(remaps[i][index]));
        };
        put(0, out.indices);
        for (u32 level = 1; level < 3; ++level)
            if (std::ranges::any_of(output.geosets,
                                    [&](const MdlGeoset* geoset) { return geoset->reduced[level - 1].has_value(); }))
                put(level, out.reduced[level - 1].emplace());
        return out;
    }

    void MapBones(std::vector<u32>& bones) const {
        for (u32& bone : bones)
            bone = m_skinOf[bone];
    }

    void WriteTargets() {
        m_out.visTargets.resize(m_definition.file->visTracks.size());
        auto add = [&](u32 group, MdlTargetKind kind, u32 index) {
            if (group && group <= m_out.visTargets.size())
                m_out.visTargets[group - 1].push_back({kind, index});
        };
        const std::vector<MdlLocation>& locations = m_definition.skeleton.locations;
        for (u32 i = 0; i < locations.size(); ++i)
            add(locations[i].visGroup, MDL_TARGET_LOCATION, i);
        u32 geoset = 0, cloth = 0, emitter = 0;
        for (const auto& output : m_outputs) {
            if (!output->geosets.empty())
                add(output->visGroup, MDL_TARGET_GEOSET, geoset++);
            for (size_t i = 0; i < output->cloths.size(); ++i)
                add(output->visGroup, MDL_TARGET_CLOTH, cloth++);
            for (size_t i = 0; i < output->emitters.size(); ++i)
                add(output->visGroup, MDL_TARGET_EMITTER, emitter++);
        }
    }

    ModelGeometry&   m_out;
    ModelDefinition& m_definition;
    const bool (&m_hasOverride)[MODEL_TEXTURE_SLOTS];
    s32 m_slotTextures[MODEL_TEXTURE_SLOTS];      // the texture that came first for each slot, or -1
    std::vector<std::unique_ptr<Output>> m_outputs;

    std::map<std::pair<u32, u32>, u32> m_seamNumbers;
    std::vector<Seam> m_seams;
    std::map<const Output*, std::vector<Vertex>> m_vertices;
    std::map<const Output*, std::vector<std::vector<u32>>> m_remaps;      // old vertex numbers to new ones

    enum BoneUse : u8 { UNUSED, KEPT, USED };     // kept: for its children or locations, but no vertex follows it
    std::vector<BoneUse> m_boneUse;
    std::vector<u32> m_skinOf;                    // old bone to the renderer model's slot; MDL_NO_BONE: moves no vertex
    u32 m_skinBones = 0;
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
        const u32 flags = combiner.Merge(*parts[i]);
        if (classFlags)
            classFlags[i] = flags;
    }
    if (!combiner.Finish()) {
        LogPrintf(LOG_ERROR, "Model: the skeleton of '%S' has no order", FileNameForLog(definition.name.c_str()));
        out.Clear();
    }
}
