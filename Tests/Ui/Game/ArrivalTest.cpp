#include "Base/rtl/File.h"
#include "Engine/Agent/AgApi.h"
#include "Engine/AgentView/AvApi.h"
#include "Engine/AgentView/AvChar.h"
#include "Engine/AgentView/AvFiles.h"
#include "Engine/AgentView/AvGadget.h"
#include "Engine/AgentView/AvGhost.h"
#include "Engine/AgentView/AvManager.h"
#include "Engine/AgentView/AvProj.h"
#include "Engine/Model/MdlInstance.h"
#include "Engine/Text/Text.h"
#include "Game/Client/ChCliServer.h"
#include "Game/Client/GdCli.h"
#include "Game/Client/CharData.h"
#include "Game/Const/ConstEffect.h"
#include "Item/ItCli.h"
#include "Item/ItCliServer.h"
#include "Net/Conn/MsgNames.h"
#include "Practice/Character.h"
#include "Practice/CharacterMotion.h"
#include "Practice/ServerAgents.h"
#include "Practice/Things.h"
#include "Tests/Base/rtl/DelayedFile.h"
#include "Tests/WaitForThreads.h"
#include "Tests/Stage/Watcher.h"
#include "Tests/Ui/Player.h"
#include "Ui/Game/GmViewInt.h"
#include "Ui/Game/Item/GmDoll.h"

// Files of models that no visible agent uses are read asynchronously, while the character already exists. Changes made
// to the character before its model is loaded have to show on the model exactly as if it had been read synchronously.

using namespace IAgentView;

namespace {

constexpr u32 CREATURE = 901, PERSON = 902, CHEST = 903, BAG = 904, FORM = 905;
constexpr u32 SWORD = 9001;
constexpr u32 PERSON_DEFINITION = CHAR_DEFINITION_PLAYER + 7;
constexpr u32 CREATURE_FILE = 940'901, FORM_FILE = 940'902;    // used by no other character
constexpr u32 SALUTE = 0x31939CBB, TRANSFORMING = 0x30022D0D, POSED = 0x33BBD495;

ModelFile MakeCreature() {
    ModelFile model;
    CharacterAddSkeleton(model);
    for (ModelMesh& mesh : CharacterMakePart(CharacterPart::Torso, {}, true))
        model.meshes.push_back(std::move(mesh));
    model.materials = {{940'011}};
    for (u32 name : {TRANSFORMING, POSED})
        model.sequences.emplace_back(model.sequences[5]).id = SeqAppendLetter(name, 'u');
    std::ranges::sort(model.sequences, {}, &ModelSequence::id);
    return model;
}

// Describes what is visible of a model: its size, sequence, effects and attached models.
std::string DescribeModel(const CModel& model) {
    if (!model.IsLoaded())
        return "nothing";
    std::string description = StrFormat("%08x scale %g", model.primary.sequence->id, model.scale);
    for (u32 i = 0; i < std::size(model.effects) && model.effects[i]; ++i)
        description += StrFormat(" effect %u", model.effects[i]);
    for (const MdlLocationState& location : model.locations)
        for (const CModel* child : location.children)
            description += " [" + std::to_string(FileNameToId(child->definition->name.c_str())) + " " +
                           DescribeModel(*child) + "]";
    return description;
}

class AsyncModelLoadingTest : public testing::Test, protected Player {
protected:
    enum Loading : bool { SYNC, ASYNC };            // of models

    AsyncModelLoadingTest() {
        EnterWorld();
        net.Do([] {
            const std::vector<u8> creature = ModelWrite(MakeCreature());
            for (u32 file : {CREATURE_FILE, FORM_FILE}) {
                const HandlePtr<HFile> out(FileOpenId(file, ExeFileWrite));
                FileWrite(out.get(), creature.data(), u32(creature.size()));
            }
            ItCliOnItem(SWORD, THING_SWORD, WEAPON_SWORD, 0, 57400, ITEM_NO_RECIPE, 0, 0, 1);
            GdCliOnDefinition(77, THING_CHEST, 0x2, 100, TextEncodePlain(u"Chest"));
        });
        RunOnServer([&](ServerLink& link) {
            constexpr u32 otherSex = 0x100001, halfSize = 50 << 24, name = 100'901;
            for (const auto& [agent, file] : {std::pair{CREATURE, CREATURE_FILE}, {FORM, FORM_FILE}})
                link.Send(MSG_CHARACTER_DEFINITION, agent, file, 0, halfSize, 0, CHAR_LEAVES_CORPSE, 0, 5,
                          ServerEncoded(name).c_str());
            link.Send(MSG_PLAYER_NAME, 7, u"Bea");
            link.Send(MSG_PLAYER, 7, PERSON, otherSex, 0, 0, 0, u"Bea");
            ServerAddAgent(link, CREATURE, AG_CHARACTER, CHAR_DEFINITION_NPC + CREATURE, {75, 60}, SERVER_FOE_GROUP);
            ServerAddAgent(link, PERSON, AG_CHARACTER, PERSON_DEFINITION, {-60, 90}, SERVER_PLAYER_GROUP);
            ServerAddAgent(link, CHEST, AG_GADGET, 77, {-110, 60}, 0);
            ServerAddAgent(link, BAG, AG_GADGET, 77, {-130, 60}, 0);
        });
        RunFrames(5, SYNC);
    }

    void Run(Loading loading, const std::function<void()>& action) {
        net.Do([&] {
            // The game view enables asynchronous loading once it has drawn some frames.
            g_view.framesDrawn = loading == ASYNC ? 100 : 0;
            ModelEnableAsyncLoading(loading == ASYNC);
            action();
        });
    }
    void RunFrames(u32 count, Loading loading, const std::function<void()>& inspect = [] {}) {
        for (u32 i = 0; i < count; ++i) {
            Run(loading, [] {});
            net.AdvanceTime(20);
            net.Do(inspect);
        }
    }
};

}  // namespace

TEST_F(AsyncModelLoadingTest, ShowsChangesMadeWhileLoading) {
    constexpr u32 agents[] = {CREATURE, PERSON, CHEST, BAG};
    const auto destroyAgents = [] {
        for (u32 agent : {CREATURE, PERSON})
            AgentViewDestroyChar(agent);
        for (u32 agent : {CHEST, BAG})
            AgentViewDestroyGadget(agent);
        ModelFlushCaches();
    };
    const auto createAgents = [] {
        AgentViewCreateChar(CREATURE, CHAR_DEFINITION_NPC + CREATURE);
        AgentViewCreatePlayerChar(PERSON, PERSON_DEFINITION, 7);
        AgentViewCreateGadget(CHEST, {THING_CHEST, 2, 100});
        AgentViewCreateGadget(BAG, {THING_BAG, 2, 100});        // has one sequence only
    };
    struct {
        const char* name;
        void (*change)(u32 agent);
        bool isChangedBeforeCreation = false;
    } cases[] = {
        {"nothing", [](u32) {}},
        {"glow", [](u32 agent) { AgentViewCharSetGlow(agent, 3); }},
        {"used", [](u32 agent) { AgentViewCharStateFlags(agent, AV_STATE_USED); }},
        {"dead", [](u32 agent) { AgentViewCharStateFlags(agent, AV_STATE_DEAD); }, true},
        {"posed", [](u32 agent) { AgentViewCharStateFlags(agent, AV_STATE_POSED); }, true},
        {"salute", [](u32 agent) { AgentViewCharNamedSequence(agent, SALUTE, 0x10, 0); }},
        {"form", [](u32 agent) { AgentViewCharSetComposite(agent, CHAR_DEFINITION_NPC + FORM); }},
        {"flames", [](u32 agent) { AgentViewCharAttachGhost(agent, 0, EFFECT_GATHERING); }},
        {"target", [](u32 agent) { AgentViewSetHighlightTarget(agent); }},
        {"marker", [](u32 agent) { AgentViewCharShowMarker(agent, 0); }},
        {"sword", [](u32 agent) { AgentViewCharEquip(agent, MAIN_HAND, SWORD); }},
        {"attack", [](u32 agent) {
             AgentViewCharSetAttackTiming(agent, 4, 1);
             AgentViewCharAttack(agent, SERVER_PLAYER_AGENT, 0);
         }},
        {"pain", [](u32 agent) { AgentViewCharDamage(agent, SERVER_PLAYER_AGENT, -0.2f, 0, 0); }},
        {"fall", [](u32 agent) { AgentViewCharKnockDown(agent, 1); }},
        {"open", [](u32 agent) { AgentViewGadgetActivate(agent, AV_GADGET_SHOW_OPENING); }},
        {"loop", [](u32 agent) { AgentViewGadgetActivate(agent, AV_GADGET_SHOW_OPENING | AV_GADGET_LOOPS); }},
    };
    for (const auto& [name, change, isChangedBeforeCreation] : cases) {
        std::map<u32, std::vector<std::string>> appearances[2];
        for (Loading loading : {SYNC, ASYNC}) {
            Run(loading, [&] {
                destroyAgents();
                const HandlePtr<HModel> cachedModel(ModelCreate(FileIdToName(THING_GATHERING), {}, 0));
                if (!isChangedBeforeCreation)
                    createAgents();
                std::ranges::for_each(agents, change);
                if (isChangedBeforeCreation)
                    createAgents();
            });
            RunFrames(75, loading, [&] {
                for (u32 agent : agents) {
                    const CAgent& view = *FindAgent(agent);
                    const CModel& model = *MdlGet(view.Model());
                    const std::string appearance =
                        DescribeModel(model) + StrFormat(" %g high, %x", view.Height(), model.primary.flags);
                    std::vector<std::string>& agentAppearances = appearances[loading][agent];
                    if (view.drawn.count && model.IsLoaded() &&
                        (agentAppearances.empty() || agentAppearances.back() != appearance))
                        agentAppearances.push_back(appearance);
                }
            });
            net.Do([] {
                AgentViewSetHighlightTarget(0);
                for (u32 agent : {CREATURE, PERSON})
                    AgentViewCharStateFlags(agent, 0);
            });
        }
        for (u32 agent : agents)
            EXPECT_EQ(appearances[ASYNC][agent], appearances[SYNC][agent]) << agent << ": " << name;
    }
}

// When a file with more sequences arrives, the playing one continues, unless a missing one was requested.
TEST_F(AsyncModelLoadingTest, PlaysRequestedSequenceOnceItsFileArrives) {
    constexpr u32 BORROWER_FILE = 940'906, MOVES_FILE = 940'907, fullSize = 100 << 24, name = 100'901;
    constexpr u32 DANCE = 0x31939CBB, DEAD = SeqAppendLetter(0x30213BC4, 'u'), FIRST = 0, loops = 0x10;
    constexpr u32 SITTING_DOWN = SeqAppendLetter(0x300025FB, 'u'), CHEER = 0x3730E013;
    const auto writeModel = [](u32 file, ModelFile model, bool isBasic) {
        std::erase_if(model.sequences, [=](const ModelSequence& s) { return CharacterIsBasic(s.id) != isBasic; });
        const std::vector<u8> bytes = ModelWrite(model);
        FileWrite(HandlePtr<HFile>(FileOpenId(file, ExeFileWrite)).get(), bytes.data(), u32(bytes.size()));
    };
    RunOnServer([&](ServerLink& link) {
        link.Send(MSG_CHARACTER_DEFINITION, CREATURE, BORROWER_FILE, 0, fullSize, 0, CHAR_LEAVES_CORPSE, 0, 5,
                  ServerEncoded(name).c_str());
    });
    RunFrames(5, SYNC);
    net.Do([&] {
        ModelFile creature = MakeCreature();
        writeModel(MOVES_FILE, creature, false);
        creature.animations = {MOVES_FILE};
        writeModel(BORROWER_FILE, creature, true);
    });
    const auto doNothing = [] {};
    const auto dance = [] { AgentViewCharNamedSequence(CREATURE, DANCE, loops, 0); };
    const struct {
        const char* name;
        std::function<void()> act;
        u32 sequenceBefore, sequenceAfter;
        std::function<void()> actAgain;
    } cases[] = {
        {"stands", doNothing, CHARACTER_IDLE, CHARACTER_IDLE, doNothing},
        {"dances", dance, CHARACTER_IDLE, DANCE, doNothing},
        {"cheers after a dance", dance, CHARACTER_IDLE, CHARACTER_IDLE,
         [] { AgentViewCharNamedSequence(CREATURE, CHEER, 0, 0); }},
        {"sits down after a dance", dance, FIRST, SITTING_DOWN,
         [] { AgentViewCharStateFlagsQueued(CREATURE, AV_STATE_RESTING); }},
        {"is dead", [] { AgentViewCharStateFlags(CREATURE, AV_STATE_DEAD); }, FIRST, DEAD, doNothing},
    };
    for (const auto& testCase : cases) {
        std::optional<DelayedFile> delayedMoves;
        const auto expectSequence = [&](u32 sequence, const char* when) {
            net.Do([&] {
                const CModel& model = *MdlGet(FindAgent(CREATURE)->Model());
                ASSERT_TRUE(model.IsLoaded());
                EXPECT_EQ(model.primary.sequence->id, sequence) << testCase.name << " " << when;
            });
        };
        Run(SYNC, [&] {
            AgentViewDestroyChar(CREATURE);
            ModelFlushCaches();
            delayedMoves.emplace(MOVES_FILE);
            AgentViewCreateChar(CREATURE, CHAR_DEFINITION_NPC + CREATURE);
        });
        RunFrames(10, SYNC);
        Run(SYNC, testCase.act);
        RunFrames(10, SYNC);
        Run(SYNC, testCase.actAgain);
        RunFrames(100, SYNC);
        expectSequence(testCase.sequenceBefore, "before");
        Run(SYNC, [&] { delayedMoves->Arrive(); });
        RunFrames(10, SYNC);
        expectSequence(testCase.sequenceAfter, "after");
    }
}

// Characters also dance in a form that they took before. Taking a new form ends the dance. Only in their original form
// do they hold the emote's props.
TEST_F(AsyncModelLoadingTest, DancesAsSoonAsModelAppears) {
    constexpr u32 loopsWithProps = 0x11;
    const auto dance = [] { AgentViewCharNamedSequence(CREATURE, SALUTE, loopsWithProps, 0); };
    const auto transform = [] { AgentViewCharSetComposite(CREATURE, CHAR_DEFINITION_NPC + FORM); };
    const struct {
        std::vector<std::function<void()>> actions;
        bool isDancing;
    } cases[] = {{{dance}, true}, {{transform, dance}, true}, {{dance, transform}, false}};
    for (const auto& testCase : cases) {
        std::vector<DelayedFile> files;
        Run(SYNC, [&] {
            AgentViewDestroyChar(CREATURE);
            ModelFlushCaches();
            for (u32 file : {CREATURE_FILE, FORM_FILE})
                files.emplace_back(file);
            AgentViewCreateChar(CREATURE, CHAR_DEFINITION_NPC + CREATURE);
        });
        for (const auto& act : testCase.actions) {
            Run(SYNC, act);
            RunFrames(3, SYNC);
        }
        Run(SYNC, [&] {
            AgentViewCharRestartState(CREATURE);    // as when a cinematic ends
            for (const DelayedFile& file : files)
                file.Arrive();
        });
        RunFrames(3, SYNC);
        net.Do([&] {
            const CModel& model = *MdlGet(FindAgent(CREATURE)->Model());
            EXPECT_EQ(model.primary.sequence->id == SALUTE, testCase.isDancing) << &testCase - cases;
            EXPECT_EQ(DescribeModel(model).find('[') != std::string::npos, &testCase == cases) << &testCase - cases;
        });
    }
}

// Files that are no longer needed don't delay others.
TEST_F(AsyncModelLoadingTest, StopsRequestingFilesNoLongerShown) {
    Run(SYNC, [] {
        constexpr u32 effect = 940'908, prop = AV_FILE_STATE_PROP;
        const DelayedFile delayedProp(prop);
        GhostQueue({.file = effect, .position = Vec3{}});
        AgentViewCharStateFlags(CREATURE, AV_STATE_PROP);
        AgentViewTick(0.1f);
        for (u32 file : {effect, prop})
            EXPECT_TRUE(FileGetPriority(file)) << file;
        AgentViewCharStateFlags(CREATURE, 0);
        for (u32 second = 0; second < 11; ++second)
            AgentViewTick(1);
        ModelFlushCaches();
        for (u32 file : {effect, prop})
            EXPECT_FALSE(FileGetPriority(file)) << file;
    });
}

// Each form has its own size and parts, in whichever order the files arrive.
TEST_F(AsyncModelLoadingTest, FileOrderDoesNotAffectTransformations) {
    constexpr u32 SKELETON_FILE = 940'903, TORSO_FILE = 940'904, LEGS_FILE = 940'905, isComposite = CHAR_COMPOSITE;
    const auto writeModel = [](u32 file, const ModelFile& model) {
        const std::vector<u8> bytes = ModelWrite(model);
        const HandlePtr<HFile> out(FileOpenId(file, ExeFileWrite));
        FileWrite(out.get(), bytes.data(), u32(bytes.size()));
    };
    RunOnServer([&](ServerLink& link) {
        constexpr u32 fullSize = 100 << 24, halfSize = 50 << 24, name = 100'901;
        for (const auto& [agent, size] : {std::pair{CREATURE, halfSize}, {FORM, fullSize}})
            link.Send(MSG_CHARACTER_DEFINITION, agent, SKELETON_FILE, 0, size, 0, isComposite, 0, 5,
                      ServerEncoded(name).c_str());
    });
    RunFrames(5, SYNC);
    net.Do([&] {
        ModelFile skeleton;
        CharacterAddSkeleton(skeleton);
        skeleton.isForParts = true;
        writeModel(SKELETON_FILE, skeleton);
        for (const auto& [file, part] : {std::pair{TORSO_FILE, CharacterPart::Torso}, {LEGS_FILE, CharacterPart::Legs}})
            writeModel(file, {.meshes = CharacterMakePart(part, {}, true), .materials = {{940'011}}});
        CharCliStoreNpcComposites(CREATURE, std::array{TORSO_FILE});
        CharCliStoreNpcComposites(FORM, std::array{TORSO_FILE, LEGS_FILE});
    });
    const auto describe = [] {
        const CModel& model = *MdlGet(FindAgent(CREATURE)->Model());
        const size_t bytes = model.IsLoaded() ? model.geometry->geosets[0].vertices.size() : 0;
        return DescribeModel(model) + StrFormat(" %zu bytes of vertices", bytes);
    };
    std::string originalDescription, formDescription;
    for (const std::vector<u32>& delayedFiles :
         {std::vector<u32>{}, {SKELETON_FILE}, {TORSO_FILE}, {LEGS_FILE, TORSO_FILE}}) {
        std::vector<DelayedFile> files;
        Run(SYNC, [&] {
            AgentViewDestroyChar(CREATURE);
            ModelFlushCaches();
            for (u32 file : delayedFiles)
                files.emplace_back(file);
            AgentViewCreateChar(CREATURE, CHAR_DEFINITION_NPC + CREATURE);
            CharCliSetShownDefinition(CREATURE, FORM);
        });
        for (const DelayedFile& file : files) {
            RunFrames(3, ASYNC);
            Run(ASYNC, [&] { file.Arrive(); });
        }
        RunFrames(60, ASYNC);
        std::string shownForm, shownOriginal;
        net.Do([&] {
            shownForm = describe();
            CharCliSetShownDefinition(CREATURE, 0);
        });
        RunFrames(60, ASYNC);
        net.Do([&] { shownOriginal = describe(); });
        if (delayedFiles.empty()) {
            formDescription = shownForm;
            originalDescription = shownOriginal;
            EXPECT_NE(originalDescription, formDescription);
        }
        EXPECT_EQ(shownForm, formDescription) << delayedFiles.size();
        EXPECT_EQ(shownOriginal, originalDescription) << delayedFiles.size();
    }
}

// None of the files is cached yet.
TEST_F(AsyncModelLoadingTest, ArrowsEffectsAndCharacterPreviewsAppearOnFirstUse) {
    for (Loading loading : {SYNC, ASYNC}) {
        size_t arrowCount = 0, effectCount = 0;
        HandlePtr<HComposite> composite;
        HandlePtr<HModel> model;
        HFrame doll = 0;
        Run(loading, [&] {
            AgentViewDestroyChar(CREATURE);
            ModelFlushCaches();
            AgentViewCreateChar(CREATURE, CHAR_DEFINITION_NPC + CREATURE);
            ProjLaunch(THING_ARROW, {0, 0, -50}, {400, 0, -50}, 0.3f, 0);
            AgentViewPlayFloatingEffect({50, 50, 0}, EFFECT_FLAMES, 100, 0, 0);
            HModel characterModel;
            HComposite characterComposite;
            AgentViewCharGetModels(CREATURE, &characterModel, &characterComposite);
            model.reset(characterModel);
            composite.reset(characterComposite);
            doll = FrameCreate(0, DOLL_SAME_HEIGHT, 0x7778, GmDollProc);
            FrameSetRect(doll, {0, 0}, {200, 200});
            FrameSendMessage(doll, DOLL_SET_COMPOSITE, characterComposite);
        });
        RunFrames(20, loading, [&] {
            std::vector<HGrModel> models;
            ProjCollectModels(models, 0);
            arrowCount = std::max(arrowCount, models.size());
            models.clear();
            GhostCollectModels(models, 0);
            effectCount = std::max(effectCount, models.size());
        });
        EXPECT_EQ(arrowCount, 1u) << loading;
        EXPECT_GE(effectCount, 1u) << loading;
        net.Do([&] {
            EXPECT_NEAR(ModelGetScale(model.get()), 1, 0.01f) << loading;
            FrameDestroy(doll);
        });
    }
}

TEST_F(AsyncModelLoadingTest, LoadsModelsWhileNothingIsDrawn) {
    Run(ASYNC, [] {
        AgentViewDestroyChar(CREATURE);
        ModelFlushCaches();
        AgentViewCreateChar(CREATURE, CHAR_DEFINITION_NPC + CREATURE);
        EXPECT_TRUE(ModelIsLoading(FindAgent(CREATURE)->Model()));
        for (u32 i = 0; i < 5000 && ModelIsLoading(FindAgent(CREATURE)->Model()); ++i) {
            WaitForThreads();
            AgentViewTick(0.02f);
        }
        EXPECT_TRUE(ModelIsLoaded(FindAgent(CREATURE)->Model()));
    });
}

// An action may have to wait for other characters' actions, but only briefly for one whose model is still loading.
TEST_F(AsyncModelLoadingTest, SlowModelDelaysOtherActionsOnlyBriefly) {
    static bool hasRun;
    Run(SYNC, [] {
        MdlGet(FindAgent(CREATURE)->Model())->isComing = true;
        AgentViewCharGesture(CREATURE, SALUTE, 0);
        hasRun = false;
        AgentViewRunAfterActions([] { hasRun = true; });
        for (u32 ms = 0; ms < 4500; ms += 100) {    // actions count as stuck after five seconds
            EXPECT_FALSE(hasRun && ms < 2000);
            AgentViewTick(0.1f);
        }
        EXPECT_TRUE(hasRun);
    });
}

// The doll is also visible in the frame in which its appearance changes.
TEST_F(AsyncModelLoadingTest, DollStaysVisibleWhileAppearanceChanges) {
    HFrame doll = 0;
    const auto setSex = [&](u32 sex) {
        FrameSendMessage(doll, DOLL_SET_APPEARANCE,
                         CharCliPackAppearance(CHAR_PROFESSION, 1) | CharCliPackAppearance(CHAR_SEX, sex));
    };
    const auto isDollVisible = [&] {                // the background is black
        constexpr u32 width = 1024, height = 768, x = 150, aboveGround = 220;       // a point on the chest
        net.Do([] { g_view.framesDrawn = 100; });
        return StageSaveNextFrame(net.Window(), "Doll")[width * (height - aboveGround) + x] != 0xFF000000;
    };
    Run(ASYNC, [&] {
        doll = FrameCreate(g_view.frame, DOLL_SAME_HEIGHT | DOLL_GLOW, 0x7778, GmDollProc);
        FrameSetRect(doll, {0, 0}, {300, 400});
        setSex(0);
    });
    RunFrames(60, ASYNC);
    EXPECT_TRUE(isDollVisible());
    Run(ASYNC, [&] {
        ModelFlushCaches();
        setSex(1);
    });
    for (u32 frame = 0; frame < 8; ++frame)
        EXPECT_TRUE(isDollVisible()) << frame;
}
