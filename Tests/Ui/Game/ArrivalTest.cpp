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
#include "Practice/Character.h"
#include "Practice/CharacterMotion.h"
#include "Practice/ServerAgents.h"
#include "Practice/ServerCodes.h"
#include "Practice/Things.h"
#include "Tests/Base/rtl/DelayedFile.h"
#include "Tests/WaitForThreads.h"
#include "Tests/Stage/Watcher.h"
#include "Tests/Ui/Player.h"
#include "Ui/Game/GmViewInt.h"
#include "Ui/Game/Item/GmDoll.h"

// Files of models that nobody in view has are read on the side, while the figure is there already. Whatever it is told
// meanwhile has to show on it afterwards as it does when its model is read at once.

using namespace IAgentView;

namespace {

constexpr u32 CREATURE = 901, PERSON = 902, CHEST = 903, BAG = 904, FORM = 905;
constexpr u32 SWORD = 9001;
constexpr u32 PERSON_DEFINITION = CHAR_DEFINITION_PLAYER + 7;
constexpr u32 CREATURE_FILE = 940'901, FORM_FILE = 940'902;    // that nobody else has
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

// What one sees of a model: its size, what it plays, its effects, and what hangs from it.
std::string LookOf(const CModel& model) {
    if (!model.IsLoaded())
        return "nothing";
    std::string look = StrFormat("%08x scale %g", model.primary.sequence->id, model.scale);
    for (u32 i = 0; i < std::size(model.effects) && model.effects[i]; ++i)
        look += StrFormat(" effect %u", model.effects[i]);
    for (const MdlLocationState& location : model.locations)
        for (const CModel* child : location.children)
            look += " [" + std::to_string(FileNameToId(child->definition->name.c_str())) + " " + LookOf(*child) + "]";
    return look;
}

class Arrivals : public testing::Test {
protected:
    Arrivals() {
        player.EnterWorld();
        player.net.Do([] {
            const std::vector<u8> creature = ModelWrite(MakeCreature());
            for (u32 file : {CREATURE_FILE, FORM_FILE}) {
                const HandlePtr<HFile> out(FileOpenInArchive(nullptr, file, MDL_STREAM_BLOATED_MODEL, ExeFileWrite));
                FileWrite(out.get(), creature.data(), u32(creature.size()));
            }
            ItCliOnItem(SWORD, THING_SWORD, WEAPON_SWORD, 0, 57400, ITEM_NO_RECIPE, 0, 0, 1);
            GdCliOnDefinition(77, THING_CHEST, 0x2, 100, TextEncodePlain(u"Chest"));
        });
        player.RunOnServer([&](ServerLink& link) {
            constexpr u32 otherSex = 0x100001, halfSize = 50 << 24, name = 100'901;
            for (const auto& [agent, file] : {std::pair{CREATURE, CREATURE_FILE}, {FORM, FORM_FILE}})
                link.Send(MSG_CHARACTER, agent, file, 0, halfSize, 0, CHAR_LEAVES_CORPSE, 0, 5,
                          ServerCoded(name).c_str());
            link.Send(MSG_PLAYER_NAME, 7, u"Bea");
            link.Send(MSG_PLAYER, 7, PERSON, otherSex, 0, 0, 0, u"Bea");
            ServerAddAgent(link, CREATURE, AG_CHARACTER, CHAR_DEFINITION_NPC + CREATURE, {75, 60}, SERVER_FOE_GROUP);
            ServerAddAgent(link, PERSON, AG_CHARACTER, PERSON_DEFINITION, {-60, 90}, SERVER_PLAYER_GROUP);
            ServerAddAgent(link, CHEST, AG_GADGET, 77, {-110, 60}, 0);
            ServerAddAgent(link, BAG, AG_GADGET, 77, {-130, 60}, 0);
        });
        Frames(5, false);
    }

    // All models are read at once, or aside.
    void Do(bool aside, const std::function<void()>& what) {
        player.net.Do([&] {
            g_view.framesDrawn = aside ? 100 : 0;
            ModelEnableAsyncLoading(aside);
            what();
        });
    }
    void Frames(u32 count, bool aside, const std::function<void()>& look = [] {}) {
        for (u32 i = 0; i < count; ++i) {
            Do(aside, [] {});
            player.net.AdvanceTime(20);
            player.net.Do(look);
        }
    }

    Player player;
};

}  // namespace

TEST_F(Arrivals, ShowWhatTheyWereToldMeanwhile) {
    constexpr u32 everybody[] = {CREATURE, PERSON, CHEST, BAG};
    const auto leave = [] {
        for (u32 agent : {CREATURE, PERSON})
            AgentViewDestroyChar(agent);
        for (u32 agent : {CHEST, BAG})
            AgentViewDestroyGadget(agent);
        ModelFlushCaches();
    };
    const auto come = [] {
        AgentViewCreateChar(CREATURE, CHAR_DEFINITION_NPC + CREATURE);
        AgentViewCreatePlayerChar(PERSON, PERSON_DEFINITION, 7);
        AgentViewCreateGadget(CHEST, {THING_CHEST, 2, 100});
        AgentViewCreateGadget(BAG, {THING_BAG, 2, 100});        // has one sequence only
    };
    struct {
        const char* name;
        void (*tell)(u32 agent);
        bool isBefore = false;
    } told[] = {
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
    for (const auto& [name, tell, isBefore] : told) {
        std::map<u32, std::vector<std::string>> seen[2];
        for (bool aside : {false, true}) {
            Do(aside, [&] {
                leave();
                const HandlePtr<HModel> known(ModelCreate(FileIdToName(THING_GATHERING), {}, 0));
                if (!isBefore)
                    come();
                std::ranges::for_each(everybody, tell);
                if (isBefore)
                    come();
            });
            Frames(75, aside, [&] {
                for (u32 agent : everybody) {
                    const CAgent& view = *FindAgent(agent);
                    const CModel& model = *MdlGet(view.Model());
                    const std::string look =
                        LookOf(model) + StrFormat(" %g high, %x", view.Height(), model.primary.flags);
                    std::vector<std::string>& looks = seen[aside][agent];
                    if (view.drawn.count && model.IsLoaded() && (looks.empty() || looks.back() != look))
                        looks.push_back(look);
                }
            });
            player.net.Do([] {
                AgentViewSetHighlightTarget(0);
                for (u32 agent : {CREATURE, PERSON})
                    AgentViewCharStateFlags(agent, 0);
            });
        }
        for (u32 agent : everybody)
            EXPECT_EQ(seen[true][agent], seen[false][agent]) << agent << ": " << name;
    }
}

// What somebody does when further animations come goes on; what he couldn't do until then begins.
TEST_F(Arrivals, DoWhatTheyWereToldOnceTheirAnimationsCome) {
    constexpr u32 BORROWER_FILE = 940'906, MOVES_FILE = 940'907, fullSize = 100 << 24, name = 100'901;
    constexpr u32 DANCE = 0x31939CBB, DEAD = SeqAppendLetter(0x30213BC4, 'u'), FIRST = 0, loops = 0x10;
    constexpr u32 SITTING_DOWN = SeqAppendLetter(0x300025FB, 'u'), CHEER = 0x3730E013;
    const auto add = [](u32 file, ModelFile model, bool basic) {
        std::erase_if(model.sequences, [=](const ModelSequence& s) { return CharacterIsBasic(s.id) != basic; });
        const std::vector<u8> bytes = ModelWritePacked(model);
        FileWrite(HandlePtr<HFile>(FileOpenId(file, ExeFileWrite)).get(), bytes.data(), u32(bytes.size()));
    };
    player.RunOnServer([&](ServerLink& link) {
        link.Send(MSG_CHARACTER, CREATURE, BORROWER_FILE, 0, fullSize, 0, CHAR_LEAVES_CORPSE, 0, 5,
                  ServerCoded(name).c_str());
    });
    Frames(5, false);
    player.net.Do([&] {
        ModelFile creature = MakeCreature();
        add(MOVES_FILE, creature, false);
        creature.animations = {MOVES_FILE};
        add(BORROWER_FILE, creature, true);
    });
    const auto nothing = [] {};
    const auto dance = [] { AgentViewCharNamedSequence(CREATURE, DANCE, loops, 0); };
    const struct {
        const char* name;
        std::function<void()> tell;
        u32 before, after;
        std::function<void()> then;
    } cases[] = {
        {"stands", nothing, CHARACTER_IDLE, CHARACTER_IDLE, nothing},
        {"dances", dance, CHARACTER_IDLE, DANCE, nothing},
        {"cheers after a dance", dance, CHARACTER_IDLE, CHARACTER_IDLE,
         [] { AgentViewCharNamedSequence(CREATURE, CHEER, 0, 0); }},
        {"sits down after a dance", dance, FIRST, SITTING_DOWN,
         [] { AgentViewCharStateFlagsQueued(CREATURE, AV_STATE_RESTING); }},
        {"is dead", [] { AgentViewCharStateFlags(CREATURE, AV_STATE_DEAD); }, FIRST, DEAD, nothing},
    };
    for (const auto& c : cases) {
        std::optional<DelayedFile> moves;
        const auto expect = [&](u32 sequence, const char* when) {
            player.net.Do([&] {
                const CModel& model = *MdlGet(FindAgent(CREATURE)->Model());
                ASSERT_TRUE(model.IsLoaded());
                EXPECT_EQ(model.primary.sequence->id, sequence) << c.name << " " << when;
            });
        };
        Do(false, [&] {
            AgentViewDestroyChar(CREATURE);
            ModelFlushCaches();
            moves.emplace(MOVES_FILE);
            AgentViewCreateChar(CREATURE, CHAR_DEFINITION_NPC + CREATURE);
        });
        Frames(10, false);
        Do(false, c.tell);
        Frames(10, false);
        Do(false, c.then);
        Frames(100, false);
        expect(c.before, "before");
        Do(false, [&] { moves->Arrive(); });
        Frames(10, false);
        expect(c.after, "after");
    }
}

// Also in a form that they have taken before; a new one ends what they did. In their own they hold what belongs to it.
TEST_F(Arrivals, DanceAsSoonAsTheyAreSeen) {
    constexpr u32 loopsWithProps = 0x11;
    const auto dance = [] { AgentViewCharNamedSequence(CREATURE, SALUTE, loopsWithProps, 0); };
    const auto change = [] { AgentViewCharSetComposite(CREATURE, CHAR_DEFINITION_NPC + FORM); };
    const struct {
        std::vector<std::function<void()>> told;
        bool dances;
    } cases[] = {{{dance}, true}, {{change, dance}, true}, {{dance, change}, false}};
    for (const auto& c : cases) {
        std::vector<DelayedFile> files;
        Do(false, [&] {
            AgentViewDestroyChar(CREATURE);
            ModelFlushCaches();
            for (u32 file : {CREATURE_FILE, FORM_FILE})
                files.emplace_back(file);
            AgentViewCreateChar(CREATURE, CHAR_DEFINITION_NPC + CREATURE);
        });
        for (const auto& tell : c.told) {
            Do(false, tell);
            Frames(3, false);
        }
        Do(false, [&] {
            AgentViewCharRestartState(CREATURE);   // as at a cinematic's end: it ends what that has begun
            for (const DelayedFile& file : files)
                file.Arrive();
        });
        Frames(3, false);
        player.net.Do([&] {
            const CModel& model = *MdlGet(FindAgent(CREATURE)->Model());
            EXPECT_EQ(model.primary.sequence->id == SALUTE, c.dances) << &c - cases;
            EXPECT_EQ(LookOf(model).find('[') != std::string::npos, &c == cases) << &c - cases;
        });
    }
}

// The download of what nobody would see any more holds up nothing.
TEST_F(Arrivals, NobodyWaitsForWhatIsNotShownAnyMore) {
    Do(false, [] {
        constexpr u32 effect = 940'908, prop = AV_FILE_STATE_PROP;
        const DelayedFile late(prop);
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

// Each has its own size and pieces, whichever file comes when.
TEST_F(Arrivals, AFormLeavesNothingBehind) {
    constexpr u32 SKELETON_FILE = 940'903, TORSO_FILE = 940'904, LEGS_FILE = 940'905, madeOfPieces = CHAR_COMPOSITE;
    const auto add = [](u32 file, const ModelFile& model) {
        const std::vector<u8> bytes = ModelWrite(model);
        const HandlePtr<HFile> out(FileOpenInArchive(nullptr, file, MDL_STREAM_BLOATED_MODEL, ExeFileWrite));
        FileWrite(out.get(), bytes.data(), u32(bytes.size()));
    };
    player.RunOnServer([&](ServerLink& link) {
        constexpr u32 fullSize = 100 << 24, halfSize = 50 << 24, name = 100'901;
        for (const auto& [agent, size] : {std::pair{CREATURE, halfSize}, {FORM, fullSize}})
            link.Send(MSG_CHARACTER, agent, SKELETON_FILE, 0, size, 0, madeOfPieces, 0, 5, ServerCoded(name).c_str());
    });
    Frames(5, false);
    player.net.Do([&] {
        ModelFile skeleton;
        CharacterAddSkeleton(skeleton);
        skeleton.isForParts = true;
        add(SKELETON_FILE, skeleton);
        for (const auto& [file, part] : {std::pair{TORSO_FILE, CharacterPart::Torso}, {LEGS_FILE, CharacterPart::Legs}})
            add(file, {.meshes = CharacterMakePart(part, {}, true), .materials = {{940'011}}});
        CharCliStoreNpcComposites(CREATURE, std::array{TORSO_FILE});
        CharCliStoreNpcComposites(FORM, std::array{TORSO_FILE, LEGS_FILE});
    });
    const auto look = [] {
        const CModel& model = *MdlGet(FindAgent(CREATURE)->Model());
        const size_t bytes = model.IsLoaded() ? model.geometry->geosets[0].vertices.size() : 0;
        return LookOf(model) + StrFormat(" %zu bytes of vertices", bytes);
    };
    std::string own, form;
    for (const std::vector<u32>& late : {std::vector<u32>{}, {SKELETON_FILE}, {TORSO_FILE}, {LEGS_FILE, TORSO_FILE}}) {
        std::vector<DelayedFile> files;
        Do(false, [&] {
            AgentViewDestroyChar(CREATURE);
            ModelFlushCaches();
            for (u32 file : late)
                files.emplace_back(file);
            AgentViewCreateChar(CREATURE, CHAR_DEFINITION_NPC + CREATURE);
            CharCliSetShownDefinition(CREATURE, FORM);
        });
        for (const DelayedFile& file : files) {
            Frames(3, true);
            Do(true, [&] { file.Arrive(); });
        }
        Frames(60, true);
        std::string seen[2];
        player.net.Do([&] {
            seen[0] = look();
            CharCliSetShownDefinition(CREATURE, 0);
        });
        Frames(60, true);
        player.net.Do([&] { seen[1] = look(); });
        if (late.empty()) {
            form = seen[0];
            own = seen[1];
            EXPECT_NE(own, form);
        }
        EXPECT_EQ(seen[0], form) << late.size();
        EXPECT_EQ(seen[1], own) << late.size();
    }
}

// The first of its kind
TEST_F(Arrivals, ArrowsEffectsAndDollsAreSeen) {
    for (bool aside : {false, true}) {
        size_t arrows = 0, effects = 0;
        HandlePtr<HComposite> composite;
        HandlePtr<HModel> model;
        HFrame doll = 0;
        Do(aside, [&] {
            AgentViewDestroyChar(CREATURE);
            ModelFlushCaches();
            AgentViewCreateChar(CREATURE, CHAR_DEFINITION_NPC + CREATURE);
            ProjLaunch(THING_ARROW, {0, 0, -50}, {400, 0, -50}, 0.3f, 0);
            AgentViewPlayFloatingEffect({50, 50, 0}, EFFECT_FLAMES, 100, 0, 0);
            HModel shown;
            HComposite look;
            AgentViewCharGetModels(CREATURE, &shown, &look);
            model.reset(shown);
            composite.reset(look);
            doll = FrameCreate(0, DOLL_SAME_HEIGHT, 0x7778, GmDollProc);
            FrameSetRect(doll, {0, 0}, {200, 200});
            FrameSendMessage(doll, DOLL_SET_COMPOSITE, look);
        });
        Frames(20, aside, [&] {
            std::vector<HGrModel> models;
            ProjCollectModels(models, 0);
            arrows = std::max(arrows, models.size());
            models.clear();
            GhostCollectModels(models, 0);
            effects = std::max(effects, models.size());
        });
        EXPECT_EQ(arrows, 1u) << aside;
        EXPECT_GE(effects, 1u) << aside;
        player.net.Do([&] {
            EXPECT_NEAR(ModelGetScale(model.get()), 1, 0.01f) << aside;
            FrameDestroy(doll);
        });
    }
}

TEST_F(Arrivals, AreReadWhileNothingIsDrawn) {
    Do(true, [] {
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

// What one figure does may have to wait for another's.
TEST_F(Arrivals, AModelThatTakesLongHoldsNobodyUp) {
    static bool hasRun;
    Do(false, [] {
        MdlGet(FindAgent(CREATURE)->Model())->isComing = true;
        AgentViewCharGesture(CREATURE, SALUTE, 0);
        hasRun = false;
        AgentViewRunAfterActions([] { hasRun = true; });
        for (u32 ms = 0; ms < 4500; ms += 100) {       // after five seconds it counts as a congestion
            EXPECT_FALSE(hasRun && ms < 2000);
            AgentViewTick(0.1f);
        }
        EXPECT_TRUE(hasRun);
    });
}

// Also in the moment in which it becomes another one
TEST_F(Arrivals, ADollIsAlwaysThere) {
    HFrame doll = 0;
    const auto wear = [&](u32 sex) {
        FrameSendMessage(doll, DOLL_SET_APPEARANCE,
                         CharCliPackAppearance(CHAR_PROFESSION, 1) | CharCliPackAppearance(CHAR_SEX, sex));
    };
    const auto isThere = [&] {
        constexpr u32 width = 1024, height = 768, x = 150, aboveGround = 220;       // its chest
        player.net.Do([] { g_view.framesDrawn = 100; });
        return StageSaveNextFrame(player.net.Window(), "Doll")[width * (height - aboveGround) + x] != 0xFF000000;
    };
    Do(true, [&] {
        doll = FrameCreate(g_view.frame, DOLL_SAME_HEIGHT | DOLL_GLOW, 0x7778, GmDollProc);       // before black
        FrameSetRect(doll, {0, 0}, {300, 400});
        wear(0);
    });
    Frames(60, true);
    EXPECT_TRUE(isThere());
    Do(true, [&] {
        ModelFlushCaches();
        wear(1);
    });
    for (u32 frame = 0; frame < 8; ++frame)
        EXPECT_TRUE(isThere()) << frame;
}
