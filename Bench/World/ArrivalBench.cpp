#include "Base/rtl/File.h"
#include "Bench/Report.h"
#include "Engine/Agent/AgApi.h"
#include "Game/Client/ChCliPlayer.h"
#include "Game/Client/CharData.h"
#include "Game/Const/ConstColor.h"
#include "Game/Const/ConstSkill.h"
#include "Host/HostThread.h"
#include "Item/ItCli.h"
#include "Practice/ArtPainting.h"
#include "Practice/CharacterFiles.h"
#include "Practice/ModelFile.h"
#include "Practice/ServerAgents.h"
#include "Practice/ServerCodes.h"
#include "Tests/Stage/Watcher.h"
#include "Tests/Ui/Player.h"
#include "Ui/Game/GmView.h"

#include <benchmark/benchmark.h>

#include <ctime>

// How long the client's own thread takes for the longest frame when much is new at once. No pixels are made: what the
// device needs is not in it.

namespace {

constexpr u32 FRAME_MS = 16, REST_MS = 5;         // the rest is for the threads that read
constexpr u32 SKILLS = 1500, FIRST_SKILL = 300, FIRST_ICON = 990'000;       // made up for this

struct Longest {
    explicit Longest(Player& player) : m_window(player.net.Window()) { StageLetTimePass(); }
    void Watch(u32 frames, const std::function<void()>& first = [] {}) {
        for (u32 i = 0; i < frames; ++i) {
            StageMoveClock(FRAME_MS);
            const f64 start = Now();
            if (i == 0)
                first();
            m_window.Run(0);
            ms = std::max(ms, Now() - start);
            HostSleep(REST_MS);
        }
    }
    f64 ms = 0;

private:
    static f64 Now() {
        timespec time;
        clock_gettime(CLOCK_THREAD_CPUTIME_ID, &time);
        return f64(time.tv_sec) * 1e3 + f64(time.tv_nsec) * 1e-6;
    }
    Stage& m_window;
};

void Settles(Player& player) {
    for (u32 i = 0; i < 40; ++i)
        player.net.AdvanceTime(50);
}

// While no frame passes: RunOnServer waits until the client has heard it.
template <typename F>
void Tell(Player& player, F&& what) {
    player.net.server.Do([&] {
        player.net.server.ForEachLink([&](ServerLink& link) {
            if (link.Kind() == ServerKind::Game)
                what(link);
        });
    });
}

void Write(u32 file, u8 stream, const std::vector<u8>& bytes) {
    const HandlePtr<HFile> out(FileOpenInArchive(nullptr, file, stream, ExeFileWrite));
    FileWrite(out.get(), bytes.data(), u32(bytes.size()));
}

void Dress(ServerLink& link, u32 agent, u32 profession) {
    constexpr struct { u32 slot, type; CharacterPart part; } pieces[] = {
        {EQUIP_CHEST, ITEM_TYPE_CHEST, CharacterPart::Torso}, {EQUIP_LEGS, ITEM_TYPE_LEGS, CharacterPart::Legs},
        {EQUIP_BOOTS, ITEM_TYPE_BOOTS, CharacterPart::Feet},  {EQUIP_GLOVES, ITEM_TYPE_GLOVES, CharacterPart::Arms},
    };
    for (const auto& [slot, type, part] : pieces) {
        const u32 item = agent * 16 + slot, dyes = (2 + (agent + slot) % 8) | (2 + agent / 8 % 8) << 4;
        link.Send(MSG_ITEM_WITHOUT_DETAILS, item, CharacterGetArmor(profession, part), type, 1, dyes, ITEM_NO_RECIPE,
                  profession, ITEM_COMPOSITE | ITEM_IS_DYED, 0);
        link.Send(MSG_EQUIPMENT_PIECE, agent, slot, item);
    }
}

void PlayersArrive(benchmark::State& state) {
    const u32 count = u32(state.range(0));
    Player player;
    player.EnterWorld(SERVER_TOWN);
    Settles(player);
    Longest longest(player);
    for (auto _ : state) {
        // In one go, as whoever enters a full place meets them
        Tell(player, [&](ServerLink& link) {
            for (u32 i = 0; i < count; ++i) {
                const u32 number = 100 + i, agent = 1000 + i;
                const u32 look =
                    CharCliPackAppearance(CHAR_PROFESSION, 1 + i % 6) | CharCliPackAppearance(CHAR_SEX, i & 1) |
                    CharCliPackAppearance(CHAR_SKIN_COLOR, i % 20) | CharCliPackAppearance(CHAR_HAIR_COLOR, i / 2 % 20);
                const std::u16string name =
                    u"Guest " + std::u16string(1, char16_t(u'A' + i % 26)) + char16_t(u'a' + i / 26);
                link.Send(88, number, name.c_str());
                link.Send(89, number, agent, look, 0, 0, 0, name.c_str());
                ServerAddAgent(link, agent, AG_CHARACTER, CHAR_DEFINITION_PLAYER + number,
                               {f32(i % 16) * 60 - 450, f32(i / 16) * 60 + 100}, SERVER_PLAYER_GROUP);
                Dress(link, agent, 1 + i % 6);
            }
        });
        longest.Watch(300);
    }
    StageSaveNextFrame(player.net.Window(), "Bench-players");
    state.counters["ms"] = longest.ms;
}
BENCHMARK(PlayersArrive)->Arg(64)->Arg(200)->Iterations(1)->Unit(benchmark::kMillisecond);

// One that the client has not seen yet: 20,000 triangles, 100 bones, 200 sequences.
ModelFile MakeGiant() {
    constexpr u32 BONES = 100, SEQUENCES = 200, side = 50, MESHES = 4;
    ModelFile model;
    model.materials = {{900'001}};
    for (u32 i = 0; i < BONES; ++i)
        model.bones.push_back({{0, 0, -f32(i)}, i ? s32((i - 1) / 2) : -1});
    for (u32 id = 1; id <= SEQUENCES; ++id) {
        ModelSequence& sequence = model.sequences.emplace_back(ModelSequence{id * 1000, 1, {}, {}});
        for (u32 pose = 0; pose < 4; ++pose) {
            auto& bones = sequence.poses.emplace_back(BONES);
            for (u32 bone = 0; bone < BONES; ++bone)
                bones[bone] = {{0, f32(pose), 0}, {0.01f * f32((bone * 7 + id + pose) % 30), 0, 0}};
        }
    }
    for (u32 part = 0; part < MESHES; ++part) {
        ModelMesh& mesh = model.meshes.emplace_back();
        for (u32 y = 0; y <= side; ++y)
            for (u32 x = 0; x <= side; ++x) {
                const f32 turn = TURN * f32(x) / side, bulge = 12 + 3 * std::sin(turn * 5 + f32(y));
                const Vec3 out = {std::cos(turn), std::sin(turn), 0};
                mesh.vertices.push_back({out * bulge + Vec3{0, 0, -f32(part * 18) - 18 * f32(y) / side},
                                         part * 25 + y / 2 % 25, out, {f32(x) / side, f32(y) / side}});
            }
        for (u32 y = 0; y < side; ++y)
            for (u32 x = 0; x < side; ++x) {
                const u16 a = u16(y * (side + 1) + x), b = a + 1, c = u16(a + side + 1), d = c + 1;
                mesh.indices.insert(mesh.indices.end(), {a, b, c, b, d, c});
            }
    }
    return model;
}

void NewKindOfFigure(benchmark::State& state) {
    constexpr u32 FILE = 989'000, name = 9130;
    const bool isPacked = state.range(0);
    const ModelFile giant = MakeGiant();
    const std::vector<u8> bytes = isPacked ? ModelWritePacked(giant) : ModelWrite(giant);
    Player player;
    player.EnterWorld(SERVER_TOWN);
    player.net.Do([&] { Write(FILE, isPacked ? 0 : 2, bytes); });
    Settles(player);
    Longest longest(player);
    for (auto _ : state) {
        Tell(player, [&](ServerLink& link) { ServerAddCharacter(link, {500, name, FILE, {0, 200}, 0}); });
        longest.Watch(400);
    }
    StageSaveNextFrame(player.net.Window(), isPacked ? "Bench-figure-packed" : "Bench-figure");
    state.counters["ms"] = longest.ms;
    state.counters["MB"] = f64(bytes.size()) / 1e6;
}
BENCHMARK(NewKindOfFigure)->Arg(0)->Arg(1)->ArgName("packed")->Iterations(1)->Unit(benchmark::kMillisecond);

void SkillWindowOpens(benchmark::State& state) {
    Player player;
    player.EnterWorld(SERVER_TOWN);
    player.net.Do([] {
        for (u32 i = 0; i < SKILLS; ++i) {
            ArtCanvas icon(64, 64);
            icon.Fill(ArtRgb(i * 7919 & 0xFFFFFF),
                      [&](f32 x, f32 y) { return std::hypot(x - 32, y - 32) - 16 - f32(i % 16); });
            Write(FIRST_ICON + i, 0, ArtCompressIcon(icon));
        }
    });
    player.RunOnServer([&](ServerLink& link) {
        std::vector<u32> known((FIRST_SKILL + SKILLS) / 32 + 1);
        for (u32 skill = FIRST_SKILL; skill < FIRST_SKILL + SKILLS; ++skill)
            known[skill / 32] |= 1u << skill % 32;
        std::vector<MsgArg> words = {220u, u32(known.size()), MsgToArg(known.data())};
        link.SendArgs(words);
    });
    Settles(player);
    Longest longest(player);
    for (auto _ : state)
        longest.Watch(300, [&] { player.net.Do([] { GmViewOpenWindow(GM_WINDOW_DECK_BUILDER); }); });
    StageSaveNextFrame(player.net.Window(), "Bench-skills");
    state.counters["ms"] = longest.ms;
}
BENCHMARK(SkillWindowOpens)->Iterations(1)->Unit(benchmark::kMillisecond);

void QuestLogOpens(benchmark::State& state) {
    constexpr u32 quests = 300, first = 1000, name = 9130;
    Player player;
    player.EnterWorld(SERVER_TOWN);
    player.RunOnServer([&](ServerLink& link) {
        for (u32 i = 0; i < quests; ++i)
            link.Send(73, first + i, 0.0f, 0.0f, 0, SERVER_MEADOW, 0, ServerCoded(name + i % 20).c_str(),
                      ServerCoded(name + i).c_str(), ServerCoded(name).c_str(), SERVER_MEADOW);
    });
    Settles(player);
    Longest longest(player);
    for (auto _ : state)
        longest.Watch(120, [&] { player.net.Do([] { GmViewOpenWindow(GM_WINDOW_QUESTS); }); });
    StageSaveNextFrame(player.net.Window(), "Bench-quests");
    state.counters["ms"] = longest.ms;
}
BENCHMARK(QuestLogOpens)->Iterations(1)->Unit(benchmark::kMillisecond);

}  // namespace

// In place of the game's: with many more skills, each with an icon of its own.
decltype(ConstSkillGet) RealSkillGet asm("__real__Z13ConstSkillGetj"), ManySkillGet asm("__wrap__Z13ConstSkillGetj");
const SkillRecord& ManySkillGet(u32 skill) {
    static const std::vector<SkillRecord> made = [] {
        std::vector<SkillRecord> skills(SKILLS, RealSkillGet(1));
        for (u32 i = 0; i < SKILLS; ++i) {
            skills[i].attribute = SkillRecord().attribute;        // whose group is open
            skills[i].iconFile = FIRST_ICON + i;
        }
        return skills;
    }();
    const SkillRecord& known = RealSkillGet(skill);
    return skill - FIRST_SKILL < SKILLS && !known.iconFile ? made[skill - FIRST_SKILL] : known;
}
