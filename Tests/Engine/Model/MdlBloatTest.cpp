#include "Engine/Model/MdlApi.h"
#include "Engine/Model/MdlBloat.h"
#include "Engine/Model/MdlCollide.h"
#include "Engine/Model/MdlDecomp.h"
#include "Engine/Model/MdlEffects.h"
#include "Engine/Model/MdlLoad.h"
#include "Practice/ContentArchive.h"
#include "Practice/Character.h"
#include "Tests/Base/rtl/DelayedFile.h"
#include "Tests/Host/TestFolder.h"
#include "Tests/WaitForThreads.h"

#include <gtest/gtest.h>
#include <sys/resource.h>

namespace {

constexpr u32 TEXTURE = 1000, EXPANDED = 1001, PACKED = 1002, ANIMATION = 1003, OTHER_ANIMATION = 1004;

ModelFile MakeFigure() {
    ModelFile figure;
    figure.materials = {{TEXTURE}};
    CharacterAddSkeleton(figure);
    for (CharacterPart part : CHARACTER_PARTS)
        for (ModelMesh& mesh : CharacterMakePart(part, {}, true))
            figure.meshes.push_back(std::move(mesh));
    return figure;
}

class MdlBloatArchive : public testing::Test {
protected:
    void Open(const std::vector<ContentFile>& files) {
        const std::u16string path = folder.Path(u"Packed.dat");
        ASSERT_TRUE(ContentWriteArchive(path.c_str(), files, nullptr));
        archive.reset(FileOpenArchive(path.c_str(), ExeFileLoad | ExeFileWrite));
        FileSetDefaultArchive(archive.get());
    }
    void TearDown() override { MdlPurgeAll(); }

    TestFolder folder;
    HandlePtr<HArchive> archive;
};

}  // namespace

TEST_F(MdlBloatArchive, APackedFileHoldsTheSameModel) {
    const ModelFile figure = MakeFigure();
    Open({{{EXPANDED}, ModelWrite(figure), 2}, {{PACKED}, ModelWritePacked(figure)}});
    const MdlLoaded expected = MdlLoadModelFile(FileIdToName(EXPANDED), MDL_WANT_BOTH);
    const MdlLoaded loaded = MdlLoadModelFile(FileIdToName(PACKED), MDL_WANT_BOTH);

    ASSERT_EQ(loaded.geometry->geosets.size(), expected.geometry->geosets.size());
    for (u32 i = 0; i < loaded.geometry->geosets.size(); ++i) {
        const MdlGeoset &a = expected.geometry->geosets[i], &b = loaded.geometry->geosets[i];
        EXPECT_EQ(a.indices, b.indices);
        ASSERT_EQ(a.vertices.size(), b.vertices.size());
        ModelVertex x, y;
        for (u32 at = 0; at < a.vertices.size(); at += sizeof(x)) {
            std::memcpy(static_cast<void*>(&x), &a.vertices[at], sizeof(x));
            std::memcpy(static_cast<void*>(&y), &b.vertices[at], sizeof(y));
            EXPECT_EQ(x.position, y.position);
            EXPECT_EQ(a.groupBones[x.bone], b.groupBones[y.bone]);
            EXPECT_LT(Vec3Length(x.normal - y.normal), 0.01f);
            EXPECT_LT(Vec2Length(x.texture - y.texture), 0.0001f);
        }
    }
    const MdlDefinitionFile &a = *expected.definition->file, &b = *loaded.definition->file;
    ASSERT_EQ(a.boneKeys.size(), b.boneKeys.size());
    for (u32 i = 0; i < a.boneKeys.size(); ++i) {
        EXPECT_EQ(a.boneKeys[i].position.times, b.boneKeys[i].position.times);
        EXPECT_EQ(a.boneKeys[i].position.values, b.boneKeys[i].position.values);
        ASSERT_EQ(a.boneKeys[i].rotation.times, b.boneKeys[i].rotation.times);
        for (u32 k = 0; k < a.boneKeys[i].rotation.values.size(); ++k) {
            const MdlRotation &p = a.boneKeys[i].rotation.values[k], &q = b.boneKeys[i].rotation.values[k];
            EXPECT_NEAR(std::fabs(p.x * q.x + p.y * q.y + p.z * q.z + p.w * q.w), 1, 0.0001f) << i << " " << k;
        }
    }
    ASSERT_EQ(a.sequences.size(), b.sequences.size());
    EXPECT_EQ(a.sequences[1].id, b.sequences[1].id);
    EXPECT_EQ(a.sequences[1].end, b.sequences[1].end);
    EXPECT_EQ(a.skeleton.locations.size(), b.skeleton.locations.size());
}

TEST_F(MdlBloatArchive, DistantLevelsHaveFewerTriangles) {
    Open({{{PACKED}, ModelWritePacked(MakeFigure())}});
    const MdlLoaded loaded = MdlLoadModelFile(FileIdToName(PACKED), MDL_WANT_BOTH);
    for (const MdlGeoset& geoset : loaded.geometry->geosets) {
        EXPECT_LT(geoset.LevelIndices(1).size(), geoset.indices.size());
        EXPECT_LT(geoset.LevelIndices(2).size(), geoset.LevelIndices(1).size() * 2 / 3);
        EXPECT_GT(geoset.LevelIndices(2).size(), 30u);
    }
}

// The archive reads a stream with a wrong checksum as empty. Whoever borrows from such a file gets its sequences, too.
TEST_F(MdlBloatArchive, WhatIsDamagedIsExpandedAgain) {
    ModelFile figure = MakeFigure(), moves;
    CharacterAddSkeleton(moves);
    moves.sequences.resize(1);
    moves.sequences[0].id = 1;
    figure.animations = {ANIMATION};
    constexpr u32 signatureAt = 0, kindAt = 4, versionAt = 13;  // the last: the format of its first chunk
    for (const u32 at : {signatureAt, kindAt, versionAt, ~0u}) {
        const auto damaged = [&](const ModelFile& file) {
            std::vector<u8> expanded = ModelWrite(file);
            if (at == ~0u)
                return std::vector<u8>();
            expanded[at] -= 1;
            return expanded;
        };
        Open({{{PACKED}, ModelWritePacked(figure)}, {{PACKED}, damaged(figure), 2},
              {{ANIMATION}, ModelWritePacked(moves)}, {{ANIMATION}, damaged(moves), 2}});
        {
            const MdlLoaded loaded = MdlLoadModelFile(FileIdToName(PACKED), MDL_WANT_BOTH);
            EXPECT_FALSE(loaded.geometry->geosets.empty()) << at;
            EXPECT_EQ(loaded.definition->repertoire->sequences.size(), figure.sequences.size() + 1) << at;
        }
        MdlPurgeAll();
    }
}

// A bone that does nothing, for so long
static ModelFile MakeMover(const std::vector<std::pair<u32, f32>>& sequences, u32 bones = 1) {
    ModelFile model;
    model.bones.resize(bones);
    for (const auto& [id, seconds] : sequences)
        model.sequences.push_back({id, seconds, {}});
    return model;
}

TEST_F(MdlBloatArchive, SequencesOfOtherFilesJoinTheOwn) {
    ModelFile model = MakeMover({{7, 1}, {7, 2}, {20, 1}});
    model.animations = {ANIMATION, PACKED, OTHER_ANIMATION, 5555};
    ModelFile other = MakeMover({{9, 5}, {11, 5}});
    other.animations = {PACKED};                  // which wants to have it in turn
    Open({{{PACKED}, ModelWritePacked(model)},
          {{ANIMATION}, ModelWritePacked(MakeMover({{7, 3}, {9, 3}, {30, 3}}))},
          {{OTHER_ANIMATION}, ModelWritePacked(other)},
          {{EXPANDED}, ModelWrite(MakeMover({{50, 1}}, 2)), 2}});
    const MdlLoaded loaded = MdlLoadModelFile(FileIdToName(PACKED), MDL_WANT_DEFINITION);
    struct Found { u32 id, animation; s32 length; bool operator==(const Found&) const = default; };
    std::vector<Found> found;
    for (const MdlSequence& s : loaded.definition->repertoire->sequences)
        found.push_back({s.id, s.animationFile, s32(f32(s.end - s.start) / MDL_TICKS_PER_SECOND)});
    EXPECT_EQ(found, (std::vector<Found>{{7, 0, 1}, {7, 0, 2}, {9, 1, 3}, {11, 2, 5}, {20, 0, 1}, {30, 1, 3}}));
    EXPECT_EQ(loaded.definition->repertoire->animationFiles.size(), 3u) << "one of them may still come";
}

// Expanded files have room for a byte in place of an event's number.
TEST_F(MdlBloatArchive, ManyEventsKeepTheirSequences) {
    ModelFile model = MakeMover({{7, 1}, {20, 1}}), other = MakeMover({{9, 1}});
    model.animations = {ANIMATION};
    const auto addEvents = [](ModelSequence& sequence, u8 kind) { sequence.events.assign(120, {kind, 0.5f}); };
    addEvents(model.sequences[0], 1);
    addEvents(model.sequences[1], 3);
    addEvents(other.sequences[0], 2);
    Open({{{PACKED}, ModelWritePacked(model)}, {{ANIMATION}, ModelWritePacked(other)}});
    const HandlePtr<HModel> loaded(ModelCreateSimple(FileIdToName(PACKED), {}));
    for (u32 number = 0; number < 3; ++number) {
        const auto events = ModelGetSequenceEvents(loaded.get(), number);
        EXPECT_EQ(events.size(), 120u);
        EXPECT_TRUE(std::ranges::all_of(events, [&](const auto& event) { return event.value == number + 1; }));
    }
}

// The file that has them comes late, and is updated, while the model stays as it is.
TEST_F(MdlBloatArchive, SequencesAreThoseThatTheirFileHasNow) {
    using Found = std::vector<std::pair<u32, s32>>;
    const auto write = [](u32 file, const Found& sequences, std::vector<u32> animations) {
        ModelFile model = MakeMover({sequences.begin(), sequences.end()});
        model.animations = std::move(animations);
        const std::vector<u8> bytes = ModelWritePacked(model);
        FileArchiveDelete(nullptr, file);
        FileWrite(HandlePtr<HFile>(FileOpenId(file, ExeFileWrite)).get(), bytes.data(), u32(bytes.size()));
    };
    const auto lengths = [](const MdlLoaded& loaded) {
        Found found;
        for (const MdlSequence& s : loaded.definition->repertoire->sequences)
            found.emplace_back(s.id, s32(f32(s.end - s.start) / MDL_TICKS_PER_SECOND));
        return found;
    };
    Open({});
    constexpr u32 never = OTHER_ANIMATION;
    const std::pair<Found, std::vector<u32>> cases[] = {
        {{{7, 1}}, {never, ANIMATION}}, {{}, {never, ANIMATION}}, {{}, {ANIMATION, never}}};
    for (const auto& [own, lists] : cases) {
        write(ANIMATION, {{9, 3}}, {});
        write(PACKED, own, lists);
        const auto load = [] { return MdlLoadModelFile(FileIdToName(PACKED), MDL_WANT_DEFINITION); };
        {
            const DelayedFile late(ANIMATION);
            const MdlLoaded first = load();
            EXPECT_EQ(lengths(first), own);
            late.Arrive();
            EXPECT_EQ(first.definition->HasSequences(), true) << "who has none waits for the first";
        }
        for (const Found& now : {Found{{9, 3}}, {{9, 5}}, {{9, 5}, {11, 2}}, {{11, 2}}}) {
            MdlPurgeAll();
            write(ANIMATION, now, {});
            Found expected = own;
            expected.insert(expected.end(), now.begin(), now.end());
            EXPECT_EQ(lengths(load()), expected);
        }
        MdlPurgeAll();
    }
}

// How the bones of such a file hang from each other is never asked: here deeper than a model could be posed.
TEST_F(MdlBloatArchive, AFileThatOnlyLendsSequencesIsNotPosed) {
    constexpr u32 bones = 40;
    ModelFile model = MakeMover({{7, 1}}, bones), other = MakeMover({{9, 1}}, bones);
    model.animations = {ANIMATION};
    for (u32 i = 0; i < bones; ++i)
        other.bones[i].parent = s32(i) - 1;
    Open({{{PACKED}, ModelWritePacked(model)}, {{ANIMATION}, ModelWritePacked(other)}});
    const MdlLoaded loaded = MdlLoadModelFile(FileIdToName(PACKED), MDL_WANT_DEFINITION);
    EXPECT_EQ(loaded.definition->repertoire->sequences.size(), 2u);
}

// Until then it has its own. A file can bring nothing but the names of others; and the sounds of a sequence that comes
// late lie in the model's own file.
TEST_F(MdlBloatArchive, AModelGetsItsAnimationsWhenTheirFileComes) {
    constexpr u32 own = 7, lent = 9, placeholder = 0x1234567;
    ModelFile model = MakeMover({{own, 1}, {placeholder, 1}}), list;
    model.animations = {ANIMATION};
    model.sounds = {{TEXTURE, 1}};
    list.bones.resize(1);
    list.animations = {OTHER_ANIMATION};
    std::vector<u8> packed = ModelWritePacked(model);
    const auto sound = std::ranges::find_end(packed, std::array<u8, 4>{0x67, 0x45, 0x23, 0x01});
    ASSERT_FALSE(sound.empty());
    std::ranges::copy(std::array<u8, 4>{lent}, sound.begin());
    const std::vector<u32> files = {ANIMATION, OTHER_ANIMATION};
    for (const std::vector<u32>& order : {files, {files.rbegin(), files.rend()}})
        for (const bool isExpandedBefore : {false, true}) {
            Open({{{PACKED}, packed},
                  {{ANIMATION}, ModelWritePacked(list)},
                  {{OTHER_ANIMATION}, ModelWritePacked(MakeMover({{lent, 3}}))}});
            if (isExpandedBefore)
                MdlLoadModelFile(FileIdToName(PACKED), MDL_WANT_DEFINITION);
            MdlPurgeAll();
            const std::vector<DelayedFile> late(order.begin(), order.end());
            const MdlLoaded loaded = MdlLoadModelFile(FileIdToName(PACKED), MDL_WANT_DEFINITION);
            for (const DelayedFile& file : late) {
                EXPECT_EQ(loaded.definition->repertoire->sequences.size(), 2u);
                file.Arrive();
            }
            EXPECT_EQ(loaded.definition->repertoire->sequences.size(), 3u);
            const auto& sounds = loaded.definition->file->soundEvents;
            ASSERT_EQ(sounds.size(), 1u);
            EXPECT_EQ(sounds[0].sequence, lent);
        }
}

// The next model that wants them may come when they have been forgotten.
TEST_F(MdlBloatArchive, AnimationsAreReadOnTheSideEachTime) {
    ModelFile model = MakeMover({{7, 1}});
    model.animations = {ANIMATION};
    Open({{{PACKED}, ModelWritePacked(model)}, {{ANIMATION}, ModelWritePacked(MakeMover({{9, 3}}))}});
    ModelEnableAsyncLoading(true);
    for (u32 round = 0; round < 2; ++round) {
        {
            const MdlLoaded loaded = MdlLoadModelFile(FileIdToName(PACKED), MDL_WANT_BOTH | MDL_WANT_ASYNC);
            for (u32 i = 0; i < 5'000 && loaded.definition->IsLoading(); ++i, WaitForThreads())
                ModelFinishLoading();
            EXPECT_EQ(loaded.definition->repertoire->sequences.size(), 2u) << round;
        }
        MdlPurgeAll();
    }
    ModelEnableAsyncLoading(false);
}

// Each wants the animations of the next one.
TEST_F(MdlBloatArchive, AChainOfFilesEnds) {
    constexpr u32 first = 10'000, count = 3'000;
    std::vector<ContentFile> files;
    for (u32 i = 0; i < count; ++i) {
        ModelFile model = MakeMover({{7, 1}});
        model.animations = {first + i + 1};
        files.push_back({{first + i}, ModelWritePacked(model)});
    }
    Open(files);
    EXPECT_TRUE(MdlLoadModelFile(FileIdToName(first), MDL_WANT_DEFINITION).definition);
}

// Effects whose layers are all the same bytes: 50 KB, which would become some hundred million.
TEST(MdlEffects, ASmallFileDoesNotFillTheMemory) {
    constexpr u32 effects = 3'000, layers = 4'000, header = 19;
    std::vector<u32> words = {0x54454D41, 1, 0, 1, effects};
    words.resize(header + 2 * effects + 7 + layers, 2);
    std::fill(&words[5], &words[header], 0);
    const u32 keys = header, lists = keys + effects, effect = lists + effects, data = effect + 7;
    const auto point = [&](u32 from, u32 to) { words[from] = (to - from) * 4; };
    point(5, keys);
    point(7, lists);
    for (u32 i = 0; i < effects; ++i)
        point(lists + i, effect);
    words[effect] = 0;
    words[effect + 1] = layers;
    for (u32 field = 2; field < 7; ++field)
        point(effect + field, data);
    const TestFolder folder;
    folder.Write("effects", std::string(reinterpret_cast<const char*>(words.data()), words.size() * 4));
    rusage before, after;
    getrusage(RUSAGE_SELF, &before);
    ModelEffectsLoadDefault(0, folder.Path(u"effects").c_str());
    getrusage(RUSAGE_SELF, &after);
    constexpr long mostKilobytes = 32'768;
    EXPECT_LT(after.ru_maxrss - before.ru_maxrss, mostKilobytes);
}

TEST_F(MdlBloatArchive, ADamagedPartCostsOnlyItself) {
    std::vector<u8> packed = ModelWritePacked(MakeFigure());
    const HandlePtr<HRiff> riff(RiffOpen(RiffWritable, u32(packed.size()), packed.data()));
    u32 size = 0;
    const u8* data = RiffLockChunk(riff.get(), MDL_PACKED_DEFINITION, &size);
    const std::vector<u8> cut(data, data + size - 1);
    RiffUnlockChunk(riff.get(), MDL_PACKED_DEFINITION);
    TArray<u8>& chunk = RiffBeginChunkWrite(riff.get(), MDL_PACKED_DEFINITION);
    chunk.Clear();
    chunk.AddMany(cut.data(), cut.size());
    RiffEndChunkWrite(riff.get(), MDL_PACKED_DEFINITION);
    TArray<u8> damaged;
    RiffWrite(riff.get(), damaged);

    Open({});
    EXPECT_FALSE(MdlBloat(PACKED, damaged.Count(), damaged.Data()));
    const MdlLoaded loaded = MdlLoadModelFile(FileIdToName(PACKED), MDL_WANT_BOTH);
    EXPECT_EQ(loaded.geometry->geosets.size(), MakeFigure().meshes.size());
    EXPECT_FALSE(loaded.definition->HasSequences());
}

TEST(MdlDecompKeys, TimesGoOnAtTheirPace) {
    struct { std::vector<u8> bytes; std::vector<u32> times; } cases[] = {
        {{0x00, 0x4A, 0x00, 0x00}, {0, 10, 20, 30}},
        {{0x4A, 0x45, 0x05}, {10, 25, 35}},
        {{0xC1, 0x01}, {65}},
        {{0xC0, 0x80, 0x80, 0x80, 0x1F}, {0xF8000000}},
        {{0xC0, 0x80, 0x80, 0x80, 0x20}, {}},     // more than 32 bits
        {{0xC0, 0x80}, {}},
        {{0x4A, 0x0B}, {}},                       // back in time
    };
    for (const auto& c : cases) {
        MsReader in(c.bytes);
        const std::vector<u32> times = MdlReadPackedTimes(in, c.times.empty() ? 2 : u32(c.times.size()));
        EXPECT_EQ(times, c.times);
        EXPECT_EQ(in.HasFailed(), c.times.empty());
    }
}

namespace {

// A square of two triangles that hangs from its first corners
struct ClothCase {
    u8  bend = 0;
    u16 locked = 2;
    u8  texSets = 1, iterations = 3;
    std::vector<Vec3> corners{{0, 0, 0}, {10, 0, 0}, {10, 0, 10}, {0, 0, 10}};
    std::vector<u16> indices{0, 1, 2, 0, 2, 3};

    bool Expand(std::vector<std::pair<u16, u16>>& springs) const {
        MdlWriter packed;
        for (u32 value : {1u, 1u, 0u})            // groups, their bones, material
            packed.Put(value);
        packed.Put(u8(0));
        packed.Put(1.0f);
        for (u8 value : {iterations, bend, texSets})
            packed.Put(value);
        packed.Put(u16(corners.size()));
        packed.Put(u32(indices.size()));
        packed.Put(locked);
        packed.Put(u8(0));
        packed.Put(u16(0));
        packed.Put(1u);
        packed.Put(0u);
        packed.PutMany(std::vector<u32>(locked));
        for (const Vec3& corner : corners) {
            packed.Put(corner);
            packed.Put(Vec2{corner.x, corner.z});
        }
        packed.PutMany(indices);

        MdlWriter out;
        MsReader in(packed.bytes);
        if (!MdlExpandCloths(in, 1, out))
            return false;
        MsReader record(out.bytes);
        record.Skip(36);
        const u32 count = record.Get<u16>();
        record.Skip(46 - 38 + 8 + 4 * locked + 20 * corners.size() + 2 * indices.size());
        for (u32 i = 0; i < count; ++i) {
            const u16 first = record.Get<u16>();
            springs.emplace_back(first, record.Get<u16>());
        }
        return !record.HasFailed();
    }
};

}  // namespace

TEST(MdlDecompCloth, SpringsAlongEdgesAndAcrossThem) {
    using Springs = std::vector<std::pair<u16, u16>>;
    const struct { ClothCase cloth; bool isGood; Springs springs; } cases[] = {
        {{}, true, {{1, 2}, {0, 2}, {2, 3}, {0, 3}}},
        {{.bend = 1}, true, {{1, 2}, {0, 2}, {1, 3}, {2, 3}, {0, 3}}},
        {{.locked = 4}, true, {}},
        {{.locked = 5}, false, {}},
        {{.texSets = 0}, false, {}},
        {{.iterations = 32}, false, {}},
        {{.indices = {0, 1, 2, 0, 2}}, false, {}},
        {{.indices = {0, 1, 4}}, false, {}},
        {{.corners = {{0, 0, 0}, {10, 0, 0}, {10, 0, 0}, {0, 0, 10}}}, true, {{0, 2}, {2, 3}, {0, 3}}},
    };
    for (const auto& c : cases) {
        Springs springs;
        EXPECT_EQ(c.cloth.Expand(springs), c.isGood) << &c - cases;
        EXPECT_EQ(springs, c.springs) << &c - cases;
    }
}
