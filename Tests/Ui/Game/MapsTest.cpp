#include "Base/rtl/Str.h"
#include "Engine/Agent/AgApi.h"
#include "Engine/Controls/CtlMsg.h"
#include "Engine/Controls/CtlTextMl.h"
#include "Engine/Controls/CtlView.h"
#include "Engine/Frame/FrContent.h"
#include "Engine/Text/Text.h"
#include "Game/Client/ChCliQuest.h"
#include "Game/Client/ChCliServer.h"
#include "Game/Client/MsCli.h"
#include "Game/Client/MsCliServer.h"
#include "Practice/ServerCodes.h"
#include "Practice/ServerSocial.h"
#include "Practice/ServerText.h"
#include "Tests/Base/rtl/DelayedFile.h"
#include "Tests/Game/TestGameServer.h"
#include "Tests/Seed.h"
#include "Tests/Ui/Player.h"
#include "Ui/Controls/UiCtlGroupHeader.h"
#include "Ui/Controls/UiRowList.h"
#include "Ui/Game/Compass/Compass.h"
#include "Ui/Game/GmContext.h"
#include "Ui/Game/GmView.h"
#include "Ui/Game/GmViewInt.h"
#include "Ui/Game/Map/GmMapFrontier.h"
#include "Ui/Game/Map/GmMapHelpers.h"
#include "Ui/Game/Map/GmMapTagRules.h"
#include "Ui/Game/Observe/Atn.h"
#include "Ui/Game/Quest/QuestPages.h"
#include "Ui/Game/Quest/Score.h"

#include <map>
#include <random>
#include <set>
#include <sstream>

// The compass and the maps, the quest log and the scores.

namespace {

std::u16string Plain(const char16_t* text) { return TextEncodePlain(text); }

void Waits(Player& player, u32 ms) {
    for (u32 passed = 0; passed < ms; passed += 50)
        player.net.AdvanceTime(50);
}

// The fields of the last such message of the client, once there is one.
std::vector<f32> Sent(Player& player, u32 code) {
    const std::string head = StrFormat("game < %3u %-20s", code, ServerNameMessage("game", '<', code));
    if (!player.WaitForLog(head))
        return {};
    std::string line = player.net.Log();
    line = line.substr(line.rfind(head) + head.size());
    line.resize(line.find('\n'));
    std::ranges::replace_if(line, [](char c) { return std::string_view(",()[]").find(c) != std::string::npos; }, ' ');
    std::istringstream in(line);
    return {std::istream_iterator<f32>(in), {}};
}

// The middle of a place's sign on the world map
FramePoint TagAt(Player& player, u32 map) {
    constexpr u32 firstTag = 8;
    FramePoint at;
    player.net.Do([&] {
        HFrame tag = FrameGetChild(GmViewChildFrame(GM_CHILD_WORLD_MAP), firstTag + map);
        ASSERT_TRUE(tag);
        const FrameSize size = FrameGetGeometry(tag).size;
        at = FrameMapPoint(tag, {size.width / 2, size.height / 2}, 0);
    });
    return at;
}

// The quest that the compass leads to
u32 Current(Player& player) {
    u32 quest = 0;
    player.net.Do([&] { quest = CharCliGetCurrentQuest().quest; });
    return quest;
}

constexpr f32 PER_SIDE = 4500 / 0.40625f;         // units of the map across the compass

// Points of the compass's square on the screen, from its middle and in its sides.
class CompassOnScreen {
public:
    explicit CompassOnScreen(Player& player) {
        player.net.Do([&] {
            frame = GmViewChildFrame(GM_CHILD_COMPASS);
            const FrameSize size = FrameGetGeometry(frame).size;
            m_side = std::min(size.width, size.height / 1.1f);
            m_middle = FrameMapPoint(frame, {m_side / 2, size.height - m_side / 2}, 0);
        });
    }
    Vec2 At(f32 x, f32 y) const { return m_middle + Vec2{x, y} * m_side; }
    HFrame frame = 0;

private:
    Vec2 m_middle;
    f32  m_side = 0;
};

}  // namespace

TEST(Compass, AStrokeIsSentInTheMapsOwnPlaces) {
    constexpr u32 drawing = 49;
    Player player;
    player.EnterWorld();
    Waits(player, 200);
    const CompassOnScreen compass(player);
    Stage& stage = player.net.Window();
    stage.Move(compass.At(0, 0).x, compass.At(0, 0).y);
    stage.Press();
    for (f32 y : {0.1f, 0.2f, 0.3f}) {
        Waits(player, 100);
        stage.Move(compass.At(0, y).x, compass.At(0, y).y);
    }
    stage.Run();
    stage.Release();
    Waits(player, 1000);
    const std::vector<f32> fields = Sent(player, drawing);
    ASSERT_GE(fields.size(), 2u) << player.net.Log();
    // The player looks north, and a point is its x below its y.
    EXPECT_NEAR(fields.back() / 65536, 0.3f * PER_SIDE / 96, 1.5) << player.net.Log();
}

TEST(Compass, AClickThatShakesIsAPingAndQuickStrokesAreAllSent) {
    constexpr u32 drawing = 49;
    Player player;
    player.EnterWorld();
    Waits(player, 200);
    const CompassOnScreen compass(player);
    Stage& stage = player.net.Window();
    const auto draw = [&](Vec2 from, Vec2 to) {
        stage.Move(compass.At(from.x, from.y).x, compass.At(from.x, from.y).y);
        stage.Run();
        stage.Press();
        for (f32 part : {0.3f, 0.6f, 1.f}) {
            player.net.AdvanceTime(30);
            const Vec2 at = compass.At(std::lerp(from.x, to.x, part), std::lerp(from.y, to.y, part));
            stage.Move(at.x, at.y);
        }
        stage.Run();
        stage.Release();
        player.net.AdvanceTime(40);
    };
    draw({0.1f, 0}, {0.107f, 0});                 // of 161 pixels
    Waits(player, 500);
    EXPECT_EQ(Sent(player, drawing).size(), 2u) << player.net.Log();      // its number, and one point

    player.net.ClearLog();
    draw({0.1f, 0.1f}, {-0.1f, -0.1f});
    draw({0.1f, -0.1f}, {-0.1f, 0.1f});
    Waits(player, 500);
    std::set<f32> strokes;
    std::istringstream log(player.net.Log());
    for (std::string line; std::getline(log, line);)
        if (u32 number = 0; std::sscanf(line.c_str(), "game <  49 %*[a-z' ] %u", &number) == 1)
            strokes.insert(f32(number));
    EXPECT_EQ(strokes.size(), 2u) << player.net.Log();
}

// Until then the compass shows the pattern that lies around maps.
TEST(Compass, ShowsTheMapsOwnPictureOnceItHasCome) {
    Player player;
    player.LogIn();
    std::optional<DelayedFile> picture;
    player.net.Do([&] { picture.emplace(ConstMissionGet(SERVER_MEADOW).localImage); });
    player.Click("\"Play\"");
    ASSERT_TRUE(player.WaitForWorld());
    player.net.Do(FrameEndAnimations);
    player.net.AdvanceTime(500);
    const auto countPictures = [] {                 // those that no file's number names
        return std::ranges::count_if(GetDrawnLines(), [](const std::string& line) { return line.ends_with(" image"); });
    };
    const auto before = countPictures();
    player.net.Do([&] { picture->Arrive(); });
    EXPECT_TRUE(player.net.WaitUntil([&] { return countPictures() > before; }));
}

TEST(Compass, AQuestIsAnnouncedOnceAlsoWhenTheServerConfirmsIt) {
    constexpr u32 road = 1, current = 83, burst = 0;
    Player player;
    player.EnterWorld();
    Waits(player, 2000);
    const auto bursts = [&] {
        bool does = false;
        player.net.Do([&] { does = FrameGetChild(GmViewChildFrame(GM_CHILD_COMPASS), burst); });
        return does;
    };
    EXPECT_FALSE(bursts());
    player.Receive(current, road, 500.f, 0.f, 0, SERVER_MEADOW);
    EXPECT_TRUE(bursts());
    Waits(player, 900);
    player.Receive(current, road, 500.f, 0.f, 0, SERVER_MEADOW);
    Waits(player, 500);
    EXPECT_FALSE(bursts());
}

TEST(Compass, ThePartysFlagIsPlacedWithItsButton) {
    enum : u32 { PLACE_FLAG = 31, FLAG_PLACED = 103, DRAWING = 146, HENCHMAN = 448 };
    Player player;
    player.EnterWorld();
    player.net.Do([] { FrameSendMessage(GmViewChildFrame(GM_CHILD_COMPASS), COMPASS_MSG_COMMAND_KEY, 0); });
    Waits(player, 300);
    const CompassOnScreen compass(player);
    const auto isPlacing = [&] {
        bool is = false;
        player.net.Do([&] { is = FrameSendMessage(compass.frame, COMPASS_MSG_IS_PLACING); });
        return is;
    };
    EXPECT_FALSE(isPlacing()) << "there is nobody to send";

    player.Receive(HENCHMAN, 1, SERVER_WARDEN, ServerCoded(3).c_str(), 1, 20);
    Waits(player, 100);
    player.net.Window().Click(compass.At(-0.17f, -0.49f).x, compass.At(-0.17f, -0.49f).y);
    Waits(player, 100);
    ASSERT_TRUE(isPlacing());
    player.net.Window().Click(compass.At(0.2f, 0).x, compass.At(0.2f, 0).y);
    const std::vector<f32> flag = Sent(player, PLACE_FLAG);
    ASSERT_EQ(flag.size(), 3u) << player.net.Log();
    EXPECT_NEAR(flag[0], 0.2f * PER_SIDE, 100);
    EXPECT_NEAR(flag[1], 0, 100);
    EXPECT_FALSE(isPlacing());

    player.Receive(FLAG_PLACED, flag[0], flag[1], 0);
    // The key takes it up at once, and a second press removes it.
    const auto pressKey = [&] {
        player.net.Do([] { FrameSendMessage(GmViewChildFrame(GM_CHILD_COMPASS), COMPASS_MSG_COMMAND_KEY, 0); });
    };
    pressKey();
    EXPECT_TRUE(isPlacing());
    player.net.ClearLog();
    pressKey();
    EXPECT_FALSE(isPlacing());
    EXPECT_TRUE(player.WaitForLog("inf"));
    player.Receive(FLAG_PLACED, flag[0], flag[1], 0);

    const u32 stroke[] = {0x000A'FFE0, 0x0014'FFEA, 0x0018'FFF8, 0x0016'0008};
    player.Receive(DRAWING, 2, 1, std::size(stroke), stroke);
    player.SaveScreenshot("Compass");
}

TEST(Compass, AFlagCanBeTakenBackBeforeTheServerHasAnswered) {
    Player player(0, {.answer = [](ServerLink& link, const u32* record) {
                      return link.Kind() == ServerKind::Game && record[0] == REQUEST_PARTY_FLAG;
                  }});
    player.EnterWorld();
    player.Receive(MSG_HIRELING_JOINED, SERVER_PARTY, SERVER_WARDEN, ServerCoded(3).c_str(), 1, 20);
    player.net.Do([] {
        constexpr Vec2 place = {500, 0};
        const HFrame compass = GmViewChildFrame(GM_CHILD_COMPASS);
        FrameSendMessage(compass, COMPASS_MSG_COMMAND_KEY, 0);
        FrameSendMessage(compass, COMPASS_MSG_PLACE_AT_WORLD_POINT, &place);
        EXPECT_TRUE(FrameSendMessage(compass, COMPASS_MSG_IS_FLAG_PLACED, 0));
        FrameSendMessage(compass, COMPASS_MSG_CLEAR_FLAGS);
    });
    EXPECT_TRUE(player.WaitForLog("inf")) << player.net.Log();
}

TEST(QuestLog, TasksAreToldApartByTheirMarks) {
    using Tasks = std::vector<QuestTask>;
    EXPECT_EQ(QuestParseTasks(u"Go"), (Tasks{{u"Go", false}}));
    EXPECT_EQ(QuestParseTasks(u"{SC}Go{s}Return"), (Tasks{{u"Go", true}, {u"Return", false}}));
    EXPECT_EQ(QuestParseTasks(u"{s}Go{"), (Tasks{{u"Go", false}, {u"{", false}}));
    EXPECT_EQ(QuestParseTasks(u"{s}"), Tasks{});
    EXPECT_EQ(QuestParseTasks(u"{s}{sc}Go"), (Tasks{{u"Go", true}}));
}

TEST(QuestLog, ShowsTheChosenQuestOrTheGoalsOfTheMission) {
    Player player;
    player.EnterWorld();
    player.net.Do([] {
        GmViewOpenWindow(GM_WINDOW_MISSION_MAP);
        FrameMoveTo(GmViewOpenWindow(GM_WINDOW_QUESTS), {400, 180});
    });
    EXPECT_TRUE(player.WaitForText("Walk the south road to its end."));
    player.net.Do([] {
        CharCliQuestAddUnplaced(2, 0, Plain(u"Errands").c_str(), Plain(u"Water").c_str(), Plain(u"").c_str(), 0);
        CharCliOnMsg188(1, 0, Plain(u"Hold the well").c_str());
    });
    player.Click("Where the Road Ends");
    player.SaveScreenshot("QuestAndMap");

    player.Click("Mission goals");
    EXPECT_TRUE(player.WaitForText("Hold the well"));
    player.net.Do([] { EXPECT_EQ(CharCliGetCurrentQuest().quest, 0u) << "the compass leads to none"; });
    player.Click("\"Errands\"");
    EXPECT_FALSE(IsDrawn("\"Water\""));
    player.Click("\"Errands\"");
    EXPECT_TRUE(player.WaitForText("\"Water\""));
}

// Groups by their kind and title, in them the marked quests first, then by name. What a quest's group is called is left
// to the first of its category.
TEST(QuestLog, QuestsStandInTheirGroupsInOrder) {
    enum : u32 { QUEST_LIST = 3, LISTED_FIRST = 0x4, PRIMARY = 0x20, CHAPTER = 0x40 };
    Player player;
    player.EnterWorld();
    player.net.Do([] {
        for (u32 cursor = 0, quest; (quest = CharCliNextQuestId(cursor)) != QUEST_NONE; cursor = 0)
            CharCliQuestRemove(quest);
        GmViewOpenWindow(GM_WINDOW_QUESTS);
    });
    const auto listed = [&] {
        Waits(player, 100);
        std::map<u32, std::string> rows;
        player.net.Do([&] {
            const HFrame list = CtlViewGetContent(FrameGetChild(GmViewGetWindow(GM_WINDOW_QUESTS), QUEST_LIST));
            CtlForEachChild(list, [&](HFrame row) {
                TArray<char16_t> text;
                if (UiListIsGroupTitle(row))
                    FrameSendMessage(row, UI_GROUP_HEADER_GET_TEXT, &text);
                else
                    CtlTextMlGetLiteral(FrameGetChild(row, UI_ROW_TEXT), text);
                rows[FrameGetUserData(row).U32()] = StrToUtf8(text.Data()) + (UiListIsGroupTitle(row) ? ": " : "; ");
            });
        });
        std::string all;
        for (const auto& [place, row] : rows)
            all += row;
        return all;
    };

    struct Quest { u32 flags; std::string category, name; };
    std::map<u32, Quest> quests;
    std::map<std::string, std::pair<u32, std::string>> groups;      // by category: rank and title
    std::mt19937 random(TestSeed());
    for (u32 round = 0; round < 60; ++round) {
        const u32 id = 10 + random() % 9;
        if (quests.contains(id)) {
            quests.erase(id);
            player.net.Do([=] { CharCliQuestRemove(id); });
        } else {
            static constexpr const char* categories[] = {"Coast", "Coast (north)", "Coast 0", "Alps"};
            static constexpr const char* names[] = {"Water", "Water 0", "water", "Ash"};
            static constexpr u32 kinds[] = {0, 0, CHAPTER, PRIMARY, PRIMARY | CHAPTER};
            const Quest quest = {kinds[random() % 5] | (random() % 3 ? 0 : LISTED_FIRST), categories[random() % 4],
                                 names[random() % 4]};
            quests[id] = quest;
            if (quest.flags & PRIMARY)
                groups["-"] = {1, "The Main Story"};
            else
                groups.try_emplace(quest.category, quest.flags & CHAPTER ? std::pair{2u, "Story: " + quest.category}
                                                                         : std::pair{3u, quest.category});
            player.net.Do([&] {
                CharCliQuestAddUnplaced(id, quest.flags, Plain(StrFromUtf8(quest.category.c_str()).c_str()).c_str(),
                                        Plain(StrFromUtf8(quest.name.c_str()).c_str()).c_str(), Plain(u"").c_str(), 0);
            });
        }
        const auto groupOf = [](const Quest& quest) { return quest.flags & PRIMARY ? "-" : quest.category; };
        std::erase_if(groups, [&](const auto& group) {
            return std::ranges::none_of(quests, [&](const auto& one) { return groupOf(one.second) == group.first; });
        });
        std::map<std::pair<u32, std::string>, std::multiset<std::pair<bool, std::string>>> expected;
        for (const auto& [number, quest] : quests)
            expected[groups.at(groupOf(quest))].emplace(!(quest.flags & LISTED_FIRST), quest.name);
        std::string all;
        for (const auto& [title, rows] : expected) {
            all += title.second + ": ";
            for (const auto& row : rows)
                all += row.second + "; ";
        }
        ASSERT_EQ(listed(), all) << "round " << round;
    }
}

TEST(QuestLog, AQuestIsGivenUpOnlyAfterAQuestion) {
    Player player;
    player.EnterWorld(SERVER_TOWN);
    player.net.Do([] { GmViewOpenWindow(GM_WINDOW_QUESTS); });
    player.Click("\"Abandon\"");
    player.Click("\"Cancel\"");
    player.Receive(MSG_COMPASS_PING, 0, 0);                      // any answer of the server would have come before this
    EXPECT_TRUE(player.WaitForText("Where the Road Ends"));

    // While it is asked, nothing else can be chosen: the log would cover the question, which has the keyboard.
    const u32 road = Current(player);
    player.net.Do(
        [] { CharCliQuestAddUnplaced(7, 0, Plain(u"").c_str(), Plain(u"Water").c_str(), Plain(u"").c_str(), 0); });
    EXPECT_TRUE(player.WaitForText("\"Water\""));
    player.Click("Where the Road Ends");
    player.Click("\"Abandon\"");
    player.Click("\"Water\"");
    EXPECT_EQ(Current(player), road);
    player.Click("\"Cancel\"");

    // A row is there a little longer than its quest.
    const Vec2 water = player.FindText("\"Water\"");
    player.net.Window().Move(water.x, water.y);
    player.net.Window().Run();
    player.net.Do([] { CharCliQuestRemove(7); });
    player.net.Window().Press();
    player.net.Window().Run();
    player.net.Window().Release();
    EXPECT_EQ(Current(player), road);

    player.Click("\"Abandon\"");
    player.Click("\"OK\"");
    EXPECT_TRUE(player.WaitUntil([] { return !IsDrawn("Where the Road Ends"); }));
    EXPECT_FALSE(IsDrawn("Abandon"));
}

TEST(QuestLog, OnlyThePlayerChangesWhatHeFollows) {
    constexpr u32 road = 1, water = 9, marker = 77, current = 83;
    const std::string questMark = "@111829";
    Player player;
    player.EnterWorld();
    const auto adds = [&](u32 quest, const char16_t* name) {
        player.net.Do(
            [&] { CharCliQuestAddUnplaced(quest, 0, Plain(u"").c_str(), Plain(name).c_str(), Plain(u"").c_str(), 0); });
    };
    adds(water, u"Water");
    player.net.Do([] {
        CharCliOnMsg188(1, 0, Plain(u"Hold the well").c_str());
        CharCliSetCurrentQuest(water);
        GmViewOpenWindow(GM_WINDOW_QUESTS);
    });
    EXPECT_TRUE(player.WaitForText("Hold the well"));
    EXPECT_EQ(Current(player), water) << "opening the log leaves it";
    player.Click("Where the Road Ends");
    adds(water, u"Waters");
    EXPECT_TRUE(player.WaitForText("\"Waters\""));
    EXPECT_EQ(Current(player), road) << "another one with a new text";
    EXPECT_TRUE(IsDrawn(questMark));

    player.Click("Mission goals");
    player.Receive(current, road, 0.f, 0.f, 0, SERVER_MEADOW);
    EXPECT_EQ(Current(player), 0u) << "the answer to an earlier click";
    player.Receive(marker, road, 0.f, 900.f, 0, SERVER_MEADOW);
    Waits(player, 100);
    EXPECT_FALSE(IsDrawn(questMark)) << "on the compass";
    Waits(player, 6000);
    player.Receive(current, road, 0.f, 0.f, 0, SERVER_MEADOW);
    EXPECT_EQ(Current(player), road) << "the server's own choice";
}

TEST(MissionMap, TheWheelAndTheMiddleButtonZoomWithinItsLimits) {
    Player player;
    player.EnterWorld();
    FramePoint inside;
    player.net.Do([] { GmViewOpenWindow(GM_WINDOW_MISSION_MAP); });
    Waits(player, 500);
    player.net.Do([&] { inside = FrameMapPoint(GmViewGetWindow(GM_WINDOW_MISSION_MAP), {40, 40}, 0); });
    player.net.Window().Move(inside.x, inside.y);
    for (const auto& [wheel, zoom] : {std::pair{120, 1.5f}, {1200, 3.5f}, {-2400, 1.f}}) {
        player.net.Window().Wheel(wheel);
        player.net.Window().Run();
        player.net.Do([&] { EXPECT_EQ(GmContextGet().mapZoom, zoom); });
    }
    Stage& stage = player.net.Window();
    stage.Press(EvtButtonMiddle);
    stage.Run();
    stage.Move(inside.x, inside.y + 60);
    stage.Run();
    stage.Release(EvtButtonMiddle);
    player.net.Do([] { EXPECT_GT(GmContextGet().mapZoom, 1); });
}

TEST(MissionMap, KeepsThePlayerInItsMiddle) {
    constexpr u32 frameMs = 4;                    // in which he walks less than two units
    Player player;
    player.EnterWorld();
    player.net.Do([] { GmViewOpenWindow(GM_WINDOW_MISSION_MAP); });
    Waits(player, 500);
    const Vec2 before = player.FindText("@23867");
    player.net.Window().KeyDown(EvtKeyA + 'W' - 'A');
    for (u32 passed = 0; passed < 6000; passed += frameMs)
        player.net.AdvanceTime(frameMs);
    const Vec2 after = player.FindText("@23867");
    EXPECT_LT(Vec2Length(after - before), 8);
}

TEST(WorldMap, LeadsToATownFromAfar) {
    Player player;
    player.EnterWorld();
    player.net.Do(GmViewToggleWorldMap);
    Waits(player, 1500);
    EXPECT_TRUE(player.WaitForText("\"Hollin Wood\""));

    Stage& stage = player.net.Window();
    const Vec2 wood = player.FindText("\"Hollin Wood\"");
    stage.Move(100, 600);
    stage.Press();
    Waits(player, 300);
    stage.Move(140, 600);
    Waits(player, 1000);
    EXPECT_EQ(player.FindText("\"Hollin Wood\""), wood + Vec2(40, 0)) << "a drag may begin slowly";
    stage.Release();
    Waits(player, 100);
    stage.Press();
    Waits(player, 1000);
    stage.Release();
    EXPECT_FALSE(IsDrawn("\"Hollin Wood\"")) << "a button that is held shows the whole continent";

    const FramePoint town = TagAt(player, SERVER_TOWN);
    stage.Click(town.x + 25, town.y - 10);
    Waits(player, 1000);
    stage.Click(TagAt(player, SERVER_TOWN).x, TagAt(player, SERVER_TOWN).y);
    EXPECT_TRUE(player.WaitForText("\"Travel\""));
    player.SaveScreenshot("WorldMap");
    player.PressKey(EvtKeyEnter);
    EXPECT_TRUE(player.WaitUntil([] { return MsCliGetMapId() == SERVER_TOWN; }));
}

TEST(WorldMap, APortLeadsToAnotherContinent) {
    constexpr u32 port = 801, gate = 756, landing = 808;
    Player player;
    player.EnterWorld();
    player.net.Do(GmViewToggleWorldMap);
    Waits(player, 1500);
    Stage& stage = player.net.Window();
    stage.Click(TagAt(player, gate).x, TagAt(player, gate).y);
    EXPECT_TRUE(player.WaitForText("\"Travel\""));
    stage.Click(TagAt(player, port).x, TagAt(player, port).y);
    EXPECT_TRUE(player.WaitForText("\"Destinations\""));
    player.SaveScreenshot("Port");
    player.PressKey(EvtKeyEnter);
    EXPECT_TRUE(
        player.WaitUntil([] { return MsCliGetMapId() == SERVER_LANDING && GmViewChildFrame(GM_CHILD_COMPASS); }));
    Waits(player, 1500);
    player.net.Do(GmViewToggleWorldMap);
    EXPECT_TRUE(player.WaitForText("\"Reedmoor\""));
    player.SaveScreenshot("Frontier");

    // And back
    stage.Click(TagAt(player, landing).x, TagAt(player, landing).y);
    EXPECT_TRUE(player.WaitForText("\"Destinations\""));
    player.net.Do([] {
        for (u32 map : MapGetOutpostList(ConstMissionGet(SERVER_LANDING).world))
            EXPECT_NE(ConstMissionGet(map).name, TextIdNone) << "map " << map << " is offered without a name";
    });
    player.Click("\"Larkfield Market\"");
    player.PressKey(EvtKeyEnter);
    EXPECT_TRUE(player.WaitUntil([] { return MsCliGetMapId() == SERVER_TOWN; }));
}

TEST(WorldMap, TheFrontierRunsHalfWayBetweenTwoTowns) {
    const MapFrontierSource towns[] = {{0, {1000, 1000}}, {1, {1300, 1000}}};
    for (u32 side : {0, 1}) {
        const std::vector<MapFrontierLine> lines = MapFrontierTrace(towns, side);
        ASSERT_FALSE(lines.empty());
        f32 nearest = 1e9f;
        for (const MapFrontierLine& line : lines)
            for (const MapFrontierPoint& point : line) {
                EXPECT_LT((side ? -1 : 1) * (point.place.x - 1150), 10) << "it is in the other's land";
                nearest = std::min(nearest, Vec2Length(point.place - Vec2{1150, 1000}));
            }
        EXPECT_LT(nearest, 30);
    }
    EXPECT_TRUE(MapFrontierTrace({}, 0).empty());
}

TEST(WorldMap, AMissionsIconShowsHowFarThePlayerHasCome) {
    const auto images = [](u32 world, bool isDone, bool hasBonus) {
        std::string list;
        for (const TagLayer& layer : LocationTagBuildLayers(
                 {.world = world, .kind = MAP_KIND_MISSION, .isDone = isDone, .hasBonus = hasBonus}))
            list += std::to_string(layer.image) + (layer.pulses ? "* " : " ");
        return list;
    };
    // The first world has a sign each for the mission and its bonus, below the ground; later ones count stars on it.
    EXPECT_EQ(images(0, false, false), "7 8* ");
    EXPECT_EQ(images(0, false, true), "10 7 8* ");
    EXPECT_EQ(images(0, true, true), "10 9 7 ");
    EXPECT_EQ(images(2, false, false), "16 17* ");
    EXPECT_EQ(images(2, true, false), "16 18 19 ");
}

TEST(Scores, AreChartedBoxedAndSummedUp) {
    Player player;
    player.EnterWorld();
    player.net.Do([] {
        constexpr u32 samples = 600, teams = 0b110;
        for (u32 team : {1, 2})
            for (u32 i = 0; i < samples; ++i) {
                const u32 values[] = {100, i / 20, u32(170 + 70 * std::sin(f32(i * team) / 25))};
                CharCliOnMsg192(values);
            }
        CharCliScoreLoad(samples, teams);
        GmViewOpenWindow(GM_WINDOW_SCORE_CHART);
        for (u32 team : {1, 2})
            MsCliOnScoreBox(team, 5, 0, Plain(u"Flags").c_str(), ~0u, Plain(team == 1 ? u"17" : u"4").c_str(), ~0u,
                            team, team);
        CharCliOnMsg193(1, 2, 1, Plain(u"Otters").c_str(), Plain(u"Marsh Wardens").c_str());
    });
    EXPECT_TRUE(player.WaitForText("\"19:00\"")) << "the newest samples are in view";
    for (const char* text : {"\"17\"", "\"4\"", "Otters", "Marsh Wardens"})
        EXPECT_TRUE(player.WaitForText(text)) << text;
    player.SaveScreenshot("Scores");
    for (f32 y : {612.f, 100.f}) {                  // also where the player has put them lower
        player.net.Do([=] { FrameSetRect(GmViewChildFrame(GM_CHILD_MISSION_STATUS), {362, y}, {300, 60}); });
        Waits(player, 100);
        EXPECT_EQ(player.FindText("\"17\"").y, player.FindText("\"4\"").y) << "side by side";
    }
    player.net.Do([] { MsCliOnScoreBoxRemoved(1); });
    Waits(player, 100);
    EXPECT_FALSE(IsDrawn("\"17\""));
}

TEST(Scores, ABoxShowsItsTimerInThePlaceOfAName) {
    constexpr u32 box = 1, timed = 2, noIcon = 18;
    Player player;
    player.EnterWorld();
    const auto shows = [&](const char16_t* name) {
        player.net.Do([&] { MsCliOnScoreBox(box, timed, 0, Plain(u"Relic").c_str(), ~0u, name, ~0u, noIcon, 0); });
    };
    shows(nullptr);
    EXPECT_TRUE(player.WaitForText("\"00:00\""));
    shows(Plain(u"Otters").c_str());
    EXPECT_TRUE(player.WaitForText("Otters"));
    EXPECT_FALSE(IsDrawn("\"00:00\""));
}

TEST(Scores, StayInTheirBoxBelowALongName) {
    constexpr u32 box = 1, framed = 4, icon = 1;
    Player player;
    player.EnterWorld();
    player.net.Do([] {
        MsCliOnScoreBox(box, framed, 0, Plain(u"Honourable Brotherhood of Wandering Larks").c_str(), ~0u,
                        Plain(u"17").c_str(), ~0u, icon, 1);
    });
    EXPECT_TRUE(player.WaitForText("\"17\""));
    f32 bottom = 0;
    player.net.Do([&] {
        HFrame frame = GmViewChildFrame(GM_CHILD_MISSION_STATUS);
        for (u32 child : {0u, 0u, box})
            frame = FrameGetChild(frame, child);
        bottom = FrameMapPoint(frame, {0, 0}, 0).y;
    });
    FrameRect at = {};
    for (const std::string& line : GetDrawnLines())
        if (line.find(StrFormat("@%u", SCORE_FILE_ICONS)) != line.npos)
            std::istringstream(line) >> at.left >> at.bottom >> at.right >> at.top;
    EXPECT_GE(at.bottom, bottom);
    EXPECT_GT(at.top, at.bottom + 20);
}

TEST(MapsAndLists, NoMessageEndsThem) {
    // Quests, flags, markers and drawings, goals and scores, books, tournaments, matches, score boxes, battles
    constexpr std::pair<u32, u32> codes[] = {{73, 84}, {103, 103}, {138, 147}, {154, 154}, {188, 190}, {192, 195},
                                             {313, 315}, {372, 382}, {414, 415}, {423, 424}, {436, 440}};
    std::vector<MsgRecvEntry> entries;
    for (const MsgTables* tables : GameMsgAllTables())
        for (const MsgRecvEntry& entry : tables->receive)
            for (const auto& [first, last] : codes)
                if (entry.format.words[0] >= first && entry.format.words[0] <= last)
                    entries.push_back(entry);
    Player player;
    player.EnterWorld(SERVER_TOWN);
    CRandom random(TestSeed());
    for (u32 round = 0; round < 120; ++round) {
        player.net.Do([&] {
            for (u32 window : {GM_WINDOW_MISSION_MAP, GM_WINDOW_QUESTS, GM_WINDOW_SCORE_CHART, GM_WINDOW_OBSERVE,
                               GM_WINDOW_PARTY_BATTLE})
                GmViewOpenWindow(window);
            const u32 tournament = round % 4;
            FrameSendMessage(GmViewOpenWindow(GM_WINDOW_TOURNAMENTS), ATN_MSG_OPEN, &tournament);
            if (round == 80)
                GmViewToggleWorldMap();
            TestGameServer wire(TestGameServer::Beside{});
            for (u32 i = 0; i < 60; ++i)
                wire.SendRandomMessage({.receive = entries}, random);
        });
        player.net.AdvanceTime(50);
    }
}
