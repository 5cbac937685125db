#include "Base/rtl/Str.h"
#include "Engine/Controls/CtlMsg.h"
#include "Engine/Controls/CtlTextMl.h"
#include "Engine/Controls/CtlView.h"
#include "Engine/Frame/FrContent.h"
#include "Engine/Text/Text.h"
#include "Game/Client/ChCliQuest.h"
#include "Game/Client/ChCliServer.h"
#include "Game/Client/MsCli.h"
#include "Game/Client/MsCliServer.h"
#include "Game/Const/ConstWorld.h"
#include "Net/Conn/MsgNames.h"
#include "Practice/ServerSocial.h"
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

// Returns the fields of the requests with this code, which must be numbers.
std::vector<f32> TakeSentNumbers(Player& player, u32 code) {
    std::string fields = player.TakeSent(code);
    std::ranges::replace_if(
        fields, [](char c) { return std::string_view(",;()[]").find(c) != std::string::npos; }, ' ');
    std::istringstream numbers(fields);
    return {std::istream_iterator<f32>(numbers), {}};
}

// Returns the centre of a map's tag on the world map.
Vec2 FindTag(Player& player, u32 map) {
    constexpr u32 firstTag = 8;
    const HFrame tag =
        player.Query([=] { return FrameGetChild(GmViewChildFrame(GM_CHILD_WORLD_MAP), firstTag + map); });
    EXPECT_TRUE(tag);
    return player.GetCentre(tag);
}

// Returns the quest that the compass leads to.
u32 GetCurrentQuest(Player& player) {
    return player.Query([] { return CharCliGetCurrentQuest().quest; });
}

constexpr f32 MAP_UNITS_PER_SIDE = 4500 / 0.40625f;     // the part of the map that the compass spans

// Converts positions on the compass to the screen. They are relative to its centre, in fractions of its side.
class CompassOnScreen {
public:
    explicit CompassOnScreen(Player& player) {
        player.net.Do([&] {
            frame = GmViewChildFrame(GM_CHILD_COMPASS);
            const FrameSize size = FrameGetGeometry(frame).size;
            m_side = std::min(size.width, size.height / 1.1f);
            m_centre = FrameMapPoint(frame, {m_side / 2, size.height - m_side / 2}, 0);
        });
    }
    Vec2 ToScreen(f32 x, f32 y) const { return m_centre + Vec2{x, y} * m_side; }
    HFrame frame = 0;

private:
    Vec2 m_centre;
    f32  m_side = 0;
};

}  // namespace

TEST(Compass, StrokesAreSentAsMapCoordinates) {
    Player player;
    player.EnterWorld();
    player.AdvanceTime(200);
    const CompassOnScreen compass(player);
    Stage& stage = player.net.Window();
    stage.Move(compass.ToScreen(0, 0).x, compass.ToScreen(0, 0).y);
    stage.Press();
    for (f32 y : {0.1f, 0.2f, 0.3f}) {
        player.AdvanceTime(100);
        stage.Move(compass.ToScreen(0, y).x, compass.ToScreen(0, y).y);
    }
    stage.Run();
    stage.Release();
    player.AdvanceTime(1000);
    const std::vector<f32> fields = TakeSentNumbers(player, REQUEST_DRAWING);
    ASSERT_GE(fields.size(), 2u) << player.net.Log();
    // The player faces north. A point is one number, with y in the upper 16 bits, in steps of 96 units.
    EXPECT_NEAR(fields.back() / 65536, 0.3f * MAP_UNITS_PER_SIDE / 96, 1.5) << player.net.Log();
}

TEST(Compass, ShakyClicksArePingsAndNoQuickStrokeIsLost) {
    Player player;
    player.EnterWorld();
    player.AdvanceTime(200);
    const CompassOnScreen compass(player);
    Stage& stage = player.net.Window();
    const auto draw = [&](Vec2 from, Vec2 to) {
        stage.Move(compass.ToScreen(from.x, from.y).x, compass.ToScreen(from.x, from.y).y);
        stage.Run();
        stage.Press();
        for (f32 fraction : {0.3f, 0.6f, 1.f}) {
            player.net.AdvanceTime(30);
            const Vec2 point = compass.ToScreen(std::lerp(from.x, to.x, fraction), std::lerp(from.y, to.y, fraction));
            stage.Move(point.x, point.y);
        }
        stage.Run();
        stage.Release();
        player.net.AdvanceTime(40);
    };
    draw({0.1f, 0}, {0.107f, 0});                   // one pixel: the compass has a side of 161
    player.AdvanceTime(500);
    EXPECT_EQ(TakeSentNumbers(player, REQUEST_DRAWING).size(), 2u) << player.net.Log();      // its id and one point

    player.net.ClearLog();
    draw({0.1f, 0.1f}, {-0.1f, -0.1f});
    draw({0.1f, -0.1f}, {-0.1f, 0.1f});
    player.AdvanceTime(500);
    std::set<f32> strokes;
    std::istringstream log(player.net.Log());
    for (std::string line; std::getline(log, line);)
        if (u32 number = 0; std::sscanf(line.c_str(), "game <  49 %*[a-z' ] %u", &number) == 1)
            strokes.insert(f32(number));
    EXPECT_EQ(strokes.size(), 2u) << player.net.Log();
}

// Until the map's image is loaded, the compass shows the pattern that surrounds maps.
TEST(Compass, ShowsTheMapsImageOnceItIsLoaded) {
    Player player;
    player.LogIn();
    std::optional<DelayedFile> image;
    player.net.Do([&] { image.emplace(ConstMissionGet(SERVER_MEADOW).localImage); });
    player.Click("\"Play\"");
    ASSERT_TRUE(player.WaitForWorld());
    player.net.Do(FrameEndAnimations);
    player.net.AdvanceTime(500);
    const auto countUnnamedImages = [] {            // images that the record shows without a file number
        return std::ranges::count_if(GetDrawnLines(), [](const std::string& line) { return line.ends_with(" image"); });
    };
    const auto previousCount = countUnnamedImages();
    player.net.Do([&] { image->Arrive(); });
    EXPECT_TRUE(player.net.WaitUntil([&] { return countUnnamedImages() > previousCount; }));
}

TEST(Compass, QuestIsAnnouncedOnceEvenIfTheServerConfirmsIt) {
    constexpr u32 road = 1, burst = 0;
    Player player;
    player.EnterWorld();
    player.AdvanceTime(2000);
    const auto hasBurst = [&] {
        return player.Query([] { return FrameGetChild(GmViewChildFrame(GM_CHILD_COMPASS), burst) != 0; });
    };
    EXPECT_FALSE(hasBurst());
    player.Receive(MSG_CURRENT_QUEST, road, 500.f, 0.f, 0, SERVER_MEADOW);
    EXPECT_TRUE(hasBurst());
    player.AdvanceTime(900);
    player.Receive(MSG_CURRENT_QUEST, road, 500.f, 0.f, 0, SERVER_MEADOW);
    player.AdvanceTime(500);
    EXPECT_FALSE(hasBurst());
}

TEST(Compass, PartyFlagCanBePlacedMovedAndRemoved) {
    Player player;
    player.EnterWorld();
    player.net.Do([] { FrameSendMessage(GmViewChildFrame(GM_CHILD_COMPASS), COMPASS_MSG_COMMAND_KEY, 0); });
    player.AdvanceTime(300);
    const CompassOnScreen compass(player);
    const auto isPlacing = [&] {
        return player.Query([&] { return FrameSendMessage(compass.frame, COMPASS_MSG_IS_PLACING) != 0; });
    };
    EXPECT_FALSE(isPlacing()) << "the party has no hirelings who could go there";

    player.Receive(MSG_HENCHMAN_JOINED, SERVER_PARTY, SERVER_WARDEN, ServerEncoded(3).c_str(), 1, 20);
    player.AdvanceTime(100);
    player.net.Window().Click(compass.ToScreen(-0.17f, -0.49f).x, compass.ToScreen(-0.17f, -0.49f).y);
    player.AdvanceTime(100);
    ASSERT_TRUE(isPlacing());
    player.net.Window().Click(compass.ToScreen(0.2f, 0).x, compass.ToScreen(0.2f, 0).y);
    const std::vector<f32> flag = TakeSentNumbers(player, REQUEST_PARTY_FLAG);
    ASSERT_EQ(flag.size(), 3u) << player.net.Log();
    EXPECT_NEAR(flag[0], 0.2f * MAP_UNITS_PER_SIDE, 100);
    EXPECT_NEAR(flag[1], 0, 100);
    EXPECT_FALSE(isPlacing());

    player.Receive(MSG_PARTY_FLAG, flag[0], flag[1], 0);
    // The key starts moving the flag. If it is pressed again, it removes the flag.
    const auto pressKey = [&] {
        player.net.Do([] { FrameSendMessage(GmViewChildFrame(GM_CHILD_COMPASS), COMPASS_MSG_COMMAND_KEY, 0); });
    };
    pressKey();
    EXPECT_TRUE(isPlacing());
    player.net.ClearLog();
    pressKey();
    EXPECT_FALSE(isPlacing());
    EXPECT_TRUE(player.WaitUntilSent(REQUEST_PARTY_FLAG, "inf, ")) << "removed flags are sent as infinite positions";
    player.Receive(MSG_PARTY_FLAG, flag[0], flag[1], 0);

    const u32 stroke[] = {0x000A'FFE0, 0x0014'FFEA, 0x0018'FFF8, 0x0016'0008};
    player.Receive(MSG_COMPASS_DRAWING, 2, 1, std::size(stroke), stroke);
    player.SaveScreenshot("Compass");
}

TEST(Compass, FlagCanBeRemovedBeforeTheServerConfirmsIt) {
    Player player(0, {.answer = [](ServerLink& link, const u32* record) {
                      return link.Kind() == ServerKind::Game && record[0] == REQUEST_PARTY_FLAG;
                  }});
    player.EnterWorld();
    player.Receive(MSG_HENCHMAN_JOINED, SERVER_PARTY, SERVER_WARDEN, ServerEncoded(3).c_str(), 1, 20);
    player.net.Do([] {
        constexpr Vec2 point = {500, 0};
        const HFrame compass = GmViewChildFrame(GM_CHILD_COMPASS);
        FrameSendMessage(compass, COMPASS_MSG_COMMAND_KEY, 0);
        FrameSendMessage(compass, COMPASS_MSG_PLACE_AT_WORLD_POINT, &point);
        EXPECT_TRUE(FrameSendMessage(compass, COMPASS_MSG_IS_FLAG_PLACED, 0));
        FrameSendMessage(compass, COMPASS_MSG_CLEAR_FLAGS);
    });
    EXPECT_TRUE(player.WaitUntilSent(REQUEST_PARTY_FLAG, "inf, ")) << player.net.Log();
}

TEST(QuestLog, ParsesOpenAndCompletedTasks) {
    using Tasks = std::vector<QuestTask>;
    EXPECT_EQ(QuestParseTasks(u"Go"), (Tasks{{u"Go", false}}));
    EXPECT_EQ(QuestParseTasks(u"{SC}Go{s}Return"), (Tasks{{u"Go", true}, {u"Return", false}}));
    EXPECT_EQ(QuestParseTasks(u"{s}Go{"), (Tasks{{u"Go", false}, {u"{", false}}));
    EXPECT_EQ(QuestParseTasks(u"{s}"), Tasks{});
    EXPECT_EQ(QuestParseTasks(u"{s}{sc}Go"), (Tasks{{u"Go", true}}));
}

TEST(QuestLog, ShowsTheSelectedQuestOrTheMissionObjectives) {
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
    player.net.Do([] { EXPECT_EQ(CharCliGetCurrentQuest().quest, 0u) << "the compass leads to no quest"; });
    player.Click("\"Errands\"");
    EXPECT_FALSE(IsDrawn("\"Water\""));
    player.Click("\"Errands\"");
    EXPECT_TRUE(player.WaitForText("\"Water\""));
}

// Groups are sorted by type and title. In a group, marked quests come first, and then the order is by name. A group's
// title depends on the first quest that was added to its category.
TEST(QuestLog, SortsGroupsAndTheirQuests) {
    enum : u32 { QUEST_LIST = 3, LISTED_FIRST = 0x4, PRIMARY = 0x20, CHAPTER = 0x40 };
    Player player;
    player.EnterWorld();
    player.net.Do([] {
        for (u32 cursor = 0, quest; (quest = CharCliNextQuestId(cursor)) != QUEST_NONE; cursor = 0)
            CharCliQuestRemove(quest);
        GmViewOpenWindow(GM_WINDOW_QUESTS);
    });
    const auto getRows = [&] {
        player.AdvanceTime(100);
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
        std::string text;
        for (const auto& [index, row] : rows)
            text += row;
        return text;
    };

    struct Quest { u32 flags; std::string category, name; };
    std::map<u32, Quest> quests;
    std::map<std::string, std::pair<u32, std::string>> groups;      // by category: sort order and title
    std::mt19937 random(TestSeed());
    for (u32 round = 0; round < 60; ++round) {
        const u32 id = 10 + random() % 9;
        if (quests.contains(id)) {
            quests.erase(id);
            player.net.Do([=] { CharCliQuestRemove(id); });
        } else {
            static constexpr const char* categories[] = {"Coast", "Coast (north)", "Coast 0", "Alps"};
            static constexpr const char* names[] = {"Water", "Water 0", "water", "Ash"};
            static constexpr u32 flagSets[] = {0, 0, CHAPTER, PRIMARY, PRIMARY | CHAPTER};
            const Quest quest = {flagSets[random() % 5] | (random() % 3 ? 0 : LISTED_FIRST), categories[random() % 4],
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
        const auto getGroup = [](const Quest& quest) { return quest.flags & PRIMARY ? "-" : quest.category; };
        std::erase_if(groups, [&](const auto& group) {
            const auto isInGroup = [&](const auto& entry) { return getGroup(entry.second) == group.first; };
            return std::ranges::none_of(quests, isInGroup);
        });
        // The containers sort the groups and their quests in the order that the log should show.
        std::map<std::pair<u32, std::string>, std::multiset<std::pair<bool, std::string>>> expected;
        for (const auto& [number, quest] : quests)
            expected[groups.at(getGroup(quest))].emplace(!(quest.flags & LISTED_FIRST), quest.name);
        std::string expectedRows;
        for (const auto& [title, rows] : expected) {
            expectedRows += title.second + ": ";
            for (const auto& row : rows)
                expectedRows += row.second + "; ";
        }
        ASSERT_EQ(getRows(), expectedRows) << "round " << round;
    }
}

TEST(QuestLog, AbandoningAQuestNeedsConfirmation) {
    Player player;
    player.EnterWorld(SERVER_TOWN);
    player.OpenWindow(GM_WINDOW_QUESTS);
    player.Click("\"Abandon\"");
    player.Click("\"Cancel\"");
    player.Receive(MSG_COMPASS_PING, 0, 0);         // the answer to an unwanted request would arrive first
    EXPECT_TRUE(player.WaitForText("Where the Road Ends"));

    // While the question is open, the player can't select another quest: the log would cover the question, which has
    // the keyboard focus.
    const u32 road = GetCurrentQuest(player);
    player.net.Do(
        [] { CharCliQuestAddUnplaced(7, 0, Plain(u"").c_str(), Plain(u"Water").c_str(), Plain(u"").c_str(), 0); });
    EXPECT_TRUE(player.WaitForText("\"Water\""));
    player.Click("Where the Road Ends");
    player.Click("\"Abandon\"");
    player.Click("\"Water\"");
    EXPECT_EQ(GetCurrentQuest(player), road);
    player.Click("\"Cancel\"");

    // A row exists for a moment longer than its quest.
    const Vec2 water = player.FindText("\"Water\"");
    player.net.Window().Move(water.x, water.y);
    player.net.Window().Run();
    player.net.Do([] { CharCliQuestRemove(7); });
    player.net.Window().Press();
    player.net.Window().Run();
    player.net.Window().Release();
    EXPECT_EQ(GetCurrentQuest(player), road);

    player.Click("\"Abandon\"");
    player.Click("\"OK\"");
    EXPECT_TRUE(player.WaitUntil([] { return !IsDrawn("Where the Road Ends"); }));
    EXPECT_FALSE(IsDrawn("Abandon"));
}

TEST(QuestLog, CurrentQuestSurvivesLogUpdatesAndLateResponses) {
    constexpr u32 road = 1, water = 9;
    const std::string questMarker = "@111829";
    Player player;
    player.EnterWorld();
    const auto addQuest = [&](u32 quest, const char16_t* name) {
        player.net.Do(
            [&] { CharCliQuestAddUnplaced(quest, 0, Plain(u"").c_str(), Plain(name).c_str(), Plain(u"").c_str(), 0); });
    };
    addQuest(water, u"Water");
    player.net.Do([] {
        CharCliOnMsg188(1, 0, Plain(u"Hold the well").c_str());
        CharCliSetCurrentQuest(water);
        GmViewOpenWindow(GM_WINDOW_QUESTS);
    });
    EXPECT_TRUE(player.WaitForText("Hold the well"));
    EXPECT_EQ(GetCurrentQuest(player), water) << "opening the log must not change it";
    player.Click("Where the Road Ends");
    addQuest(water, u"Waters");
    EXPECT_TRUE(player.WaitForText("\"Waters\""));
    EXPECT_EQ(GetCurrentQuest(player), road) << "a new text of another quest must not change it";
    EXPECT_TRUE(IsDrawn(questMarker));

    player.Click("Mission goals");
    player.Receive(MSG_CURRENT_QUEST, road, 0.f, 0.f, 0, SERVER_MEADOW);
    EXPECT_EQ(GetCurrentQuest(player), 0u) << "the response to the previous click must not undo this one";
    player.Receive(MSG_QUEST_MARKER, road, 0.f, 900.f, 0, SERVER_MEADOW);
    player.AdvanceTime(100);
    EXPECT_FALSE(IsDrawn(questMarker)) << "the compass must not show the marker of a quest that is not current";
    player.AdvanceTime(6000);
    player.Receive(MSG_CURRENT_QUEST, road, 0.f, 0.f, 0, SERVER_MEADOW);
    EXPECT_EQ(GetCurrentQuest(player), road) << "the server can change it later on";
}

TEST(MissionMap, WheelAndMiddleButtonZoomWithinTheLimits) {
    Player player;
    player.EnterWorld();
    player.OpenWindow(GM_WINDOW_MISSION_MAP);
    player.AdvanceTime(500);
    const Vec2 point = player.GetCentre(player.FindFrame(GM_WINDOW_MISSION_MAP));
    player.net.Window().Move(point.x, point.y);
    for (const auto& [wheel, zoom] : {std::pair{120, 1.5f}, {1200, 3.5f}, {-2400, 1.f}}) {
        player.net.Window().Wheel(wheel);
        player.net.Window().Run();
        player.net.Do([&] { EXPECT_EQ(GmContextGet().mapZoom, zoom); });
    }
    Stage& stage = player.net.Window();
    stage.Press(EvtButtonMiddle);
    stage.Run();
    stage.Move(point.x, point.y + 60);
    stage.Run();
    stage.Release(EvtButtonMiddle);
    player.net.Do([] { EXPECT_GT(GmContextGet().mapZoom, 1); });
}

TEST(MissionMap, StaysCentredOnThePlayer) {
    constexpr u32 frameMs = 4;                      // the character walks less than two units in a frame
    Player player;
    player.EnterWorld();
    player.OpenWindow(GM_WINDOW_MISSION_MAP);
    player.AdvanceTime(500);
    const Vec2 previous = player.FindText("@23867");
    player.net.Window().KeyDown(EvtKeyA + 'W' - 'A');
    player.AdvanceTime(6000, frameMs);
    const Vec2 current = player.FindText("@23867");
    EXPECT_LT(Vec2Length(current - previous), 8);
}

TEST(WorldMap, CanBeDraggedZoomedAndUsedForTravel) {
    Player player;
    player.EnterWorld();
    player.net.Do(GmViewToggleWorldMap);
    player.AdvanceTime(1500);
    EXPECT_TRUE(player.WaitForText("\"Hollin Wood\""));

    Stage& stage = player.net.Window();
    const Vec2 wood = player.FindText("\"Hollin Wood\"");
    stage.Move(100, 600);
    stage.Press();
    player.AdvanceTime(300);
    stage.Move(140, 600);
    player.AdvanceTime(1000);
    EXPECT_EQ(player.FindText("\"Hollin Wood\""), wood + Vec2(40, 0)) << "a drag may start slowly";
    stage.Release();
    player.AdvanceTime(100);
    stage.Press();
    player.AdvanceTime(1000);
    stage.Release();
    EXPECT_FALSE(IsDrawn("\"Hollin Wood\"")) << "holding the button shows the whole continent, without this name";

    const FramePoint town = FindTag(player, SERVER_TOWN);
    stage.Click(town.x + 25, town.y - 10);
    player.AdvanceTime(1000);
    stage.Click(FindTag(player, SERVER_TOWN).x, FindTag(player, SERVER_TOWN).y);
    EXPECT_TRUE(player.WaitForText("\"Travel\""));
    player.SaveScreenshot("WorldMap");
    player.PressKey(EvtKeyEnter);
    EXPECT_TRUE(player.WaitUntil([] { return MsCliGetMapId() == SERVER_TOWN; }));
}

TEST(WorldMap, PortsLeadToAnotherContinentAndBack) {
    constexpr u32 port = 801, gate = 756, landing = 808;
    Player player;
    player.EnterWorld();
    player.net.Do(GmViewToggleWorldMap);
    player.AdvanceTime(1500);
    Stage& stage = player.net.Window();
    stage.Click(FindTag(player, gate).x, FindTag(player, gate).y);
    EXPECT_TRUE(player.WaitForText("\"Travel\""));
    stage.Click(FindTag(player, port).x, FindTag(player, port).y);
    EXPECT_TRUE(player.WaitForText("\"Destinations\""));
    player.SaveScreenshot("Port");
    player.PressKey(EvtKeyEnter);
    EXPECT_TRUE(
        player.WaitUntil([] { return MsCliGetMapId() == SERVER_LANDING && GmViewChildFrame(GM_CHILD_COMPASS); }));
    player.AdvanceTime(1500);
    player.net.Do(GmViewToggleWorldMap);
    EXPECT_TRUE(player.WaitForText("\"Reedmoor\""));
    player.SaveScreenshot("Frontier");

    stage.Click(FindTag(player, landing).x, FindTag(player, landing).y);
    EXPECT_TRUE(player.WaitForText("\"Destinations\""));
    player.net.Do([] {
        for (u32 map : MapGetOutpostList(ConstMissionGet(SERVER_LANDING).world))
            EXPECT_NE(ConstMissionGet(map).name, TextIdNone) << "map " << map << " is offered without a name";
    });
    player.Click("\"Larkfield Market\"");
    player.PressKey(EvtKeyEnter);
    EXPECT_TRUE(player.WaitUntil([] { return MsCliGetMapId() == SERVER_TOWN; }));
}

// The images of the explored land are square, even if the continent isn't.
TEST(WorldMap, ExploredLandIsNotDistorted) {
    Player player;
    player.EnterWorld(SERVER_LANDING);
    player.Receive(MSG_EXPLORED_SIZE, 0, 0, 0);     // everything is explored
    player.net.Do(GmViewToggleWorldMap);
    player.AdvanceTime(1500);
    player.net.Window().Click(100, 600);            // shows the whole continent
    player.SaveScreenshot("WholeContinent");
    const u32 world = ConstMissionGet(SERVER_LANDING).world;
    const std::string image = "@" + std::to_string(FileNameToId(ConstWorldMapGetFogName(world, 0, 0)));
    const std::vector<std::string> lines = GetDrawnLines();
    const auto line = std::ranges::find_if(lines, [&](const std::string& text) { return text.ends_with(image); });
    ASSERT_NE(line, lines.end()) << GetDrawing();
    f32 left, bottom, right, top;
    ASSERT_TRUE(std::istringstream(*line) >> left >> bottom >> right >> top);
    EXPECT_NEAR(right - left, top - bottom, 2) << *line;
}

TEST(WorldMap, FrontierRunsHalfwayBetweenTwoTowns) {
    const MapFrontierSource towns[] = {{0, {1000, 1000}}, {1, {1300, 1000}}};
    for (u32 side : {0, 1}) {
        const std::vector<MapFrontierLine> lines = MapFrontierTrace(towns, side);
        ASSERT_FALSE(lines.empty());
        f32 minDistance = 1e9f;
        for (const MapFrontierLine& line : lines)
            for (const MapFrontierPoint& point : line) {
                EXPECT_LT((side ? -1 : 1) * (point.position.x - 1150), 10) << "the point is in the other territory";
                minDistance = std::min(minDistance, Vec2Length(point.position - Vec2{1150, 1000}));
            }
        EXPECT_LT(minDistance, 30);
    }
    EXPECT_TRUE(MapFrontierTrace({}, 0).empty());
}

TEST(WorldMap, MissionIconsShowProgress) {
    const auto images = [](u32 world, bool isDone, bool hasBonus) {
        std::string list;
        for (const TagLayer& layer : LocationTagBuildLayers(
                 {.world = world, .kind = MAP_KIND_MISSION, .isDone = isDone, .hasBonus = hasBonus}))
            list += std::to_string(layer.image) + (layer.pulses ? "* " : " ");
        return list;
    };
    // World 0 has separate icons for the mission and its bonus below the background. World 2 shows stars above it.
    EXPECT_EQ(images(0, false, false), "7 8* ");
    EXPECT_EQ(images(0, false, true), "10 7 8* ");
    EXPECT_EQ(images(0, true, true), "10 9 7 ");
    EXPECT_EQ(images(2, false, false), "16 17* ");
    EXPECT_EQ(images(2, true, false), "16 18 19 ");
}

TEST(WorldMap, MissionIconsShowProgressInPartysMode) {
    enum : u32 { MISSION = 0x1, BONUS = 0x2, HARD = 0x4, ALL = MISSION | BONUS };
    Player player;
    player.EnterWorld(SERVER_TOWN);
    for (u32 progress = 0; progress <= ALL; ++progress) {
        const u32 progressInHardMode = ALL - progress;
        player.Receive(MSG_MAP_COMPLETION, SERVER_CAMP, progress);
        player.Receive(MSG_MAP_COMPLETION, SERVER_CAMP, HARD | progressInHardMode);
        for (bool isHard : {false, true}) {
            player.Receive(MSG_PARTY_MODE, u32(isHard));
            const TagFacts facts = player.Query([] { return LocationTagGetFacts(SERVER_CAMP); });
            EXPECT_EQ(facts.isDone * MISSION + facts.hasBonus * BONUS, isHard ? progressInHardMode : progress);
        }
    }
}

TEST(Scores, ShowsChartScoreBoxesAndSummary) {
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
    EXPECT_TRUE(player.WaitForText("\"19:00\"")) << "the chart starts with the newest samples in view";
    for (const char* text : {"\"17\"", "\"4\"", "Otters", "Marsh Wardens"})
        EXPECT_TRUE(player.WaitForText(text)) << text;
    player.SaveScreenshot("Scores");
    for (f32 y : {612.f, 100.f}) {                  // also if the player has moved the boxes down
        player.net.Do([=] { FrameSetRect(GmViewChildFrame(GM_CHILD_MISSION_STATUS), {362, y}, {300, 60}); });
        player.AdvanceTime(100);
        EXPECT_EQ(player.FindText("\"17\"").y, player.FindText("\"4\"").y) << "the boxes must be side by side";
    }
    player.net.Do([] { MsCliOnScoreBoxRemoved(1); });
    player.AdvanceTime(100);
    EXPECT_FALSE(IsDrawn("\"17\""));
}

TEST(Scores, BoxWithoutANameShowsItsTimer) {
    constexpr u32 box = 1, hasTimer = 2, noIcon = 18;
    Player player;
    player.EnterWorld();
    const auto showBox = [&](const char16_t* name) {
        player.net.Do([&] { MsCliOnScoreBox(box, hasTimer, 0, Plain(u"Relic").c_str(), ~0u, name, ~0u, noIcon, 0); });
    };
    showBox(nullptr);
    EXPECT_TRUE(player.WaitForText("\"00:00\""));
    showBox(Plain(u"Otters").c_str());
    EXPECT_TRUE(player.WaitForText("Otters"));
    EXPECT_FALSE(IsDrawn("\"00:00\""));
}

TEST(Scores, LongNameDoesNotPushScoreOutOfBox) {
    constexpr u32 box = 1, hasFrame = 4, icon = 1;
    Player player;
    player.EnterWorld();
    player.net.Do([] {
        MsCliOnScoreBox(box, hasFrame, 0, Plain(u"Honourable Brotherhood of Wandering Larks").c_str(), ~0u,
                        Plain(u"17").c_str(), ~0u, icon, 1);
    });
    EXPECT_TRUE(player.WaitForText("\"17\""));
    const f32 boxBottom = player.Query([] {
        HFrame frame = GmViewChildFrame(GM_CHILD_MISSION_STATUS);
        for (u32 child : {0u, 0u, box})
            frame = FrameGetChild(frame, child);
        return FrameMapPoint(frame, {0, 0}, 0).y;
    });
    FrameRect iconRect = {};
    for (const std::string& line : GetDrawnLines())
        if (line.find(StrFormat("@%u", SCORE_FILE_ICONS)) != line.npos)
            std::istringstream(line) >> iconRect.left >> iconRect.bottom >> iconRect.right >> iconRect.top;
    EXPECT_GE(iconRect.bottom, boxBottom);
    EXPECT_GT(iconRect.top, iconRect.bottom + 20);
}

TEST(MapsAndLists, SurviveRandomMessages) {
    // Quests, flags, markers and drawings, objectives and scores, books, tournaments, matches, score boxes, battles.
    constexpr std::pair<u32, u32> codeRanges[] = {{73, 84}, {103, 103}, {138, 147}, {154, 154}, {188, 190}, {192, 195},
                                                  {313, 315}, {372, 382}, {414, 415}, {423, 424}, {436, 440}};
    std::vector<MsgRecvEntry> entries;
    for (const MsgTables* tables : GameMsgAllTables())
        for (const MsgRecvEntry& entry : tables->receive)
            for (const auto& [first, last] : codeRanges)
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
            TestGameServer server(TestGameServer::Beside{});
            for (u32 i = 0; i < 60; ++i)
                server.SendRandomMessage({.receive = entries}, random);
        });
        player.net.AdvanceTime(50);
    }
}
