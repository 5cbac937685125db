#include "Engine/Agent/AgApi.h"
#include "Engine/AgentView/AvEvent.h"
#include "Engine/AgentView/PostProc.h"
#include "Engine/Graphics/GrMatWrite.h"
#include "Engine/Graphics/GrStage.h"
#include "Engine/Model/MdlEffects.h"
#include "Host/Direct3D/D3DTypes.h"
#include "Net/Conn/MsgNames.h"
#include "Practice/EffectsFile.h"
#include "Practice/ModelFile.h"
#include "Practice/ServerWorld.h"
#include "Practice/Shape.h"
#include "Practice/SoundFiles.h"
#include "Practice/Things.h"
#include "Tests/Engine/Model/FullModel.h"
#include "Tests/Stage/Watcher.h"
#include "Tests/Ui/Player.h"
#include "Ui/UiContentFiles.h"

// Draws effects that the practice world lacks or has few of: animated objects and materials, and screen effects.

namespace {

constexpr u32 PROP_IMAGE = 940'035, ROCK = 940'043, WELL = 940'045;
constexpr u32 HOPPER = 0xE0'0000, HOPS = 0xE0'0001, GLIMMER = 0xE0'0002;

void Write(u32 file, u8 stream, const std::vector<u8>& bytes) {
    const HandlePtr<HFile> out(FileOpenInArchive(nullptr, file, stream, ExeFileWrite));
    FileWrite(out.get(), bytes.data(), u32(bytes.size()));
}

// Replaces the well's model. Its effect is a box that hops; the animation is in another file.
void WriteFullModel() {
    ModelFile hopper;
    hopper.bones = {{}};
    hopper.attachLocation = FULL_MODEL_LOCATION + 1;
    hopper.animations = {HOPS};
    ModelFile hops = hopper;
    hops.animations = {};
    hops.sequences = {{1, 1, {{{{0, 0, -20}, {}}}, {{{0, 0, -70}, {}}}, {{{0, 0, -20}, {}}}}}};
    ModelMesh box;
    ShapeAddRound(box, 0, {{{0, 0, -12}, 8, 8}, {{0, 0, 0}, 8, 8}}, {0.1f, 0, 0.1f, 1}, 8, 0);
    hopper.meshes = {box};
    hopper.materials = {{PROP_IMAGE}};
    Write(HOPPER, MDL_STREAM_PACKED, ModelWrite(hopper));
    Write(HOPS, MDL_STREAM_PACKED, ModelWrite(hops));

    std::vector<u8> definition = FullModelDefinition(false);
    constexpr f32 beyondView = 5'000;
    std::memcpy(&definition[offsetof(MdlDefinitionHeader, impostorDistance)], &beyondView, sizeof beyondView);
    Write(WELL, MDL_STREAM_BLOATED_MODEL,
          FullModelFile(FullModelGeometry(false), definition,
                        {FileIdToName(PROP_IMAGE).text, FileIdToName(SOUND_FIRE).text, FileIdToName(HOPPER).text}));
}

void UseMaterialFile(ModelGeometry& geometry, u32 file) {
    geometry.materials.clear();
    geometry.stages.clear();
    geometry.programNames = {FileIdToName(file).text};
    geometry.programStages = {{0, 0, MDL_BLIT_NONE}};
    geometry.programs = {{.stageCount = 1}};
}

// Makes the rocks alternate between red and blue in the first pass of their material. The second pass adds green.
MdlLoaded PaintRocks() {
    GrMatWritePass first = {.stages = {{}}, .pixel = {"ps_1_1\n tex t0\n mov r0, c0", {{"Glimmer", 0, 1}}}};
    first.words = {0};
    GrMatWritePass second = first;
    second.pixel = {"ps_1_1\n def c0, 0, 0.5, 0, 1\n tex t0\n mov r0, c0", {}};
    second.renderStates = {
        {D3DRS_ALPHABLENDENABLE, 1}, {D3DRS_SRCBLEND, D3DBLEND_ONE}, {D3DRS_DESTBLEND, D3DBLEND_ONE}};
    Write(GLIMMER, 0,
          GrMaterialWriteData({.textureCount = 1, .layers = {{}}, .techniques = {{"low", {first, second}}}}));

    constexpr u32 track = 1;
    const MdlLoaded rock = MdlLoadModelFile(FileIdToName(ROCK), MDL_WANT_BOTH);
    auto file = std::make_shared<MdlDefinitionFile>(*rock.definition->file);
    constexpr s32 wholeSecond = s32(MDL_TICKS_PER_SECOND);
    file->vectorTracks = {{{{0, wholeSecond / 2, wholeSecond}, {{1, 0, 0, 1}, {0, 0, 1, 1}, {1, 0, 0, 1}}}, track}};
    rock.definition->file = file;
    ModelGeometry& geometry = *rock.geometry;
    UseMaterialFile(geometry, GLIMMER);
    geometry.constants = {{0, track, 0, "Glimmer", 0}};
    geometry.programs[0].constantCount = 1;
    return rock;
}

constexpr u32 WIDTH = 1024;                         // of the window
template <typename Area>
f32 GetRedness(const std::vector<u32>& pixels, const Area& area) {
    f32 sum = 0;
    for (u32 y = area.y; y < area.y + area.height; ++y)
        for (u32 x = area.x; x < area.x + area.width; ++x)
            sum += f32(pixels[y * WIDTH + x] >> 16 & 0xFF) - area.lessBlue * f32(pixels[y * WIDTH + x] & 0xFF);
    return sum / f32(area.width * area.height);
}

}  // namespace

TEST(VisualEffects, DrawsAnimatedObjectsAndMaterials) {
    Player player;
    MdlLoaded rock;                                 // keeps the changed model in memory
    player.net.Do([&] {
        WriteFullModel();
        rock = PaintRocks();
    });
    player.EnterWorld();
    StageSaveScreenshot(player.net.Window(), "Spectacle");
    constexpr struct {                              // areas that change
        const char* name;
        u32 x, y, width, height;
        f32 change, lessBlue = 0;
    } areas[] = {
        {"the wall that appears and disappears", 530, 360, 20, 40, 30},
        {"the wall's light, which turns red", 565, 395, 30, 10, 5, 2},
        {"the rocks' colour", 850, 500, 20, 20, 150},           {"the box", 550, 300, 8, 8, 30},
        {"sparks", 543, 328, 10, 12, 30},                       {"bolts", 500, 325, 30, 20, 10},
    };
    std::vector<f32> redness[std::size(areas)];
    for (u32 tenth = 0; tenth < 12; ++tenth) {
        player.net.AdvanceTime(100);
        const std::vector<u32> pixels = StageSaveNextFrame(player.net.Window(), "Spectacle-" + std::to_string(tenth));
        for (u32 i = 0; i < std::size(areas); ++i)
            redness[i].push_back(GetRedness(pixels, areas[i]));
        EXPECT_NEAR(pixels[510 * WIDTH + 860] >> 8 & 0xFF, 128, 16) << "the rocks' second pass";
    }
    for (u32 i = 0; i < std::size(areas); ++i) {
        const auto [minimum, maximum] = std::ranges::minmax(redness[i]);
        EXPECT_GT(maximum - minimum, areas[i].change) << areas[i].name;
    }
    constexpr f32 ground = 147;                     // brighter than the wall
    EXPECT_NEAR(f32(std::ranges::count_if(redness[0], [](f32 red) { return red > ground; })), 6, 2) << "half the time";
    player.net.Do([&] { rock = {}; });
}

// While the pointer is on the chest, its material file is replaced by a brighter one.
TEST(VisualEffects, ChestIsBrighterUnderPointer) {
    static constexpr u32 chest = 7;
    constexpr u32 name = 100'901, plain = 0xE0'0000, bright = 0xE0'0001, underPointer = 5, add = 3;
    Player player;
    MdlLoaded model;
    player.net.Do([&] {
        Write(plain, 0, GrMaterialWriteData({.textureCount = 1, .layers = {{}}}));
        Write(bright, 0, GrMaterialWriteData({.textureCount = 1, .layers = {{}, {.op = add}}}));
        Write(UI_FILE_MODEL_EFFECTS, 0, EffectsWrite({{underPointer, 0}}, {{plain, bright}}));
        ModelEffectsLoadDefault(UI_FILE_MODEL_EFFECTS, nullptr);
        model = MdlLoadModelFile(FileIdToName(THING_CHEST), MDL_WANT_BOTH);
        UseMaterialFile(*model.geometry, plain);
        PostProcManagerShutdown();                  // on a graphics card, it would add a glow
    });
    player.EnterWorld();
    player.Receive(MSG_GADGET_DEFINITION, 1, THING_CHEST, 2, 100, ServerEncoded(name).c_str());
    player.RunOnServer([](ServerLink& link) { ServerAddAgent(link, chest, AG_GADGET, 1, {90, 60}, 0); });
    const auto getGreen = [&](const std::string& suffix) {
        return StageSaveScreenshot(player.net.Window(), "Chest-" + suffix)[440 * WIDTH + 660] >> 8 & 0xFF;
    };
    const u32 before = getGreen("Before");
    player.net.Window().Move(650, 332);             // measured from the bottom
    EXPECT_NEAR(getGreen("Pointed"), 2 * before, 4);
    player.net.Window().Move(100, 700);
    EXPECT_EQ(getGreen("After"), before);
    player.net.Do([&] { model = {}; });
}

TEST(VisualEffects, ScreenEffectBlursViewTemporarily) {
    Player player;
    player.net.Do(PostProcManagerInit);             // usually depends on an option
    player.EnterWorld();
    const auto getSharpness = [](const std::vector<u32>& pixels) {
        u32 sum = 0;                                // of a rock and flowers
        for (u32 y = 420; y < 560; ++y)
            for (u32 x = 700; x < 1'000; ++x) {
                const u32* const pixel = &pixels[y * WIDTH + x];
                sum += u32(std::abs(s32(pixel[0] >> 8 & 0xFF) - s32(pixel[1] >> 8 & 0xFF)));
            }
        return f32(sum);
    };
    const std::vector<u32> before = StageSaveScreenshot(player.net.Window(), "Sight-Before");
    player.Receive(MSG_SCREEN_EFFECT, 5, 4);
    for (u32 i = 0; i < 60; ++i) {
        StageEnableRendering(i >= 40);              // the previous frame shows through, so draw several
        player.net.AdvanceTime(50);
    }
    const std::vector<u32> blurred = StageSaveNextFrame(player.net.Window(), "Sight-Blurred");
    player.Receive(MSG_SCREEN_EFFECT, 0, 0);
    player.AdvanceTime(3000, 50);
    const std::vector<u32> after = StageSaveNextFrame(player.net.Window(), "Sight-After");
    EXPECT_LT(getSharpness(blurred), getSharpness(before) * 0.6f);
    constexpr size_t sky = 30 * WIDTH + 450;
    EXPECT_LT(blurred[sky] & 0xFF, (before[sky] & 0xFF) - 30) << "the effect is yellow";
    EXPECT_NEAR(getSharpness(after), getSharpness(before), getSharpness(before) * 0.1f);
}

TEST(VisualEffects, FlashesInReceivedColorWhenHurtWhileInvisible) {
    Player player;
    player.EnterWorld();
    const auto getColor = [&](const std::string& name) {
        return StageSaveNextFrame(player.net.Window(), name)[440 * WIDTH + 660];
    };
    const u32 before = getColor("Flash-Before");
    static constexpr GrColor blue = 0xFF0000FF;
    player.net.Do([] { NotifyWindows(UI_MSG_DAMAGED_WHILE_INVISIBLE, blue); });
    const u32 during = getColor("Flash-During");
    EXPECT_GT(during & 0xFF, (before & 0xFF) + 30);
    EXPECT_LT(during >> 8 & 0xFF, (before >> 8 & 0xFF) - 10);
    EXPECT_LT(during >> 16 & 0xFF, (before >> 16 & 0xFF) - 10);
}
