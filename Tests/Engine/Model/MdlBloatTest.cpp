/*
 * Checks the way from a packed model file to loaded geometry and animation. ModelWrite packs a
 * model that was built in code, Open puts the bytes into a new archive and makes it the default,
 * and MdlLoadModelFile finds them by their id, expands them and merges the sequences of the
 * animation files that the model lists. Tests share ids and loaded data is cached, so the fixture
 * purges the cache after each test, and tests that load repeatedly do so between rounds. Some
 * tests need no archive and pass bytes made by hand directly to a decoder.
 */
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

// Ids of files in the test archives. TEXTURE is mentioned by models but never stored, so it stands
// for a file that can't be found.
constexpr u32 TEXTURE = 1000, OTHER_SKELETON = 1001, PACKED = 1002, ANIMATION = 1003, OTHER_ANIMATION = 1004;

ModelFile MakeCharacter() {
    ModelFile character;
    character.materials = {{TEXTURE}};
    CharacterAddSkeleton(character);
    // Meshes are appended in the order of the parts. ConvertedFileHasContentsOfModel relies on
    // mesh i becoming geoset i.
    for (CharacterPart part : CHARACTER_PARTS)
        for (ModelMesh& mesh : CharacterMakePart(part, {}, true))
            character.meshes.push_back(std::move(mesh));
    return character;
}

class ModelFileTest : public testing::Test {
protected:
    // May be called several times in a test; the new archive then replaces the previous one. It is
    // opened for writing because expanded files are stored in it next to the packed ones.
    void Open(const std::vector<ContentFile>& files) {
        const std::u16string path = folder.Path(u"Packed.dat");
        ASSERT_TRUE(ContentWriteArchive(path.c_str(), files, nullptr));
        archive.reset(FileOpenArchive(path.c_str(), ExeFileLoad | ExeFileWrite));
        FileSetDefaultArchive(archive.get());
    }
    void TearDown() override { MdlPurgeAll(); }

    // Members are destroyed in reverse order, so the archive is closed before the folder goes
    // away.
    TestFolder folder;
    HandlePtr<HArchive> archive;
};

}  // namespace

// Returns a rotation around x, then y, then z. The renderer turns in the opposite direction.
static MdlRotation MakeRotation(const Vec3& angles) {
    // Quaternions use half of each angle, and the minus sign accounts for the opposite direction
    // of the renderer. Angles of (pi, 0, 0) give a half angle of -pi/2 around x, and thus the
    // quaternion (-1, 0, 0, 0).
    const Vec3 half = angles * -0.5f;
    const f32 sx = std::sin(half.x), cx = std::cos(half.x), sy = std::sin(half.y), cy = std::cos(half.y),
              sz = std::sin(half.z), cz = std::cos(half.z);
    return {sx * cy * cz + cx * sy * sz, cx * sy * cz - sx * cy * sz, cx * cy * sz + sx * sy * cz,
            cx * cy * cz - sx * sy * sz};
}

TEST_F(ModelFileTest, ConvertedFileHasContentsOfModel) {
    const ModelFile character = MakeCharacter();
    Open({{{PACKED}, ModelWrite(character)}});
    const MdlLoaded loaded = MdlLoadModelFile(FileIdToName(PACKED), MDL_WANT_BOTH);

    ASSERT_EQ(loaded.geometry->geosets.size(), character.meshes.size());
    for (u32 i = 0; i < character.meshes.size(); ++i) {
        const ModelMesh& mesh = character.meshes[i];
        const MdlGeoset& geoset = loaded.geometry->geosets[i];
        EXPECT_TRUE(std::ranges::equal(geoset.LevelIndices(0), mesh.indices));
        // The geoset keeps its vertices as plain bytes, so the sizes are compared in bytes, and
        // each vertex is copied out with memcpy below.
        ASSERT_EQ(geoset.vertices.size(), mesh.vertices.size() * sizeof(ModelVertex));
        for (u32 k = 0; k < mesh.vertices.size(); ++k) {
            const ModelVertex& expected = mesh.vertices[k];
            ModelVertex vertex;
            std::memcpy(static_cast<void*>(&vertex), &geoset.vertices[k * sizeof vertex], sizeof vertex);
            EXPECT_EQ(vertex.position, expected.position);
            // A loaded vertex has an index into the bone groups of its geoset, not the number of a
            // bone in the skeleton, so it must be looked up first.
            EXPECT_EQ(geoset.groupBones[vertex.bone], expected.bone);
            // Positions must be identical, but normals and texture coordinates are compared with a
            // tolerance.
            EXPECT_LT(Vec3Length(vertex.normal - expected.normal), 0.01f);
            EXPECT_LT(Vec2Length(vertex.texture - expected.texture), 0.0001f);
        }
    }

    const MdlDefinitionFile& file = *loaded.definition->file;
    EXPECT_EQ(file.skeleton.locations.size(), character.locations.size());
    // Comes before the loops because they index the keys by the bones of the original model.
    ASSERT_EQ(file.boneKeys.size(), character.bones.size());
    ASSERT_EQ(file.sequences.size(), character.sequences.size());
    size_t key = 0;                               // in the list of each bone, which has the keys of all sequences
    for (u32 i = 0; i < file.sequences.size(); ++i) {
        const ModelSequence& expected = character.sequences[i];
        const MdlSequence& sequence = file.sequences[i];
        EXPECT_EQ(sequence.id, expected.id);
        EXPECT_NEAR(f32(sequence.end - sequence.start) / MDL_TICKS_PER_SECOND, expected.seconds, 0.0001f);
        // The key is not reset between sequences, since the keys of the next sequence follow
        // directly in the same lists.
        for (size_t pose = 0; pose < expected.poses.size(); ++pose, ++key)
            for (u32 bone = 0; bone < character.bones.size(); ++bone) {
                const MdlBoneKeys& keys = file.boneKeys[bone];
                // Poses are spread evenly from the start to the end of the sequence: three of them
                // are at 0, 0.5 and 1. A sequence needs at least two, or this would divide zero by
                // zero.
                const f32 fraction = f32(pose) / f32(expected.poses.size() - 1);
                const f32 time = std::lerp(f32(sequence.start), f32(sequence.end), fraction);
                // Times are whole ticks, so they may differ a little from the interpolated value.
                EXPECT_NEAR(f32(keys.position.times.at(key)), time, 2);
                EXPECT_EQ(keys.rotation.times.at(key), keys.position.times[key]);
                EXPECT_EQ(keys.position.values.at(key), expected.poses[pose][bone].offset);
                const MdlRotation &p = keys.rotation.values.at(key),
                                  q = MakeRotation(expected.poses[pose][bone].rotation);
                // A quaternion and its negative describe the same rotation, so the absolute value
                // of their dot product must be 1.
                EXPECT_NEAR(std::fabs(p.x * q.x + p.y * q.y + p.z * q.z + p.w * q.w), 1, 0.0001f) << i << " " << bone;
            }
    }
}

TEST_F(ModelFileTest, DistantLevelsHaveFewerTriangles) {
    Open({{{PACKED}, ModelWrite(MakeCharacter())}});
    const MdlLoaded loaded = MdlLoadModelFile(FileIdToName(PACKED), MDL_WANT_BOTH);
    for (const MdlGeoset& geoset : loaded.geometry->geosets) {
        EXPECT_LT(geoset.LevelIndices(1).size(), geoset.indices.size());
        // If level 1 has 300 indices, level 2 must have fewer than 200.
        EXPECT_LT(geoset.LevelIndices(2).size(), geoset.LevelIndices(1).size() * 2 / 3);
        // More than ten triangles must remain, so a mesh can't simply vanish in the distance.
        EXPECT_GT(geoset.LevelIndices(2).size(), 30u);
    }
}

// The archive reads a stream with a wrong checksum as empty. Animation files are expanded again, too.
TEST_F(ModelFileTest, CorruptExpandedFilesAreExpandedAgain) {
    ModelFile character = MakeCharacter(), animations;
    // The animation file has the same skeleton as the character, but its only sequence gets an id
    // of its own, so that it is added to those of the character.
    CharacterAddSkeleton(animations);
    animations.sequences.resize(1);
    animations.sequences[0].id = 1;
    character.animations = {ANIMATION};
    // The positions of the signature, the container's version, and the format version in the first chunk.
    constexpr u32 signatureOffset = 0, containerOffset = 4, versionOffset = 13, emptyStream = ~0u;
    // The last value is not a position. It stands for the case in which the expanded stream is
    // replaced by an empty one.
    for (const u32 corruptOffset : {signatureOffset, containerOffset, versionOffset, emptyStream}) {
        Open({{{PACKED}, ModelWrite(character)}, {{ANIMATION}, ModelWrite(animations)}});
        for (const u32 fileId : {PACKED, ANIMATION}) {
            // The new archive has only packed files, so opening this stream makes the engine
            // expand them first. That provides a valid stream to corrupt.
            const HandlePtr<HFile> file(MdlOpenStream(FileIdToName(fileId), MDL_STREAM_BLOATED_MODEL, nullptr));
            const MdlFileData original(file.get());
            std::vector<u8> corrupt;
            if (corruptOffset != emptyStream) {
                corrupt.assign(original.data, original.data + original.size);
                // Subtracting 1 changes the byte whatever its value is, as 0 becomes 255.
                corrupt[corruptOffset] -= 1;
            }
            // Replaces the expanded stream of the same file. The packed stream stays intact, so
            // the file can be expanded again.
            const HandlePtr<HFile> out(FileOpenInArchive(nullptr, fileId, MDL_STREAM_BLOATED_MODEL, ExeFileWrite));
            FileWrite(out.get(), corrupt.data(), u32(corrupt.size()));
        }
        {
            const MdlLoaded loaded = MdlLoadModelFile(FileIdToName(PACKED), MDL_WANT_BOTH);
            EXPECT_FALSE(loaded.geometry->geosets.empty()) << corruptOffset;
            // The additional sequence comes from the animation file, so this fails if only the
            // model's own file is expanded again.
            EXPECT_EQ(loaded.definition->repertoire->sequences.size(), character.sequences.size() + 1) << corruptOffset;
        }
        // Comes after the block above, so that the loaded model has been released. Otherwise the
        // next round might use cached data instead of its new archive.
        MdlPurgeAll();
    }
}

// Returns a model whose sequences have these ids and lengths, but don't move anything.
static ModelFile MakeAnimatedModel(const std::vector<std::pair<u32, f32>>& sequences, u32 bones = 1) {
    ModelFile model;
    model.bones.resize(bones);
    for (const auto& [id, seconds] : sequences)
        model.sequences.push_back({id, seconds, {}});
    return model;
}

TEST_F(ModelFileTest, SequencesOfAnimationFilesAreMerged) {
    // The model's own sequences have priority: both variants of 7 stay, and the one of 3 s in the
    // first animation file is ignored. Among animation files the earlier one wins, so 9 lasts 3 s
    // and not 5 s.
    ModelFile model = MakeAnimatedModel({{7, 1}, {7, 2}, {20, 1}});
    // The list includes the model itself and a file that doesn't exist. Neither may stop the
    // loading of the others.
    model.animations = {ANIMATION, PACKED, OTHER_ANIMATION, 5555};
    ModelFile other = MakeAnimatedModel({{9, 5}, {11, 5}});
    other.animations = {PACKED};                  // a circular reference
    Open({{{PACKED}, ModelWrite(model)},
          {{ANIMATION}, ModelWrite(MakeAnimatedModel({{7, 3}, {9, 3}, {30, 3}}))},
          {{OTHER_ANIMATION}, ModelWrite(other)},
          {{OTHER_SKELETON}, ModelWrite(MakeAnimatedModel({{50, 1}}, 2))}});
    const MdlLoaded loaded = MdlLoadModelFile(FileIdToName(PACKED), MDL_WANT_DEFINITION);
    struct Sequence { u32 id, animation; s32 length; bool operator==(const Sequence&) const = default; };
    std::vector<Sequence> sequences;
    for (const MdlSequence& s : loaded.definition->repertoire->sequences)
        sequences.push_back({s.id, s.animationFile, s32(f32(s.end - s.start) / MDL_TICKS_PER_SECOND)});
    // The result is sorted by id. The second number is 0 for the model's own sequences, and
    // otherwise the position of the animation file, counted from 1. The model's reference to
    // itself gets no number, so OTHER_ANIMATION is 2.
    EXPECT_EQ(sequences, (std::vector<Sequence>{{7, 0, 1}, {7, 0, 2}, {9, 1, 3}, {11, 2, 5}, {20, 0, 1}, {30, 1, 3}}));
    EXPECT_EQ(loaded.definition->repertoire->animationFiles.size(), 3u) << "including the missing one";
}

// Expanded files store the index of an event in a single byte.
TEST_F(ModelFileTest, EventsBeyond255KeepTheirSequences) {
    // There are 3 x 120 = 360 events in total, more than a byte can count. An index that wrapped
    // around would give some sequences the events of others.
    ModelFile model = MakeAnimatedModel({{7, 1}, {20, 1}}), other = MakeAnimatedModel({{9, 1}});
    model.animations = {ANIMATION};
    const auto addEvents = [](ModelSequence& sequence, u8 kind) { sequence.events.assign(120, {kind, 0.5f}); };
    // The merged sequences are sorted by id as 7, 9 and 20, and the second one is from the
    // animation file. The kinds 1, 2 and 3 are assigned in that order, so the loop can expect the
    // sequence's number plus 1.
    addEvents(model.sequences[0], 1);
    addEvents(model.sequences[1], 3);
    addEvents(other.sequences[0], 2);
    Open({{{PACKED}, ModelWrite(model)}, {{ANIMATION}, ModelWrite(other)}});
    const HandlePtr<HModel> loaded(ModelCreateSimple(FileIdToName(PACKED), {}));
    for (u32 number = 0; number < 3; ++number) {
        const auto events = ModelGetSequenceEvents(loaded.get(), number);
        EXPECT_EQ(events.size(), 120u);
        EXPECT_TRUE(std::ranges::all_of(events, [&](const auto& event) { return event.value == number + 1; }));
    }
}

// The animation file arrives later and is updated, while the model's own file doesn't change.
TEST_F(ModelFileTest, UpdatedAnimationFilesAreUsed) {
    using Sequences = std::vector<std::pair<u32, s32>>;
    // Replaces a file in the default archive. The old one is deleted first, and the temporary
    // handle closes the new one at the end of the statement, so it can be loaded as soon as this
    // returns.
    const auto write = [](u32 file, const Sequences& sequences, std::vector<u32> animations) {
        ModelFile model = MakeAnimatedModel({sequences.begin(), sequences.end()});
        model.animations = std::move(animations);
        const std::vector<u8> bytes = ModelWrite(model);
        FileArchiveDelete(nullptr, file);
        FileWrite(HandlePtr<HFile>(FileOpenId(file, ExeFileWrite)).get(), bytes.data(), u32(bytes.size()));
    };
    const auto getSequences = [](const MdlLoaded& loaded) {
        Sequences result;
        for (const MdlSequence& s : loaded.definition->repertoire->sequences)
            result.emplace_back(s.id, s32(f32(s.end - s.start) / MDL_TICKS_PER_SECOND));
        return result;
    };
    Open({});
    constexpr u32 missingFile = OTHER_ANIMATION;
    // The model has a sequence of its own or none, and the missing file is listed before or after
    // the one that arrives. The missing one must not block the other in either order.
    const std::pair<Sequences, std::vector<u32>> cases[] = {
        {{{7, 1}}, {missingFile, ANIMATION}}, {{}, {missingFile, ANIMATION}}, {{}, {ANIMATION, missingFile}}};
    for (const auto& [ownSequences, animationFiles] : cases) {
        write(ANIMATION, {{9, 3}}, {});
        write(PACKED, ownSequences, animationFiles);
        const auto load = [] { return MdlLoadModelFile(FileIdToName(PACKED), MDL_WANT_DEFINITION); };
        {
            // The file counts as not yet available until Arrive is called, although it is already
            // in the archive.
            const DelayedFile delayedFile(ANIMATION);
            const MdlLoaded first = load();
            // Loading must not fail or wait while the animations are missing; the model just has
            // its own sequences for now.
            EXPECT_EQ(getSequences(first), ownSequences);
            delayedFile.Arrive();
            // The definition that was loaded earlier gains the sequences itself. Two of the cases
            // have none of their own, so there they can only come from the file that arrived.
            EXPECT_TRUE(first.definition->HasSequences());
        }
        // First the same contents as before, then a different length, an additional sequence, and
        // finally one sequence fewer. The model's own file is not written again, so a merged
        // result that was stored with it would be out of date.
        for (const Sequences& updated : {Sequences{{9, 3}}, {{9, 5}}, {{9, 5}, {11, 2}}, {{11, 2}}}) {
            MdlPurgeAll();
            write(ANIMATION, updated, {});
            Sequences expected = ownSequences;
            // The own id 7 is smaller than 9 and 11, so appending gives the sorted order of the
            // merged list.
            expected.insert(expected.end(), updated.begin(), updated.end());
            EXPECT_EQ(getSequences(load()), expected);
        }
        MdlPurgeAll();
    }
}

// The bones of an animation file are never posed, so their hierarchy may be deeper than the limit for models.
TEST_F(ModelFileTest, AnimationFilesMayHaveDeepSkeletons) {
    constexpr u32 boneCount = 40;
    ModelFile model = MakeAnimatedModel({{7, 1}}, boneCount), animations = MakeAnimatedModel({{9, 1}}, boneCount);
    model.animations = {ANIMATION};
    // Makes a single chain: the first bone gets the parent -1 and is the root, and bone 39 is 39
    // levels below it.
    for (u32 i = 0; i < boneCount; ++i)
        animations.bones[i].parent = s32(i) - 1;
    Open({{{PACKED}, ModelWrite(model)}, {{ANIMATION}, ModelWrite(animations)}});
    const MdlLoaded loaded = MdlLoadModelFile(FileIdToName(PACKED), MDL_WANT_DEFINITION);
    // The second sequence is the one from the animation file, which shows that the file was not
    // rejected.
    EXPECT_EQ(loaded.definition->repertoire->sequences.size(), 2u);
}

// The animation file may contain only the name of another one. The sounds of the new sequence are in the model's own
// file.
TEST_F(ModelFileTest, SequencesAndSoundsAppearWhenAnimationsArrive) {
    // The bytes of the placeholder are all different, so that they can be found in the packed
    // file.
    constexpr u32 ownId = 7, delayedId = 9, placeholderId = 0x1234567;
    ModelFile model = MakeAnimatedModel({{ownId, 1}, {placeholderId, 1}}), list;
    model.animations = {ANIMATION};
    model.sounds = {{TEXTURE, 1}};
    // This file has no sequences itself and just leads to the next one.
    list.bones.resize(1);
    list.animations = {OTHER_ANIMATION};
    std::vector<u8> packed = ModelWrite(model);
    // ModelFile can't have a sound for a sequence that is in another file, so replace the sequence's id.
    const auto sound = std::ranges::find_end(packed, std::array<u8, 4>{0x67, 0x45, 0x23, 0x01});
    ASSERT_FALSE(sound.empty());
    // Replaces only the last occurrence of the id, which belongs to the sound. The sequence keeps
    // the placeholder, so the model still has two sequences of its own. The other three bytes
    // become zero, which gives 9 in little-endian order.
    std::ranges::copy(std::array<u8, 4>{delayedId}, sound.begin());
    const std::vector<u32> files = {ANIMATION, OTHER_ANIMATION};
    // Tries both orders of arrival, each with and without expanded files that are already in the
    // archive.
    for (const std::vector<u32>& order : {files, {files.rbegin(), files.rend()}})
        for (const bool wasExpandedBefore : {false, true}) {
            Open({{{PACKED}, packed},
                  {{ANIMATION}, ModelWrite(list)},
                  {{OTHER_ANIMATION}, ModelWrite(MakeAnimatedModel({{delayedId, 3}}))}});
            if (wasExpandedBefore)
                MdlLoadModelFile(FileIdToName(PACKED), MDL_WANT_DEFINITION);
            // Removes the model from the cache, so that it is loaded again with the animation
            // files delayed. The expanded streams in the archive remain.
            MdlPurgeAll();
            const std::vector<DelayedFile> delayedFiles(order.begin(), order.end());
            const MdlLoaded loaded = MdlLoadModelFile(FileIdToName(PACKED), MDL_WANT_DEFINITION);
            for (const DelayedFile& file : delayedFiles) {
                // Checked before each arrival. After the first one there are still two sequences,
                // because the list and the file it names are both needed to reach the new one.
                EXPECT_EQ(loaded.definition->repertoire->sequences.size(), 2u);
                file.Arrive();
            }
            EXPECT_EQ(loaded.definition->repertoire->sequences.size(), 3u);
            const auto& sounds = loaded.definition->file->soundEvents;
            ASSERT_EQ(sounds.size(), 1u);
            // The sound refers to a sequence that didn't exist when the model was loaded. It must
            // be kept until then and not be dropped as invalid.
            EXPECT_EQ(sounds[0].sequence, delayedId);
        }
}

// The cache is empty in the second round, so the files are read again.
TEST_F(ModelFileTest, AnimationsAreReloadedInBackgroundWhenNoLongerCached) {
    ModelFile model = MakeAnimatedModel({{7, 1}});
    model.animations = {ANIMATION};
    Open({{{PACKED}, ModelWrite(model)}, {{ANIMATION}, ModelWrite(MakeAnimatedModel({{9, 3}}))}});
    // A global setting, so it is turned off again at the end of the test.
    ModelEnableAsyncLoading(true);
    for (u32 round = 0; round < 2; ++round) {
        {
            const MdlLoaded loaded = MdlLoadModelFile(FileIdToName(PACKED), MDL_WANT_BOTH | MDL_WANT_ASYNC);
            // Alternates between finishing loads on this thread and letting the other threads
            // work. The limit makes the test fail instead of hanging if loading never ends.
            for (u32 i = 0; i < 5'000 && loaded.definition->IsLoading(); ++i, WaitForThreads())
                ModelFinishLoading();
            EXPECT_EQ(loaded.definition->repertoire->sequences.size(), 2u) << round;
        }
        MdlPurgeAll();
    }
    ModelEnableAsyncLoading(false);
}

// Each file refers to the animations of the next one.
TEST_F(ModelFileTest, LongChainOfAnimationFilesIsLoaded) {
    // The last file refers to id 13,000, which is not in the archive, so the chain ends with a
    // missing file. Such a depth would be a problem if every link needed its own nested call.
    constexpr u32 first = 10'000, count = 3'000;
    std::vector<ContentFile> files;
    for (u32 i = 0; i < count; ++i) {
        ModelFile model = MakeAnimatedModel({{7, 1}});
        model.animations = {first + i + 1};
        files.push_back({{first + i}, ModelWrite(model)});
    }
    Open(files);
    EXPECT_TRUE(MdlLoadModelFile(FileIdToName(first), MDL_WANT_DEFINITION).definition);
}

// In this file of 50 KB, the layers of all effects refer to the same bytes. If each layer got its own copy, they would
// need several hundred megabytes.
TEST(MdlEffects, SmallFileCannotUseMuchMemory) {
    // All positions are in words. An effect has 7: flags, the number of layers, and the offset of a list for each
    // field.
    constexpr u32 effectCount = 3'000, layerCount = 4'000, headerSize = 19, effectSize = 7;
    // With these sizes the keys start at word 19, the list of effects at 3019, the only effect at
    // 6019 and its layers at 6026.
    constexpr u32 keys = headerSize, effectList = keys + effectCount, effect = effectList + effectCount,
                  layers = effect + effectSize;
    std::vector<u32> words = {0x54454D41, 1, 0, 1, effectCount};
    // Also creates the rest of the header, which is cleared in the next line. The keys and layers
    // keep the value 2.
    words.resize(layers + layerCount, 2);
    std::fill(&words[5], &words[headerSize], 0);
    // An offset is in bytes and relative to the word that holds it. From word 5 to the keys at
    // word 19 it is (19 - 5) * 4 = 56.
    const auto setOffset = [&](u32 from, u32 to) { words[from] = (to - from) * 4; };
    setOffset(5, keys);
    setOffset(7, effectList);
    // All entries lead to the same effect. Copies would add up to 3,000 effects x 4,000 layers x 5
    // fields x 4 bytes, which is 240 MB.
    for (u32 i = 0; i < effectCount; ++i)
        setOffset(effectList + i, effect);
    words[effect] = 0;
    words[effect + 1] = layerCount;
    for (u32 field = 2; field < effectSize; ++field)
        setOffset(effect + field, layers);

    const TestFolder folder;
    folder.Write("effects", std::string(reinterpret_cast<const char*>(words.data()), words.size() * 4));
    // ru_maxrss is the peak of the process, in kilobytes on Linux, so memory that is freed again
    // before the second call counts, too.
    rusage before, after;
    getrusage(RUSAGE_SELF, &before);
    ModelEffectsLoadDefault(0, folder.Path(u"effects").c_str());
    getrusage(RUSAGE_SELF, &after);
    constexpr long maxKilobytes = 32'768;
    EXPECT_LT(after.ru_maxrss - before.ru_maxrss, maxKilobytes);
}

TEST_F(ModelFileTest, CorruptDefinitionDoesNotAffectGeometry) {
    std::vector<u8> packed = ModelWrite(MakeCharacter());
    const HandlePtr<HRiff> riff(RiffOpen(RiffWritable, u32(packed.size()), packed.data()));
    u32 size = 0;
    const u8* data = RiffLockChunk(riff.get(), MDL_PACKED_DEFINITION, &size);
    // Leaves out the last byte. The copy has to be made before the chunk is unlocked, because data
    // points into it.
    const std::vector<u8> shortened(data, data + size - 1);
    RiffUnlockChunk(riff.get(), MDL_PACKED_DEFINITION);
    TArray<u8>& chunk = RiffBeginChunkWrite(riff.get(), MDL_PACKED_DEFINITION);
    chunk.Clear();
    chunk.AddMany(shortened.data(), shortened.size());
    RiffEndChunkWrite(riff.get(), MDL_PACKED_DEFINITION);
    TArray<u8> corrupt;
    RiffWrite(riff.get(), corrupt);

    // The archive starts empty, so whatever is loaded below was stored by MdlBloat.
    Open({});
    // Reports the failure because of the definition, but must still store the geometry, as the
    // next checks show.
    EXPECT_FALSE(MdlBloat(PACKED, corrupt.Count(), corrupt.Data()));
    const MdlLoaded loaded = MdlLoadModelFile(FileIdToName(PACKED), MDL_WANT_BOTH);
    EXPECT_EQ(loaded.geometry->geosets.size(), MakeCharacter().meshes.size());
    EXPECT_FALSE(loaded.definition->HasSequences());
}

TEST(MdlDecompKeys, DecodesTimesAndRejectsCorruptData) {
    // An empty list of times means that the bytes must be rejected.
    struct { std::vector<u8> bytes; std::vector<u32> times; } cases[] = {
        {{0x00, 0x4A, 0x00, 0x00}, {0, 10, 20, 30}},
        {{0x4A, 0x45, 0x05}, {10, 25, 35}},
        {{0xC1, 0x01}, {65}},
        {{0xC0, 0x80, 0x80, 0x80, 0x1F}, {0xF8000000}},
        {{0xC0, 0x80, 0x80, 0x80, 0x20}, {}},     // more than 32 bits
        {{0xC0, 0x80}, {}},
        {{0x4A, 0x0B}, {}},                       // times must not decrease
    };
    for (const auto& c : cases) {
        MsReader in(c.bytes);
        // Corrupt cases ask for two times, because in the last one the error is in the second
        // time.
        const std::vector<u32> times = MdlReadPackedTimes(in, c.times.empty() ? 2 : u32(c.times.size()));
        EXPECT_EQ(times, c.times);
        // An empty result alone is not enough; the reader must also be marked as failed, since
        // that is how a caller can tell an error.
        EXPECT_EQ(in.HasFailed(), c.times.empty());
    }
}

namespace {

// A square of two triangles. Its first corners are fixed.
struct TestCloth {
    // The defaults describe a valid cloth, so a case of the test has to name just the field that
    // it changes.
    u8  bendSprings = 0;
    u16 lockedCount = 2;
    u8  texSets = 1, iterations = 3;
    std::vector<Vec3> corners{{0, 0, 0}, {10, 0, 0}, {10, 0, 10}, {0, 0, 10}};
    std::vector<u16> indices{0, 1, 2, 0, 2, 3};

    // Returns false if the cloth is rejected.
    bool Expand(std::vector<std::pair<u16, u16>>& springs) const {
        // The fields have no names in the packed data, so the order and the types of these calls
        // must match exactly what MdlExpandCloths reads.
        MdlWriter packed;
        for (u32 value : {1u, 1u, 0u})            // number of groups, number of their bones, material
            packed.Put(value);
        packed.Put(u8(0));                        // flags
        packed.Put(1.0f);                         // mass
        for (u8 value : {iterations, bendSprings, texSets})
            packed.Put(value);
        packed.Put(u16(corners.size()));
        packed.Put(u32(indices.size()));
        packed.Put(lockedCount);
        packed.Put(u8(0));                        // number of colliders
        packed.Put(u16(0));                       // number of weights
        for (u32 value : {1u, 0u})                // the group has one bone, which is the first one
            packed.Put(value);
        // One bone index for each fixed corner, all zero because there is just one bone.
        packed.PutMany(std::vector<u32>(lockedCount));
        for (const Vec3& corner : corners) {
            packed.Put(corner);
            packed.Put(Vec2{corner.x, corner.z});
        }
        packed.PutMany(indices);

        MdlWriter out;
        MsReader in(packed.bytes);
        if (!MdlExpandCloths(in, 1, out))
            return false;
        // Sizes and positions in bytes in the expanded record. They have to be adapted if its
        // layout changes.
        constexpr u32 headerSize = 46, springCountOffset = 36, groupSize = 8, vertexSize = sizeof(Vec3) + sizeof(Vec2);
        MsReader record(out.bytes);
        record.Skip(springCountOffset);
        const u32 springCount = record.Get<u16>();
        // Skips from the end of the spring count to the first spring. For the default cloth this
        // is 8 + 8 + 8 + 80 + 12 = 116 bytes, so the springs start at byte 154.
        record.Skip(headerSize - springCountOffset - sizeof(u16) + groupSize + sizeof(u32) * lockedCount +
                    vertexSize * corners.size() + sizeof(u16) * indices.size());
        for (u32 i = 0; i < springCount; ++i) {
            // Read in a statement of its own, because the order in which function arguments are
            // evaluated is not specified and the two ends could be swapped.
            const u16 first = record.Get<u16>();
            springs.emplace_back(first, record.Get<u16>());
        }
        // Fails if the record is shorter than its spring count promises.
        return !record.HasFailed();
    }
};

}  // namespace

TEST(MdlDecompCloth, CreatesSpringsAndRejectsInvalidCloths) {
    using Springs = std::vector<std::pair<u16, u16>>;
    // Springs follow the edges of the triangles, once for the shared edge 0-2. Edge 0-1 gets none
    // because both ends are fixed, and with four fixed corners there are no springs at all.
    // Bending adds 1-3, the corners opposite the shared edge. In the last case corners 1 and 2
    // coincide, so their edge has no length and is left out. Rejected are more fixed corners than
    // exist, an incomplete triangle and an index beyond the last corner.
    const struct { TestCloth cloth; bool isValid; Springs springs; } cases[] = {
        {{}, true, {{1, 2}, {0, 2}, {2, 3}, {0, 3}}},
        {{.bendSprings = 1}, true, {{1, 2}, {0, 2}, {1, 3}, {2, 3}, {0, 3}}},
        {{.lockedCount = 4}, true, {}},
        {{.lockedCount = 5}, false, {}},
        {{.texSets = 0}, false, {}},
        {{.iterations = 32}, false, {}},
        {{.indices = {0, 1, 2, 0, 2}}, false, {}},
        {{.indices = {0, 1, 4}}, false, {}},
        {{.corners = {{0, 0, 0}, {10, 0, 0}, {10, 0, 0}, {0, 0, 10}}}, true, {{0, 2}, {2, 3}, {0, 3}}},
    };
    for (const auto& c : cases) {
        // Stays empty if the cloth is rejected, because Expand returns before it reads a spring.
        Springs springs;
        // The difference of the pointers is the number of the case, as the cases have no names.
        EXPECT_EQ(c.cloth.Expand(springs), c.isValid) << &c - cases;
        EXPECT_EQ(springs, c.springs) << &c - cases;
    }
}
