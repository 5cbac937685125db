/*
 * Each test prepares a client with messages from a simulated server, works its windows with
 * clicks, drags, typed text and commands, and compares the requests that come out with a table of
 * rows. Check gets the rows together with a step that prepares them. Many steps are lambdas,
 * because a frame or label has to be looked up when the step runs, often in a window that isn't
 * open while the table is built. Rows of a table share one client, so moved skills, added
 * mercenaries and counted changes carry over, and the order of rows matters.
 */
#include "Engine/AgentView/AvApi.h"
#include "Engine/Controls/CtlPage.h"
#include "Game/Client/AcctCliTemplate.h"
#include "Game/Client/ChCliObject.h"
#include "Game/Client/ChCliPlayer.h"
#include "Game/Client/ChCliSkill.h"
#include "Game/Client/CharData.h"
#include "Game/Client/MsCli.h"
#include "Game/Const/ConstChar.h"
#include "Practice/ServerClerk.h"
#include "Practice/ServerSocial.h"
#include "Tests/Ui/Game/SkillPlayer.h"
#include "Tests/Ui/SentAsShown/SentAsShown.h"
#include "Ui/Game/GmCommand.h"
#include "Ui/Game/GmCoreAction.h"
#include "Ui/Game/GmViewInt.h"
#include "Ui/Game/Item/GmStylistParts.h"
#include "Ui/Game/Template/Templates.h"

#include <filesystem>

namespace {

// Tests requests for the player's character and heroes: quests, journeys, looks, skills and templates. SentAsShown.h
// explains the tables.
//
// In the requests, skills have their numbers from SkillPlayer, and the hero is number 40.

// The player's character and its inventory, in requests
const std::string AGENT = std::to_string(SERVER_PLAYER_AGENT), INVENTORY = std::to_string(SERVER_INVENTORY);

TEST_F(SentAsShown, QuestsAreAbandonedAsSelected) {
    constexpr u32 road = 100'811, wisp = 100'817, feathers = 100'949;       // numbers of strings
    // Returns a step instead of sending at once, so that a quest can also arrive in the middle of
    // a row. The inner lambda copies quest and name, because these parameters are gone by the time
    // it runs.
    const auto addQuest = [&](u32 quest, u32 name) {
        return [=, this] {
            const std::u16string text = ServerEncoded(name);
            Receive(MSG_QUEST, quest, 0.f, 0.f, 0, SERVER_TOWN, 0, text.c_str(), text.c_str(), text.c_str(), 0);
            AdvanceTime(300);
        };
    };
    Do(addQuest(21, road));
    Do(addQuest(22, wisp));
    OpenWindow(GM_WINDOW_QUESTS);
    // Nothing here takes a quest off the list after the request, so Restless Wisp can be selected
    // again in later rows. In the last row, quest 23 arrives while the question is open, and OK
    // must still abandon 22, which the question was about.
    const Row rows[] = {
        {"quest", {"Restless Wisp", "\"Abandon\"", "\"OK\""},
         "Abandon this quest? All your progress on it will be lost. OK Cancel", "abandon quest 22"},
        {"another quest", {"Restless Wisp", "Road Ends", "\"Abandon\"", "\"OK\""},
         "Abandon this quest? All your progress on it will be lost. OK Cancel", "abandon quest 21"},
        {"new quest while the question is open", {"Restless Wisp", "\"Abandon\"", addQuest(23, feathers), "\"OK\""},
         "Abandon this quest? All your progress on it will be lost. OK Cancel", "abandon quest 22"},
    };
    Check(forgetRequests, question, rows);

    // The compass leads to the selected quest, also on the next map.
    TakeSent(REQUEST_SET_CURRENT_QUEST);
    // Earlier requests have just been taken out, so the one that is read next comes from this
    // click.
    Click("Restless Wisp");
    EXPECT_EQ(TakeSent(REQUEST_SET_CURRENT_QUEST), "22, 0");
    // A mission goal can be followed instead of a quest. Clicking its heading must clear the
    // current quest, and exactly once.
    Receive(MSG_OBJECTIVE, 1, 0, ServerEncoded(feathers).c_str());
    AdvanceTime(300);
    Click("\"Mission goals\"");
    EXPECT_EQ(CountSent(REQUEST_CLEAR_CURRENT_QUEST), 1u);
}

// The request contains the map, the region, the district and the language.
TEST_F(SentAsShown, TravelGoesToNamedPlace) {
    const char* ownDistrict = "\"America (English), district 1";
    // The first click opens the list at the current district, the second picks from it. The rows
    // differ only in the second number of the request: 0 for America, 254 for International.
    const Row rows[] = {
        {"district", {ownDistrict, "\"America (English), any", "\"Yes\""},
         "Do you want to change to that district? Yes No", "travel 799, 0, 0, 0, 1"},
        {"another region", {ownDistrict, "International, any", "\"Yes\""},
         "Do you want to change to that district? Yes No", "travel 799, 254, 0, 0, 1"},
    };
    Check(forgetRequests, question, rows);

    // The spot to click is 40 away from the label along y: a label at (300, 200) gives a click at
    // (300, 240). The label is searched for when the step runs, since the map isn't open while the
    // table is built.
    const auto clickAbove = [&](const char* name, u32 times = 1) {
        return [=, this] {
            const Vec2 label = FindText(name);
            net.Window().Click(label.x, label.y + 40, times);
            AdvanceTime(500);
        };
    };
    const Step openMap = [&] {
        Do(forgetRequests);
        // The command toggles the map, so it may be given only while the map is closed. Otherwise
        // it would close the map, and the rows would find no labels.
        if (!GetChild(GM_CHILD_WORLD_MAP))
            net.Do(GmViewToggleWorldMap);
        AdvanceTime(1500);
    };
    const char* districts = "\"America (English), any";
    // Five empty arrays leave the client without known places, so a place has to be unlocked
    // before the map is of use again. The table doesn't restore the others, so a row after this
    // one can rely only on The Grey Reach.
    const Step forgetPlaces = [&] {
        Receive(MSG_MAP_SETS, 0, nullptr, 0, nullptr, 0, nullptr, 0, nullptr, 0, nullptr);
    };
    const Step discoverGreyReach = [&] {
        Receive(MSG_MAP_UNLOCKED, SERVER_CAMP, 0);
        AdvanceTime(500);
    };
    // The place clicked last counts: after The Grey Reach (798) and Alder Quay (194), Enter
    // travels to 194. A double click needs no Enter.
    const Row places[] = {
        {"place", {clickAbove("The Grey Reach"), pressEnter}, "", "travel 798, 0, 0, 0, 1"},
        {"another place", {clickAbove("The Grey Reach"), clickAbove("Alder Quay"), pressEnter},
         "", "travel 194, 0, 0, 0, 1"},
        {"another district", {clickAbove("The Grey Reach"), districts, "International, any", "\"Travel\""},
         "", "travel 798, 254, 0, 0, 1"},
        {"new place", {forgetPlaces, discoverGreyReach, clickAbove("The Grey Reach"), pressEnter},
         "", "travel 798, 0, 0, 0, 1"},
        {"double click", {clickAbove("The Grey Reach", 2)}, "", "travel 798, 0, 0, 0, 1"},
    };
    Check(openMap, noDescription, places);
}

TEST_F(SentAsShown, AppearanceChangesAsPreviewed) {
    enum : u32 { APPLY = 0, RANDOM = 3, PREVIEW = 4, FIRST_PICKER = 14 };
    constexpr u32 makeovers = 101;
    Receive(MSG_ACCOUNT_FEATURE, makeovers, 9, 0);
    // The function apply compares everything that was sent with a single request, so nothing from
    // before may be left.
    TakeAllSent();
    // RecordPreview is attached to the preview's frame and keeps the previewed appearance in
    // g_preview. It belongs to that one frame, so it is attached again whenever the window is
    // opened.
    const auto openWindow = [&] {
        OpenWindow(GM_WINDOW_HAIR_STYLE);
        AdvanceTime(1000);
        net.Do([&] { FrameAddProc(FrameGetChild(GmViewGetWindow(GM_WINDOW_HAIR_STYLE), PREVIEW), RecordPreview); });
    };
    // The request must carry the number that the preview showed last. The text in g_preview begins
    // with a space, so that it can be appended directly to the name of the request.
    const auto apply = [&] {
        Click(FindFrame(GM_WINDOW_HAIR_STYLE, {APPLY}));
        EXPECT_EQ(ReadTexts(question()), "Use one makeover for this? Yes No");
        Click("\"Yes\"");
        EXPECT_EQ(TakeAllSent(), "change hair style" + g_preview);
    };
    const u32 appearance = Query(StylistGetOwnAppearance);
    // The pickers are children 14 to 17, in the order of the fields listed here. The list and the
    // counter advance together, so a field in another place would be tested with the wrong picker.
    for (u32 picker = FIRST_PICKER; const u32 field : {CHAR_HAIR_STYLE, CHAR_HAIR_COLOR, CHAR_FACE, CHAR_SKIN_COLOR}) {
        openWindow();
        // Takes the option after the character's own, so that the preview has to change: with hair
        // style 4, it clicks option 5. This needs an appearance that isn't at the last option of a
        // picker.
        const u32 option = CharCliUnpackAppearance(field, appearance) + 1;
        const HFrame options = FindFrame(GM_WINDOW_HAIR_STYLE, {picker++});
        Click(Query([=] { return HFrame(FrameSendMessage(options, STYLIST_OPTIONS_GET_TILE, option)); }));
        // Only one field of the packed number goes up by 1. The variable appearance isn't updated
        // after a request, so each pass expects to start from the original looks again.
        EXPECT_EQ(g_preview, StrFormat(" %u", appearance + CharCliPackAppearance(field, 1)));
        apply();
    }
    openWindow();
    // The text may still hold the last choice from the loop above. Then the condition below would
    // be false at once, and the random button would never be clicked.
    g_preview = StrFormat(" %u", appearance);
    for (u32 i = 0; i < 9 && g_preview == StrFormat(" %u", appearance); ++i)        // it can choose the same again
        Click(FindFrame(GM_WINDOW_HAIR_STYLE, {RANDOM}));
    apply();
}

TEST_F(SentAsShown, MercenaryInSelectedSlotIsDismissed) {
    enum : u32 { VOICE_ARROWS = 4, PICKER = 7 };
    constexpr u32 mercenarySlots = 119;
    // There are four slots. Two are filled below, which makes slot 2 the first free one.
    Receive(MSG_ACCOUNT_FEATURE, mercenarySlots, 4, 0);
    const auto addMercenary = [&](u32 slot, const char16_t* name) {
        return [=, this] {
            // The slot decides which hero number a mercenary has: in the rows, slot 1 is hero 29
            // and slot 2 is hero 30.
            const u32 hero = Query([=] { return ConstCharGetMercenaryHero(slot); });
            Receive(MSG_MERCENARY_AVAILABLE, hero, 20, 1, 0, 0, 0, 0, 0, Query(StylistGetOwnAppearance), 0, 0, 0, 0, 0,
                    0, 0, 0, 0, 0, name);
        };
    };
    addMercenary(0, u"Old Friend")();
    addMercenary(1, u"New Friend")();
    const auto select = [&](u32 slot) {
        return [=, this] {
            const HFrame slots = FindFrame(GM_WINDOW_MERCENARIES, {PICKER});
            Click(Query([=] { return HFrame(FrameSendMessage(slots, STYLIST_OPTIONS_GET_TILE, slot)); }));
        };
    };
    // Closing the window first lets each row start without the slot and the voice that the row
    // before has chosen.
    const Step openWindow = [&] {
        net.Do([] { GmViewCloseWindow(GM_WINDOW_MERCENARIES); });
        OpenWindow(GM_WINDOW_MERCENARIES);
    };
    // The window isn't open yet, so the step gets the path to the arrows instead of a frame.
    const Step nextVoice = ClickUpArrow(InWindow(GM_WINDOW_MERCENARIES, {VOICE_ARROWS}));
    // The last number of a request is the voice, or 0 for a dismissal, which also wants the name
    // typed in. The last row fills slot 2, which the first two rows need free, so it has to stay
    // at the end. It expects no request, although slot 3 is free.
    const Row rows[] = {
        {"enlist in the free slot", {select(2), "\"Enlist\""}, "", "remove hero 30; set mercenary 30, 1"},
        {"enlist with another voice", {select(2), nextVoice, "\"Enlist\""}, "", "remove hero 30; set mercenary 30, 2"},
        {"dismiss", {select(1), "\"Dismiss\"", u"New Friend", pressEnter}, "", "remove hero 29; set mercenary 29, 0"},
        {"enlist the same character again", {addMercenary(2, u"Ada Practice"), select(3), "\"Enlist\""}, "", ""},
    };
    Check(openWindow, noDescription, rows);
}

TEST_F(SentAsShown, ClickedTitleIsWornOrTakenOff) {
    OpenWindow(GM_WINDOW_ATTRIBUTES);
    // The page of titles is opened once for both rows, as the step between them only forgets
    // requests.
    Click("\"Titles");
    const Row rows[] = {
        {"wear", {"\"Stroller"}, "", "wear title 0"},
        {"take off", {"\"Stroller", "\"Stroller"}, "", "remove title"},
    };
    Check(forgetRequests, noDescription, rows);
}

TEST_F(SentAsShown, ConversationsContinueAsAnswered) {
    enum : u32 { LIST = 3, BUTTON = 12, WEB_PAGE = 28 };
    // The answer with the number in closes ends the conversation without a request. The last value
    // of an answer is noSkill where no skill belongs to it, and the answer with a web page has the
    // page there.
    constexpr u32 noSkill = ~0u, closes = 128, page = 1;
    // Sends the text, then the speaker, then the answers, and openChest keeps the same order. The
    // numbers 1 to 5 are what the requests must contain.
    const Step talk = [&] {
        Receive(MSG_SPEECH, ServerEncoded(100'902).c_str());
        Receive(MSG_SPEAKER, SERVER_WARDEN);
        Receive(MSG_DIALOG_ANSWER, LIST, ServerEncoded(25).c_str(), 1, noSkill);
        Receive(MSG_DIALOG_ANSWER, LIST, ServerEncoded(26).c_str(), 2, noSkill);
        Receive(MSG_DIALOG_ANSWER, BUTTON, ServerEncoded(35).c_str(), 3, noSkill);
        Receive(MSG_DIALOG_ANSWER, BUTTON, ServerEncoded(19).c_str(), 4, noSkill);
        Receive(MSG_DIALOG_ANSWER, WEB_PAGE, ServerEncoded(697).c_str(), 5, page);
        Receive(MSG_DIALOG_ANSWER, LIST, ServerEncoded(40).c_str(), closes, noSkill);
    };
    // Presses on the answer but releases at (1, 1), far from it, which must not count as a click.
    const Step pressAndLeaveYes = [&] { Drag(FindText("\"Yes\""), {1, 1}); };
    // Puts the question of gadget 7 in place of the open conversation. Both have a Yes, so the
    // expected "answer gadget 6" shows that the newer question is answered, and with its own kind
    // of request.
    const Step openChest = [&] {
        constexpr u32 chest = 7;
        Receive(MSG_GADGET_SPEECH, ServerEncoded(100'902).c_str());
        Receive(MSG_GADGET_SPEAKER, chest);
        Receive(MSG_DIALOG_ANSWER, LIST, ServerEncoded(25).c_str(), 6, noSkill);
    };
    // Turns to the character who is speaking already. The answers on display must remain usable.
    const Step talkAgain = [&] {
        net.Do([] {
            AgentViewSelect(SERVER_WARDEN);
            GmCoreActionPerform(GM_ACTION_TALK, SERVER_WARDEN, true);
        });
    };
    const Step die = [&] { Receive(MSG_AGENT_STATE, SERVER_PLAYER_AGENT, COMBAT_DEAD); };
    const Step revive = [&] { Receive(MSG_AGENT_STATE, SERVER_PLAYER_AGENT, 0); };
    // Cancelling the web page still sends answer 5. In the last row, the click on No by a dead
    // character must not use up the conversation, because Yes has to work after the revival.
    const Row rows[] = {
        {"first answer", {"\"Yes\""}, "", "answer 1"},
        {"second answer", {"\"No\""}, "", "answer 2"},
        {"first button", {"\"Accept\""}, "", "answer 3"},
        {"second button", {"\"Decline\""}, "", "answer 4"},
        {"after a web page was declined", {"\"Destinations\"", "\"Cancel\""}, "", "answer 5"},
        {"end of the conversation", {"\"Close\""}, "", ""},
        {"pointer leaves the answer", {pressAndLeaveYes}, "", ""},
        {"after turning to the same character again", {talkAgain, "\"Yes\""}, "", "answer 1"},
        {"question of a chest", {openChest, "\"Yes\""}, "", "answer gadget 6"},
        {"after an answer that a dead character couldn't give", {die, "\"No\"", revive, "\"Yes\""}, "", "answer 1"},
    };
    Check(talk, noDescription, rows);
}

// Adds a hero to the player's party.
constexpr u32 HERO_AGENT = SERVER_HIRELING;
// The second message ties hero 3 to HERO_AGENT, and the following ones name only the agent. The
// hero joins the party last, when its attributes, professions and skills are already known.
void AddHero(ServerLink& link, u32 profession, const SkillPlayer::Bar& skills = {}) {
    constexpr u32 hero = 3, level = 20, points = 200, copies[SKILLBAR_SLOTS] = {};
    link.Send(MSG_HERO_AVAILABLE, hero, level, profession, 0, 0, 0, 0, 0);
    link.Send(MSG_HERO_ACTIVATED, hero, HERO_AGENT, SERVER_HERO_INVENTORY, 0);
    link.Send(MSG_ATTRIBUTES_BEGIN, HERO_AGENT, points, points);
    link.Send(MSG_PROFESSIONS, HERO_AGENT, profession, 0, 0);
    link.Send(MSG_SKILL_BAR, HERO_AGENT, std::size(skills), skills.data(), std::size(copies), copies, 1);
    link.Send(MSG_HERO_JOINED, SERVER_PARTY, SERVER_PLAYER, HERO_AGENT, hero, level);
}

// Opens the window for builds in the constructor, so that a test can look up its frames even while
// building a table. The helpers return steps that search for slots and names anew each time they
// run.
class BuildRequests : public SentAsShown {
protected:
    enum : u32 { DECK = 7, BAR = 2 };

    BuildRequests() { OpenWindow(GM_WINDOW_DECK_BUILDER); }
    Vec2 GetSlot(u32 slot) { return GetCentre(FindFrame(GM_WINDOW_DECK_BUILDER, {DECK, BAR, slot})); }
    // The pointer rests for a while so that the tooltip has time to appear.
    Step PointAtSlot(u32 slot) {
        return [=, this] {
            const Vec2 position = GetSlot(slot);
            net.Window().Move(position.x, position.y);
            AdvanceTime(1000);
        };
    }
    Step DragSlot(u32 from, u32 to) {
        return [=, this] { Drag(GetSlot(from), GetSlot(to)); };
    }
    // The buttons that change an attribute's rank are to the left of its name.
    Step ClickLeftOf(const char* attribute, f32 distance) {
        return [=, this] {
            const Vec2 name = FindText(attribute);
            net.Window().Click(name.x - distance, name.y);
        };
    }
    // The distances count from the position found for the name: with the name at x = 300, raising
    // clicks at 218 and lowering at 190.
    Step RaiseRank(const char* attribute) { return ClickLeftOf(attribute, 82); }
    Step LowerRank(const char* attribute) { return ClickLeftOf(attribute, 110); }
};

TEST_F(BuildRequests, MoveSkillUnderPointer) {
    // Swaps remain from row to row. Skill 1 in slot 0 changes places with 3201 from slot 2, so the
    // second row finds 3201 in slot 0, in the tooltip as well as in the request. An empty target
    // leads to another request, which names slot 7 instead of a second skill.
    const Row rows[] = {
        {"swap", {PointAtSlot(0), DragSlot(0, 2)},
         "Catch Your Breath 2 4 Knack. Regain  60  health. (Field Craft)", "swap skills " + AGENT + ", 1, 0, 3201, 0"},
        {"the skill that is there now", {PointAtSlot(0), DragSlot(0, 4)},
         "Fleet of Foot 5 15 Posture. (10 seconds.) Run 25% faster.", "swap skills " + AGENT + ", 3201, 0, 3203, 0"},
        {"to an empty slot", {PointAtSlot(1), DragSlot(1, 7)},
         "Creeping Chill 10 2 20 Spell. Deals  15  damage. Chills for 30 seconds. (Ill Wishing)",
         "move skill " + AGENT + ", 100, 0, 7"},
    };
    Click("\"No attribute (");                        // the tooltips would cover this group
    Check(forgetRequests, tooltip, rows);
}

// A request to raise or lower a rank contains the character, the number of the change, and the attribute.
TEST_F(BuildRequests, ChangeNamedSkillAndAttribute) {
    const auto equip = [&](const char* skill, u32 slot) {
        return [=, this] { Drag(FindText(skill), GetSlot(slot)); };
    };
    const Step learnElite = [&] { Receive(MSG_SKILL_LEARNT, SkillPlayer::STAND_FIRM, 1); };
    // The list has to follow both messages: the name disappears with the first and is back after
    // the second, as the first row needs it for dragging.
    Receive(MSG_SKILL_LOST, SkillPlayer::GLOW);
    AdvanceTime(500);
    EXPECT_FALSE(IsDrawn("\"Hearth Glow"));
    Receive(MSG_SKILL_LEARNT, SkillPlayer::GLOW, 1);
    // Picking up and dropping are separate steps, so that the server can replace the skill in slot
    // 0 between them. The drop must then send nothing, because the skill being dragged has left
    // that slot.
    const Step pickUpSkill = [&] { PickUp(FindFrame(GM_WINDOW_DECK_BUILDER, {DECK, BAR, 0})); };
    const Step replaceSkill = [&] { Receive(MSG_SKILL_IN_SLOT, SERVER_PLAYER_AGENT, 0, SkillPlayer::VIGIL, 0); };
    const Step dropSkill = [&] { DropOn(FindFrame(GM_WINDOW_DECK_BUILDER, {DECK, BAR, 2})); };
    // Equipping empties the slot of the skill that has to give way: Hearth Glow leaves slot 3
    // before it goes to slot 7, and a second elite skill in slot 0 empties slot 6. The changes of
    // ranks are numbered through the last three rows as 0, 1 and 2, so another such row before
    // them would shift the numbers.
    const Row rows[] = {
        {"equip a skill", {equip("\"Hearth Glow", 7)},
         "", "put skill in slot " + AGENT + ", 3, 0, 0; put skill in slot " + AGENT + ", 7, 3202, 0"},
        {"move a skill that has been replaced in the meantime", {pickUpSkill, replaceSkill, dropSkill}, "", ""},
        {"equip a second elite skill", {learnElite, "\"Brawn (", equip("\"Stand Firm", 0)},
         "", "put skill in slot " + AGENT + ", 6, 0, 0; put skill in slot " + AGENT + ", 0, 3212, 0"},
        {"raise", {RaiseRank("\"Ill Wishing\"")}, "", "raise attribute " + AGENT + ", 0, 7"},
        {"raise another attribute", {RaiseRank("\"Brawn\"")}, "", "raise attribute " + AGENT + ", 1, 17"},
        {"lower", {LowerRank("\"Brawn\"")}, "", "lower attribute " + AGENT + ", 2, 17"},
    };
    Check(forgetRequests, noDescription, rows);
}

// The hero has a profession of a campaign that the account doesn't own.
TEST_F(BuildRequests, ApplyToSelectedCharacter) {
    enum : u32 { ROSTER = 0, TEMPLATES = 2, PROFESSIONS = 4 };
    constexpr u32 ownCampaigns = 1, profession = 7, knifeWork = 29;
    Receive(MSG_CAMPAIGNS, ownCampaigns, ownCampaigns, 1, 1);
    Receive(MSG_SKILL_UNLOCKED, SkillPlayer::GLOW, 1);
    // The lambda captures nothing and can use profession only because it is constexpr.
    RunOnServer([](ServerLink& link) { AddHero(link, profession); });
    // The build has the hero's profession but no skills, so loading it must empty the whole bar,
    // hence the eight zeros in the request.
    const SkillTemplate build = {.primary = profession, .attributeCount = 1, .attributes = {knifeWork}, .ranks = {2}};
    net.Do([&] { AcctCliTemplateSaveSkill(u"Knives", build); });

    // The entries of the roster have the agent's number as their child number.
    const auto select = [&](u32 character) {
        return [=, this] { Click(FindFrame(GM_WINDOW_DECK_BUILDER, {ROSTER, character})); };
    };
    // The bar is looked up while the table is built, which works because the fixture has already
    // opened the window. The frame has to last until its row runs; only slot 7 is looked up at
    // that time.
    const auto dragGlowTo = [&](HFrame bar) {
        return [=, this] { Drag(FindText("\"Hearth Glow"), GetCentre(Query([=] { return FrameGetChild(bar, 7); }))); };
    };
    const Step openTemplates = [&] { Click(FindFrame(GM_WINDOW_DECK_BUILDER, {TEMPLATES})); };
    const Step openProfessions = [&] { Click(FindFrame(GM_WINDOW_DECK_BUILDER, {PROFESSIONS})); };
    // After these two messages, the window must return to the player without a click. Nothing
    // brings the hero back, so the row that uses this has to be the last.
    const Step heroLeaves = [&] {
        Receive(MSG_HERO_LEFT, SERVER_PARTY, SERVER_PLAYER, HERO_AGENT);
        Receive(MSG_HERO_DEACTIVATED, HERO_AGENT);
    };
    // Changes of ranks are numbered separately for each character: the hero's is 0, and the
    // player's later ones are 0 and 1. While the hero is selected, a drop on the player's own bar
    // must send nothing.
    const Row rows[] = {
        {"raise", {select(HERO_AGENT), RaiseRank("\"Knife Work\"")}, "", "raise attribute 40, 0, 29"},
        {"second profession", {select(HERO_AGENT), openProfessions, "/ Healer"}, "", "set secondary profession 40, 3"},
        {"equip a skill", {select(HERO_AGENT), dragGlowTo(FindFrame(GM_WINDOW_DECK_BUILDER, {DECK, BAR}))},
         "", "put skill in slot 40, 7, 3202, 0"},
        {"drop it on the player's bar", {select(HERO_AGENT), dragGlowTo(GetChild(GM_CHILD_SKILL_BAR))}, "", ""},
        {"template", {select(HERO_AGENT), openTemplates, "Load a template", "\"Knives\"", "\"Load\""},
         "", "set all attributes 40, [29], [2]; skill bar 40, [0, 0, 0, 0, 0, 0, 0, 0]"},
        {"player after the hero", {select(HERO_AGENT), select(SERVER_PLAYER_AGENT), RaiseRank("\"Ill Wishing\"")},
         "", "raise attribute " + AGENT + ", 0, 7"},
        {"player after the hero has left", {select(HERO_AGENT), heroLeaves, RaiseRank("\"Brawn\"")},
         "", "raise attribute " + AGENT + ", 1, 17"},
    };
    Check(forgetRequests, noDescription, rows);
    // A saved template outlasts the test, and this fixture has no destructor that deletes it.
    net.Do([] { AcctCliTemplateDelete(AcctCliTemplateFind(TEMPLATE_SKILLS, u"Knives")); });
}

// Sends the player again with CHAR_PVP set but with the number and looks that the client already
// has. This happens in the constructor, so derived fixtures can count on it in theirs.
class PvpRequests : public SentAsShown {
protected:
    PvpRequests() {
        Receive(MSG_PLAYER, Query(MsCliGetPlayerNumber), SERVER_PLAYER_AGENT, Query(StylistGetOwnAppearance), 0,
                CHAR_PVP, 0, u"Ada Practice");
    }
};

TEST_F(PvpRequests, CreateSelectedItem) {
    // A new window drops the item, the upgrades and the dye of the row before. The list of
    // equipment that follows is empty, so it adds no choice of its own.
    const Step openWindow = [&] {
        net.Do([] { GmViewCloseWindow(GM_WINDOW_PVP_EQUIPMENT); });
        OpenWindow(GM_WINDOW_PVP_EQUIPMENT);
        Receive(MSG_PVP_EQUIPMENT, OWN, 0);
    };
    const Step clickBlue = [&] {
        enum : u32 { TABS = 3, OFF_HAND = 2, DYES = 0, BLUE = 1 };
        const HFrame tabs = FindFrame(GM_WINDOW_PVP_EQUIPMENT, {TABS});
        // The page control has to be asked for the page of the off hand, and the dyes are a child
        // of that page. Blue is child 1 there but colour 2 in the request, where the undyed shield
        // has 9.
        Click(Query([=] {
            const HFrame page = HFrame(FrameSendMessage(tabs, CTL_PAGE_GET, OFF_HAND));
            return FrameGetChild(FrameGetChild(page, DYES), BLUE);
        }));
    };
    // The list has one entry: item 2 in the main hand with upgrade 2 and colour 9. It arrives
    // after the player has chosen upgrade 3, and the expected [3] shows that it must not override
    // the choice.
    const Step receiveEquipment = [&] { Receive(MSG_PVP_EQUIPMENT, OWN, 1, EQUIP_MAIN_HAND, 2, 1, 2, 0, 0, 9); };
    // Clicking the text in intoBags turns equipping off. Requests with this click end in 9, 255,
    // while the shields, which are equipped, end in 1, 0.
    const char *offHand = "\"Off hand\"", *intoBags = "Equip it at once", *create = "\"Create\"";
    // Upgrades belong to the item they were chosen for: after Keen Edge, a click on Chest gives
    // item 5 with an empty list.
    const Row rows[] = {
        {"sword", {intoBags, create}, "", "set pvp equipment " + INVENTORY + ", 2, [], 9, 9, 255"},
        {"upgrade", {"Grip of Patience", intoBags, create},
         "", "set pvp equipment " + INVENTORY + ", 2, [3], 9, 9, 255"},
        {"upgrade that was chosen before the list of equipment arrived",
         {"Grip of Patience", receiveEquipment, intoBags, create},
         "", "set pvp equipment " + INVENTORY + ", 2, [3], 9, 9, 255"},
        {"two upgrades", {"Keen Edge", "Grip of Patience", intoBags, create},
         "", "set pvp equipment " + INVENTORY + ", 2, [2, 3], 9, 9, 255"},
        {"another item after choosing an upgrade", {"Keen Edge", "\"Chest\"", intoBags, create},
         "", "set pvp equipment " + INVENTORY + ", 5, [], 9, 9, 255"},
        {"shield in the hand", {offHand, create}, "", "set pvp equipment " + INVENTORY + ", 4, [], 9, 1, 0"},
        {"dyed shield", {offHand, clickBlue, create}, "", "set pvp equipment " + INVENTORY + ", 4, [], 2, 1, 0"},
    };
    Check(openWindow, noDescription, rows);
}

class TemplateRequests : public PvpRequests {
protected:
    // The second pair of templates is the first with its skills swapped, rank 3 instead of 2 and
    // colour 2 instead of 9, so a request shows which one was loaded: [1, 3201] or [3201, 1]. The
    // same objects are changed between the saves, so the order of these calls matters.
    TemplateRequests() {
        constexpr u32 brawn = 17;
        SkillTemplate skills = {.primary = 1,
                                .secondary = 4,
                                .attributeCount = 1,
                                .attributes = {brawn},
                                .ranks = {2},
                                .skills = {SkillPlayer::REST, SkillPlayer::FLEET}};
        EquipmentTemplate equipment = {1, {{.slot = EQUIP_OFF_HAND, .item = 4, .color = 9}}};
        net.Do([&] {
            AcctCliTemplateSaveSkill(u"First", skills);
            AcctCliTemplateSaveEquipment(u"First", equipment);
            std::swap(skills.skills[0], skills.skills[1]);
            skills.ranks[0] = 3;
            equipment.items[0].color = 2;
            AcctCliTemplateSaveSkill(u"Second", skills);
            AcctCliTemplateSaveEquipment(u"Second", equipment);
        });
    }
    // Deletes the templates. Otherwise, they would appear in the next tests in this process.
    ~TemplateRequests() override {
        // XDG_DATA_HOME has to be set, and to a directory meant for tests, because the folder goes
        // with everything in it, including what the rows have saved.
        std::filesystem::remove_all(std::getenv("XDG_DATA_HOME") + std::string("/Templates"));
    }
    // The keys that open the lists of templates
    enum : u32 { EQUIPMENT_KEY = GM_KEY_TEMPLATES, SKILLS_KEY };
    // SKILLS_KEY is the value after GM_KEY_TEMPLATES, so these two commands have to stay
    // neighbours. The command goes straight to the handler, without a key press in the window.
    Step Press(u32 command) {
        return [=, this] { net.Do([=] { GmViewOnKeyDown({command}); }); };
    }
};

TEST_F(TemplateRequests, LoadSelectedTemplate) {
    // With this shield in the off hand, loading a template must send nothing. The table doesn't
    // take the shield off again, so its row comes last.
    const Step wearFoundShield = [&] {
        constexpr u32 shield = 100;
        Give(shield, {.info = {.type = ITEM_TYPE_SHIELD}, .bag = SERVER_WORN, .slot = EQUIP_OFF_HAND});
    };
    // In the last row, Load follows Refresh directly, so reading the list again must keep the
    // selection.
    const Row rows[] = {
        {"template", {"\"First\"", "\"Load\""},
         "First Fighter 2 Brawn Template code",
         "set all attributes " + AGENT + ", [17], [2]; skill bar " + AGENT + ", [1, 3201, 0, 0, 0, 0, 0, 0]"},
        {"another template", {"\"First\"", "\"Second\"", "\"Load\""},
         "Second Fighter 3 Brawn Template code",
         "set all attributes " + AGENT + ", [17], [3]; skill bar " + AGENT + ", [3201, 1, 0, 0, 0, 0, 0, 0]"},
        {"template in a list that was read again", {"\"First\"", "\"Refresh\"", "\"Load\""},
         "First Fighter 2 Brawn Template code",
         "set all attributes " + AGENT + ", [17], [2]; skill bar " + AGENT + ", [1, 3201, 0, 0, 0, 0, 0, 0]"},
    };
    enum : u32 { SUMMARY = 6 };
    Check(Press(SKILLS_KEY), InWindow(GM_WINDOW_TEMPLATE_LOAD_SKILL, {SUMMARY}), rows);
    // The lambda uses the local request by reference, so net.Do has to be finished with it before
    // this step returns.
    const Step openCodes = [&] {
        const TemplateCodeMsg request = {0, TEMPLATE_SKILLS, u"", u"Mine"};
        net.Do([&] { NotifyWindows(UI_MSG_TEMPLATE_CODE_OPEN, request); });
    };
    const Step clickCode = [&] {
        constexpr u32 edit = 4;
        Click(FindFrame(GM_WINDOW_TEMPLATE_CODE_SKILL, {edit}));
    };
    // With the window of codes closed, the name and the second click on Save go to the window that
    // saves the template.
    const Step closeCodes = [&] { net.Do([] { GmViewCloseWindow(GM_WINDOW_TEMPLATE_CODE_SKILL); }); };
    const char16_t* code = u"OQQAQBAkBByCyDyEyFyAAA";
    // Both rows expect this text: a code must give the same build when it is loaded at once and
    // when it is first saved as a template. The build has no attributes and leaves the eighth slot
    // empty.
    const std::string contents = "set secondary profession " + AGENT + ", 4; set all attributes " + AGENT +
                                 ", [], []; skill bar " + AGENT + ", [1, 100, 3201, 3202, 3203, 3204, 3205, 0]";
    const Row codes[] = {
        {"typed code", {clickCode, code, "\"Load\""}, "", contents},
        {"saved code",
         {clickCode, code, "\"Save\"", closeCodes, u"Gift", "\"Save\"", Press(SKILLS_KEY), "\"Gift\"", "\"Load\""},
         "", contents},
    };
    Check(openCodes, noDescription, codes);
    const Row equipment[] = {
        {"template", {"\"First\"", "\"Load\""}, "", "set pvp equipment " + INVENTORY + ", 4, [], 9, 1, 255"},
        {"another template", {"\"First\"", "\"Second\"", "\"Load\""},
         "", "set pvp equipment " + INVENTORY + ", 4, [], 2, 1, 255"},
        {"instead of a found shield", {wearFoundShield, "\"First\"", "\"Load\""}, "", ""},
    };
    Check(Press(EQUIPMENT_KEY), noDescription, equipment);
}

// Loads what has just been saved, so that the request shows what it was.
TEST_F(TemplateRequests, SaveAndLoadForSelectedCharacter) {
    constexpr u32 self = SERVER_PLAYER_AGENT, fighter = 1, brawn = 17, equipmentBag = 2, notInTemplates = 345;
    // The third skill is there to be left out: the template saved from this bar must load as [1,
    // 3201, 0, ...].
    RunOnServer([](ServerLink& link) {
        AddHero(link, fighter, {SkillPlayer::REST, SkillPlayer::FLEET, notInTemplates});
    });
    Receive(MSG_ATTRIBUTE_RANK, HERO_AGENT, brawn, 5, 7);    // the armour adds two ranks
    Receive(MSG_BAG, SERVER_HERO_INVENTORY, equipmentBag, BAG_INDEX_NONE, SERVER_HERO_WORN, EQUIP_NONE, 0);
    const Step receiveEquipment = [&] {             // the server also sends the hero's
        Receive(MSG_PVP_EQUIPMENT, OWN, 2, EQUIP_OFF_HAND, 4, 0, 0, 0, 0, 9, EQUIP_GLOVES, 6, 0, 0, 0, 0, 9);
        Receive(MSG_PVP_EQUIPMENT, SERVER_HERO_INVENTORY, 1, EQUIP_OFF_HAND, 5, 0, 0, 0, 0, 9);
    };
    // Arrives while the window for saving is open. The row expects rank 4, so the template must
    // take the rank at the moment of saving, and without the bonus that makes it 6.
    const Step lowerRank = [&] { Receive(MSG_ATTRIBUTE_RANK, HERO_AGENT, brawn, 4, 6); };
    // Selects the character before opening the menu, because the menu's commands apply to the
    // selected one.
    const auto choose = [&](u32 agent, const char* command) {
        return [=, this] {
            enum : u32 { ROSTER, MENU = 2 };
            Click(FindFrame(GM_WINDOW_DECK_BUILDER, {ROSTER, agent}));
            Click(FindFrame(GM_WINDOW_DECK_BUILDER, {MENU, 0}));
            Click(command);
        };
    };
    const char *load = "Load a template", *save = "Save as a template";
    // The click on Second replaces the typed name, so Second is overwritten and First keeps its
    // rank of 2, which the other rows rely on. In the last row, the list opened for the hero is
    // cancelled, and the next one must load for the player.
    const Row rows[] = {
        {"replace a template with the hero's skills",
         {choose(HERO_AGENT, save), receiveEquipment, lowerRank, u"First", "\"Second\"", "\"Save\"",
          choose(self, load), "\"Second\"", "\"Load\""},
         "", "set all attributes " + AGENT + ", [17], [4]; skill bar " + AGENT + ", [1, 3201, 0, 0, 0, 0, 0, 0]"},
        {"load for the hero", {choose(HERO_AGENT, load), "\"First\"", "\"Load\""},
         "", "set all attributes 40, [17], [2]; skill bar 40, [1, 3201, 0, 0, 0, 0, 0, 0]"},
        {"load for the player", {choose(HERO_AGENT, load), "\"Cancel\"", choose(self, load), "\"First\"", "\"Load\""},
         "", "set all attributes " + AGENT + ", [17], [2]; skill bar " + AGENT + ", [1, 3201, 0, 0, 0, 0, 0, 0]"},
    };
    Check([&] { OpenWindow(GM_WINDOW_DECK_BUILDER); }, noDescription, rows);

    // Frees the player's slot for gloves, so that the gloves of the third template can be put on.
    // As the test above shows, an item that is already worn can keep a template from sending a
    // request.
    Receive(MSG_ITEM_REMOVED, Query([] { return ItCliGetEquippedItem(OWN, EQUIP_GLOVES); }));
    const Step saveEquipment = [&] {
        const TemplateSaveMsg request = {TEMPLATE_EQUIPMENT, self};
        net.Do([&] { NotifyWindows(UI_MSG_TEMPLATE_SAVE_OPEN, request); });
    };
    const Step closeWindow = [&] { net.Do([] { GmViewCloseWindow(GM_WINDOW_TEMPLATE_SAVE_EQUIP); }); };
    // Puts the shield on and takes it off again. Each of the two moves must make the window ask
    // for the equipment anew, hence two equal requests.
    const Step changeShield = [&] {
        Receive(MSG_ITEM_MOVED, OWN, SHIELD, SERVER_WORN, EQUIP_OFF_HAND);
        Receive(MSG_ITEM_MOVED, OWN, SHIELD, FIRST_BAG_ID, 1);
    };
    // The inventory has its roster and menu under other child numbers than the window for builds,
    // so choose doesn't work there.
    const auto loadInInventory = [&](u32 agent) {
        return [=, this] {
            enum : u32 { EQUIPMENT = 7, ROSTER = 9, MENU = 16 };
            OpenWindow(GM_WINDOW_INVENTORY);
            Click(FindFrame(GM_WINDOW_INVENTORY, {ROSTER, agent}));
            Click(FindFrame(GM_WINDOW_INVENTORY, {EQUIPMENT, MENU, 0}));
            Click(load);
        };
    };
    // Until the equipment arrives, saving must leave Second as it was, with the shield in colour
    // 2. Afterwards, the template must hold the player's items 4 and 6 but not the hero's item 5,
    // which came at the same time. The request for the hero starts with inventory 2.
    const Row equipment[] = {
        {"template that can't be replaced before the equipment is received",
         {u"Second", "\"Save\"", closeWindow, Press(EQUIPMENT_KEY), "\"Second\"", "\"Load\""},
         "", "set pvp equipment " + INVENTORY + ", 4, [], 2, 1, 255"},
        {"equipment", {receiveEquipment, u"Third", "\"Save\"", Press(EQUIPMENT_KEY), "\"Third\"", "\"Load\""},
         "", "set pvp equipment " + INVENTORY + ", 4, [], 9, 1, 255; "
             "set pvp equipment " + INVENTORY + ", 6, [], 9, 6, 255"},
        {"load equipment for the hero", {loadInInventory(HERO_AGENT), "\"First\"", "\"Load\""},
         "", "set pvp equipment 2, 4, [], 9, 1, 255"},
        {"equipment that changes before it is saved", {changeShield},
         "", "get pvp equipment " + INVENTORY + "; get pvp equipment " + INVENTORY},
    };
    Check(saveEquipment, noDescription, equipment);
}

}  // namespace
