/*
 * Confronts a client in the town with many players, a large model, or a window full of skills or
 * quests, and reports its longest frame as the counter "ms". Each benchmark prepares its data and
 * calls WaitForLoading before it creates a FrameTimer, so that the preparation isn't measured. The
 * trigger is either sent just before the first timed frame or passed to RunFrames as its action.
 * Many more frames follow, because files that other threads read have their effect later.
 * OpenSkillWindow also depends on GetSkill, which supplies the records of its skills.
 */
#include "Base/rtl/File.h"
#include "Bench/Report.h"
#include "Engine/Agent/AgApi.h"
#include "Engine/Model/MdlBloat.h"
#include "Engine/Model/MdlLoad.h"
#include "Game/Client/ChCliPlayer.h"
#include "Game/Client/CharData.h"
#include "Game/Const/ConstColor.h"
#include "Game/Const/ConstSkill.h"
#include "Host/HostThread.h"
#include "Item/ItCli.h"
#include "Net/Conn/MsgNames.h"
#include "Practice/ArtPainting.h"
#include "Practice/CharacterFiles.h"
#include "Practice/ModelFile.h"
#include "Practice/ServerAgents.h"
#include "Tests/Stage/Watcher.h"
#include "Tests/Ui/Player.h"
#include "Ui/Game/GmView.h"

#include <benchmark/benchmark.h>

#include <ctime>

// Measures the longest frame after many new things have appeared at the same time. Only the processor time of the
// client's main thread counts. No pixels are drawn, so the time that the graphics device needs isn't included.

namespace {

constexpr u32 FRAME_MS = 16, PAUSE_MS = 5;        // the pause is for the threads that read files
constexpr u32 NEW_SKILL_COUNT = 1500, FIRST_NEW_SKILL = 300, FIRST_NEW_ICON = 990'000;

class FrameTimer {
public:
    explicit FrameTimer(Player& player) : m_window(player.net.Window()) { StageLetTimePass(); }

    // Runs frames. The first one includes the given action.
    void RunFrames(u32 count, const std::function<void()>& action = [] {}) {
        for (u32 i = 0; i < count; ++i) {
            StageMoveClock(FRAME_MS);
            // Read before the action, so that the cost of opening a window counts as part of the
            // first frame.
            const f64 start = GetThreadMs();
            if (i == 0)
                action();
            m_window.Run(0);
            m_longestMs = std::max(m_longestMs, GetThreadMs() - start);
            // Sleeps after the frame has been measured. 300 frames move the client's clock by 4800
            // ms but pause for only 1500 ms of real time.
            HostSleep(PAUSE_MS);
        }
    }
    f64 LongestMs() const { return m_longestMs; }

private:
    static f64 GetThreadMs() {
        timespec time;
        clock_gettime(CLOCK_THREAD_CPUTIME_ID, &time);
        return f64(time.tv_sec) * 1e3 + f64(time.tv_nsec) * 1e-6;
    }

    Stage& m_window;
    f64 m_longestMs = 0;
};

// Advances by a fixed 40 * 50 = 2000 ms instead of checking for completion, so slower content
// would need more steps.
void WaitForLoading(Player& player) {
    for (u32 i = 0; i < 40; ++i)
        player.net.AdvanceTime(50);
}

// Sends messages from the game server without running frames. RunOnServer would wait until the client has handled them.
template <typename F>
void SendBetweenFrames(Player& player, F&& sendMessages) {
    // The client handles these messages in the next frame that runs, so their cost falls into the
    // measurement.
    player.net.server.Do([&] {
        player.net.server.ForEachLink([&](ServerLink& link) {
            if (link.Kind() == ServerKind::Game)
                sendMessages(link);
        });
    });
}

void WriteFile(u32 fileId, u8 stream, const std::vector<u8>& bytes) {
    const HandlePtr<HFile> file(FileOpenInArchive(nullptr, fileId, stream, ExeFileWrite));
    FileWrite(file.get(), bytes.data(), u32(bytes.size()));
}

void SendArmor(ServerLink& link, u32 agent, u32 profession) {
    constexpr struct { u32 slot, type; CharacterPart part; } pieces[] = {
        {EQUIP_CHEST, ITEM_TYPE_CHEST, CharacterPart::Torso}, {EQUIP_LEGS, ITEM_TYPE_LEGS, CharacterPart::Legs},
        {EQUIP_BOOTS, ITEM_TYPE_BOOTS, CharacterPart::Feet},  {EQUIP_GLOVES, ITEM_TYPE_GLOVES, CharacterPart::Arms},
    };
    for (const auto& [slot, type, part] : pieces) {
        // Item numbers stay unique while slots are below 16: agent 1000 has 16000 to 16015, and
        // agent 1001 starts at 16016.
        const u32 item = agent * 16 + slot;
        // Both dyes are between 2 and 9 and take four bits each. Agent 1000 with slot 3 gets 2 + 3
        // = 5 and 2 + 5 = 7, packed as 0x75.
        const u32 firstDye = 2 + (agent + slot) % 8, secondDye = 2 + agent / 8 % 8, dyes = firstDye | secondDye << 4;
        link.Send(MSG_ITEM_WITHOUT_DETAILS, item, CharacterGetArmor(profession, part), type, 1, dyes, ITEM_NO_RECIPE,
                  profession, ITEM_COMPOSITE | ITEM_IS_DYED, 0);
        // The item must be sent first, because this message refers to it only by its number.
        link.Send(MSG_EQUIPMENT_PIECE, agent, slot, item);
    }
}

void NewPlayers(benchmark::State& state) {
    const u32 count = u32(state.range(0));
    Player player;
    player.EnterWorld(SERVER_TOWN);
    WaitForLoading(player);
    FrameTimer timer(player);
    for (auto _ : state) {
        // All players appear at once, as when this one enters a crowded outpost.
        SendBetweenFrames(player, [&](ServerLink& link) {
            for (u32 i = 0; i < count; ++i) {
                const u32 number = 100 + i, agent = 1000 + i;
                // The profession must match the one passed to SendArmor below. For i = 7 it is 2,
                // with sex 1, skin color 7 and hair color 3.
                const u32 appearance =
                    CharCliPackAppearance(CHAR_PROFESSION, 1 + i % 6) | CharCliPackAppearance(CHAR_SEX, i & 1) |
                    CharCliPackAppearance(CHAR_SKIN_COLOR, i % 20) | CharCliPackAppearance(CHAR_HAIR_COLOR, i / 2 % 20);
                // Two letters keep the names distinct for up to 676 players: i = 30 gives "Guest
                // Eb".
                const std::u16string name =
                    u"Guest " + std::u16string(1, char16_t(u'A' + i % 26)) + char16_t(u'a' + i / 26);
                link.Send(MSG_PLAYER_NAME, number, name.c_str());
                link.Send(MSG_PLAYER, number, agent, appearance, 0, 0, 0, name.c_str());
                // Rows of 16, with 60 between neighbours: i = 17 stands at (-390, 160).
                ServerAddAgent(link, agent, AG_CHARACTER, CHAR_DEFINITION_PLAYER + number,
                               {f32(i % 16) * 60 - 450, f32(i / 16) * 60 + 100}, SERVER_PLAYER_GROUP);
                SendArmor(link, agent, 1 + i % 6);
            }
        });
        timer.RunFrames(300);
    }
    StageSaveNextFrame(player.net.Window(), "Bench-players");
    state.counters["ms"] = timer.LongestMs();
}
// One iteration only, since the same players wouldn't be new to the client a second time.
BENCHMARK(NewPlayers)->Arg(64)->Arg(200)->Iterations(1)->Unit(benchmark::kMillisecond);

// Returns a large model with 20,000 triangles, 100 bones and 200 sequences.
ModelFile MakeLargeModel() {
    // Each mesh is a grid of 50 * 50 squares with two triangles each, so four meshes give 20,000.
    constexpr u32 boneCount = 100, sequenceCount = 200, meshCount = 4, side = 50;
    ModelFile model;
    model.materials = {{900'001}};
    // The bones form a binary tree in which parents precede their children: bones 5 and 6 hang
    // from bone 2, and bone 0 has no parent.
    for (u32 i = 0; i < boneCount; ++i)
        model.bones.push_back({{0, 0, -f32(i)}, i ? s32((i - 1) / 2) : -1});
    for (u32 id = 1; id <= sequenceCount; ++id) {
        ModelSequence& sequence = model.sequences.emplace_back(ModelSequence{id * 1000, 1, {}, {}});
        for (u32 pose = 0; pose < 4; ++pose) {
            auto& bones = sequence.poses.emplace_back(boneCount);
            for (u32 bone = 0; bone < boneCount; ++bone)
                bones[bone] = {{0, f32(pose), 0}, {0.01f * f32((bone * 7 + id + pose) % 30), 0, 0}};
        }
    }
    for (u32 part = 0; part < meshCount; ++part) {
        ModelMesh& mesh = model.meshes.emplace_back();
        // Both loops include the end, which gives 51 * 51 = 2601 vertices. The last column has its
        // own vertices because its texture coordinate is 1 where the first column has 0.
        for (u32 y = 0; y <= side; ++y)
            for (u32 x = 0; x <= side; ++x) {
                const f32 angle = TURN * f32(x) / side, radius = 12 + 3 * std::sin(angle * 5 + f32(y));
                const Vec3 normal = {std::cos(angle), std::sin(angle), 0};
                // Each part has 25 bones of its own: part 2 at y = 30 uses 50 + 15 = 65. Without
                // the remainder, part 3 at y = 50 would use bone 100, which doesn't exist.
                mesh.vertices.push_back({normal * radius + Vec3{0, 0, -f32(part * 18) - 18 * f32(y) / side},
                                         part * 25 + y / 2 % 25, normal, {f32(x) / side, f32(y) / side}});
            }
        for (u32 y = 0; y < side; ++y)
            for (u32 x = 0; x < side; ++x) {
                // A row has 51 vertices, so x = 3, y = 2 gives 105, 106, 156 and 157. The highest
                // index, 2600, fits into 16 bits.
                const u16 left = u16(y * (side + 1) + x), right = left + 1;
                const u16 nextLeft = u16(left + side + 1), nextRight = nextLeft + 1;
                mesh.indices.insert(mesh.indices.end(), {left, right, nextLeft, right, nextRight, nextLeft});
            }
    }
    return model;
}

void NewCharacterModel(benchmark::State& state) {
    constexpr u32 fileId = 989'000, name = 9130;
    const bool isPacked = state.range(0);
    const std::vector<u8> bytes = ModelWrite(MakeLargeModel());
    Player player;
    player.EnterWorld(SERVER_TOWN);
    player.net.Do([&] {
        // The packed stream is written in both cases. Without "packed", MdlBloat runs here as
        // well, before the timer exists, so that its cost isn't measured.
        WriteFile(fileId, MDL_STREAM_PACKED, bytes);
        if (!isPacked)
            MdlBloat(fileId, u32(bytes.size()), bytes.data());
    });
    WaitForLoading(player);
    FrameTimer timer(player);
    for (auto _ : state) {
        SendBetweenFrames(player, [&](ServerLink& link) {
            ServerAddCharacter(link, {500, name, fileId, {0, 200}, 0});
        });
        timer.RunFrames(400);
    }
    StageSaveNextFrame(player.net.Window(), isPacked ? "Bench-character-packed" : "Bench-character");
    state.counters["ms"] = timer.LongestMs();
    state.counters["MB"] = f64(bytes.size()) / 1e6;
}
BENCHMARK(NewCharacterModel)->Arg(0)->Arg(1)->ArgName("packed")->Iterations(1)->Unit(benchmark::kMillisecond);

void OpenSkillWindow(benchmark::State& state) {
    Player player;
    player.EnterWorld(SERVER_TOWN);
    player.net.Do([] {
        for (u32 i = 0; i < NEW_SKILL_COUNT; ++i) {
            ArtCanvas icon(64, 64);
            // Makes every icon a different image: the multiplier gives each a color of its own,
            // and the circle's radius goes from 16 to 31, which still fits into the canvas.
            icon.Fill(ArtRgb(i * 7919 & 0xFFFFFF),
                      [&](f32 x, f32 y) { return std::hypot(x - 32, y - 32) - 16 - f32(i % 16); });
            WriteFile(FIRST_NEW_ICON + i, 0, ArtCompressIcon(icon));
        }
    });
    // RunOnServer waits for the client, so the skills are known before timing starts and only the
    // opening of the window is measured.
    player.RunOnServer([&](ServerLink& link) {
        // 1800 / 32 + 1 = 57 words. The last skill, 1799, is bit 7 of word 56.
        std::vector<u32> learntSkills((FIRST_NEW_SKILL + NEW_SKILL_COUNT) / 32 + 1);      // one bit for each skill
        for (u32 skill = FIRST_NEW_SKILL; skill < FIRST_NEW_SKILL + NEW_SKILL_COUNT; ++skill)
            learntSkills[skill / 32] |= 1u << skill % 32;
        std::vector<MsgArg> arguments = {MSG_LEARNT_SKILLS, u32(learntSkills.size()), MsgToArg(learntSkills.data())};
        link.SendArgs(arguments);
    });
    WaitForLoading(player);
    FrameTimer timer(player);
    for (auto _ : state)
        timer.RunFrames(300, [&] { player.net.Do([] { GmViewOpenWindow(GM_WINDOW_DECK_BUILDER); }); });
    StageSaveNextFrame(player.net.Window(), "Bench-skills");
    state.counters["ms"] = timer.LongestMs();
}
BENCHMARK(OpenSkillWindow)->Iterations(1)->Unit(benchmark::kMillisecond);

void OpenQuestLog(benchmark::State& state) {
    constexpr u32 questCount = 300, firstQuest = 1000, name = 9130;
    Player player;
    player.EnterWorld(SERVER_TOWN);
    player.RunOnServer([&](ServerLink& link) {
        // The temporary strings live until Send returns. Quest 1025 combines the texts 9135 and
        // 9155.
        for (u32 i = 0; i < questCount; ++i)
            link.Send(MSG_QUEST, firstQuest + i, 0.0f, 0.0f, 0, SERVER_MEADOW, 0, ServerEncoded(name + i % 20).c_str(),
                      ServerEncoded(name + i).c_str(), ServerEncoded(name).c_str(), SERVER_MEADOW);
    });
    WaitForLoading(player);
    FrameTimer timer(player);
    for (auto _ : state)
        timer.RunFrames(120, [&] { player.net.Do([] { GmViewOpenWindow(GM_WINDOW_QUESTS); }); });
    StageSaveNextFrame(player.net.Window(), "Bench-quests");
    state.counters["ms"] = timer.LongestMs();
}
BENCHMARK(OpenQuestLog)->Iterations(1)->Unit(benchmark::kMillisecond);

}  // namespace

// The linker redirects calls of ConstSkillGet to GetSkill (see --wrap), which adds many skills, each with its own icon.
// GetGameSkill is the original function.
decltype(ConstSkillGet) GetGameSkill asm("__real__Z13ConstSkillGetj"), GetSkill asm("__wrap__Z13ConstSkillGetj");
const SkillRecord& GetSkill(u32 skill) {
    // Built once, on the first call, and never changed afterwards, so the returned references stay
    // valid. Copying skill 1 fills the fields that aren't set here.
    static const std::vector<SkillRecord> newSkills = [] {
        std::vector<SkillRecord> skills(NEW_SKILL_COUNT, GetGameSkill(1));
        for (u32 i = 0; i < NEW_SKILL_COUNT; ++i) {
            skills[i].attribute = SkillRecord().attribute;        // none: the window opens with these skills expanded
            skills[i].iconFile = FIRST_NEW_ICON + i;
        }
        return skills;
    }();
    const SkillRecord& gameSkill = GetGameSkill(skill);
    // The subtraction is unsigned, so one comparison checks both ends: 299 wraps to a huge number
    // and 1800 gives 1500, and both fail. A skill that already has an icon keeps its own record.
    const bool isNewSkill = skill - FIRST_NEW_SKILL < NEW_SKILL_COUNT && !gameSkill.iconFile;
    return isNewSkill ? newSkills[skill - FIRST_NEW_SKILL] : gameSkill;
}
