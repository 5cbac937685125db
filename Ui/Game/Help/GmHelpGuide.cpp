/*
 * Shows a search field for the wiki above a scrolled list of links that follow the player's
 * situation, such as quests, skills, maps and guilds. CHelpContent creates one
 * CHelpEntryGroupFrame for each GroupKind, and a group refills its list when an event concerns its
 * kind. The recently visited maps and used skills are kept in static lists, outside any frame. The
 * functions at the end add to these lists and broadcast the change, so that groups on display pick
 * it up.
 */
#include "Ui/Game/Help/GmHelpGuide.h"
#include "Base/Platform/OsUrl.h"
#include "Base/rtl/Log.h"
#include "Engine/Controls/CtlBtn.h"
#include "Engine/Controls/CtlEdit.h"
#include "Engine/Controls/CtlFrameList.h"
#include "Engine/Controls/CtlList.h"
#include "Engine/Controls/CtlView.h"
#include "Engine/Text/Text.h"
#include "Game/Client/ChCliAttrib.h"
#include "Game/Client/ChCliEvent.h"
#include "Game/Client/ChCliMap.h"
#include "Game/Client/ChCliPlayer.h"
#include "Game/Client/ChCliQuest.h"
#include "Game/Client/ChCliSkill.h"
#include "Game/Client/GuCli.h"
#include "Game/Client/MsCli.h"
#include "Game/Const/ConstChar.h"
#include "Game/Const/ConstMission.h"
#include "Game/Const/ConstSkill.h"
#include "Ui/Controls/UiCtlGroupHeader.h"
#include "Ui/Controls/UiCtlWebLink.h"
#include "Ui/UiApi.h"
#include "Ui/UiCtl.h"
#include "Ui/UiCtlHelpers.h"
#include "Ui/UiPage.h"

#include <set>

namespace {

struct VisitedMap {
    u32 map, instanceType;
    bool operator==(const VisitedMap&) const = default;
};
// Both lists outlive the panel, so one that is opened later still shows what was noted before.
std::vector<VisitedMap> s_visitedMaps;            // the last one first, like the skills
std::vector<u32> s_recentSkills;

// Puts an item first in a list of recent ones.
template <typename T>
void AddRecent(std::vector<T>& recent, const T& item, size_t maxCount, u32 changedEvent) {
    // Repeating the latest item changes nothing, so the groups aren't rebuilt for it.
    if (!recent.empty() && recent.front() == item)
        return;
    // Removing the item first keeps each entry unique: noting C in the list A, B, C gives C, A, B.
    std::erase(recent, item);
    recent.insert(recent.begin(), item);
    // Drops the oldest entries at the end. Because of std::min, the list can only shrink here and
    // never gains empty entries.
    recent.resize(std::min(recent.size(), maxCount));
    FrameBroadcastMessage(changedEvent);
}

// Returns the text for the type of a map, such as an outpost.
u32 GetMapTypeText(const VisitedMap& visitedMap) {
    constexpr u32 unknown = 3;
    // By MapRecord::kind, whose values don't all have a name. 0: no text.
    struct KindTexts { u32 kind, inCombat, inOutpost; };
    // A kind may be absent or have 0 for one of the two situations. Both cases end in the log
    // entry below and return `unknown`. Kind 3 outside combat is an example. Kind 20 in combat
    // gives the same text without a log entry, because the table names it.
    static constexpr KindTexts kindTexts[] = {
        {0, 70143, 70144},
        {1, 70150, 70151},
        {MAP_KIND_EXPLORABLE_AREA, 70145, 0},
        {3, 70146, 0},
        {MAP_KIND_GUILD_HALL, 0, 70147},
        {MAP_KIND_MISSION, 70148, 70149}, {6, 70148, 70149}, {7, 70148, 70149}, {8, 70148, 70149}, {9, 70148, 70149},
        {10, 0, 70152},
        {11, 70153, 70154},
        {12, 70150, 70151},
        {13, 0, 70155},
        {MAP_KIND_CHALLENGES, 0, 70142},
        {16, 70140, 70141},
        {18, 71286, 0},
        {MAP_KIND_INTERNATIONAL, 0, 77604},
        {20, unknown, 0},
    };
    // Searched instead of indexed, because the kinds have gaps.
    const auto found = std::ranges::find(kindTexts, ConstMissionGet(visitedMap.map).kind, &KindTexts::kind);
    if (found != std::end(kindTexts)) {
        const u32 text = visitedMap.instanceType == MS_COMBAT ? found->inCombat : found->inOutpost;
        if (text)
            return text;
    }
    LogPrintf(LOG_ERROR, "CHelpEntryGroupFrame::CreateEntryForWikiMission() ERROR: There's no type string for "
                         "missionId %u and missionMap (%u)", visitedMap.map, visitedMap.instanceType);
    return unknown;
}

std::vector<u32> GetOwnSkills() {
    constexpr u32 slotCount = 8;
    std::vector<u32> skills;
    const u32 agent = CharCliGetOwnAgentId();
    // Without an agent the loop doesn't run and the result is empty. Empty slots are skipped, so
    // the result can have fewer than 8 skills and its positions aren't slot numbers.
    for (u32 slot = 0; agent && slot < slotCount; ++slot)
        if (const u32 skill = CharCliGetSkillbarSlot(agent, slot).skill)
            skills.push_back(skill);
    return skills;
}

// The values index GROUP_TITLES and serve as child ids in CHelpContent. GENERAL must stay last,
// because the loop there ends with it and the ids of the headings follow it.
enum GroupKind : u32 { QUESTS, GUILDS, VISITED_MAPS, RECENT_SKILLS, OWN_SKILLS, GENERAL };
constexpr u32 GROUP_TITLES[] = {69095, 70159, 70160, 70161, 70162, 69096};

// A group of links. It is hidden while it is empty.
class CHelpEntryGroupFrame final : public CUiPage {
public:
    // The recent skills also depend on the skill bar, because AddRecentSkills leaves out the
    // skills that are on it.
    static constexpr auto Messages() {
        return UiMessages{
            On<&CHelpEntryGroupFrame::UpdateLinksOf<QUESTS>>(UI_MSG_QUEST_ADDED, UI_MSG_QUEST_REMOVED,
                                                             UI_MSG_OBJECTIVE_ADDED),
            On<&CHelpEntryGroupFrame::UpdateLinksOf<GUILDS>>(UI_MSG_ALLIANCE_ADDED, UI_MSG_ALLIANCE_REMOVED,
                                                             UI_MSG_ALLIANCE_CLEARED, UI_MSG_GUILD_JOINED,
                                                             UI_MSG_GUILD_LEFT, UI_MSG_GUILD_READY,
                                                             UI_MSG_GUILD_RECORD_ADDED, UI_MSG_GUILD_RECORD_CHANGED,
                                                             UI_MSG_GUILD_INVITATION_ADDED,
                                                             UI_MSG_GUILD_INVITATION_REMOVED),
            On<&CHelpEntryGroupFrame::UpdateLinksOf<VISITED_MAPS>>(UI_MSG_RECENT_MAPS_CHANGED),
            On<&CHelpEntryGroupFrame::UpdateLinksOf<RECENT_SKILLS>>(UI_MSG_RECENT_SKILLS_CHANGED),
            On<&CHelpEntryGroupFrame::UpdateLinksOf<RECENT_SKILLS, OWN_SKILLS>>(UI_MSG_SKILLBAR_CHANGED),
            On<&CHelpEntryGroupFrame::UpdateLinksOf<OWN_SKILLS>>(UI_MSG_AGENT_PROFESSION_RECORD),
        };
    }

    void OnCreate(FrameArg param) override {
        m_kind = GroupKind(param.U32());
        // The general pages get no header of their own, as CHelpContent places a heading with the
        // same text above them.
        if (m_kind != GENERAL) {
            FrameCreate(frame, SIZES, HEADER, UiCtlGroupHeaderProc, TextEncodeId(GROUP_TITLES[m_kind]));
            Send(HEADER, UI_GROUP_HEADER_SET_OPEN, 1);
        }
        FrameCreate(frame, SIZES, LIST, CtlFrameListProc);
        // Only these two are sorted by label. The others keep the order in which links are added,
        // which carries meaning there, such as the latest map first.
        if (m_kind == QUESTS || m_kind == GUILDS)
            CtlFrameListSetSortFunc(Child(LIST), IsAfter);
        UpdateLinks();
    }

    void OnChildNotify(const FrameNotify& notify) override {
        if (notify.Is(HEADER, UI_GROUP_HEADER_NOTIFY_OPEN)) {
            FrameShow(Child(LIST), bool(notify.a));
            Rearrange();
        } else if (notify.Is(LIST, CTL_FRAME_LIST_NOTIFY_ITEM)) {
            // A label may be decoded only after its link has been sorted in, and then its place
            // has to be found again. The link itself may be gone by then, because UpdateLinks
            // clears the list, so it is looked up first.
            const auto& item = notify.a.Ref<const CtlItemNotify>();
            if (item.code == UI_WEB_LINK_NOTIFY_DECODED && CtlFrameListGetItem(notify.frame, item.id))
                CtlFrameListResortItem(notify.frame, item.id);
        }
    }

    // Replaces all links of the group. An empty group is hidden.
    void UpdateLinks() {
        Send(LIST, CTL_FRAME_LIST_CLEAR);
        // Counts the links and supplies their ids, so it has to restart together with the cleared
        // list.
        m_count = 0;
        switch (m_kind) {
        case QUESTS: AddQuests(); break;
        case GUILDS: AddGuilds(); break;
        case VISITED_MAPS:
            for (const VisitedMap& visitedMap : s_visitedMaps)
                AddMap(visitedMap);
            break;
        case RECENT_SKILLS: AddRecentSkills(); break;
        case OWN_SKILLS: AddOwnSkills(); break;
        case GENERAL: AddGeneralPages(); break;
        }
        // Can be decided only after the links have been added. The size is updated afterwards, as
        // the number of links may have changed.
        FrameShow(frame, m_count != 0);
        FrameUpdateSize(frame);
    }
    // Updates the links if this group is of one of the given kinds.
    template <GroupKind... Kinds>
    void UpdateLinksOf() {
        // Each group receives the events of all kinds and sorts out its own here. For the kinds
        // RECENT_SKILLS and OWN_SKILLS, the expression is true in those two groups, and a group of
        // quests does nothing.
        if (((m_kind == Kinds) || ...))
            UpdateLinks();
    }

private:
    enum : u32 { HEADER, LIST };

    // Compares the texts that the links hold at the moment, so the order can change when a label
    // is decoded.
    static bool IsAfter(HFrame a, HFrame b) {
        TArray<char16_t> firstText, secondText;
        FrameSendMessage(a, UI_WEB_LINK_GET_TEXT, &firstText);
        FrameSendMessage(b, UI_WEB_LINK_GET_TEXT, &secondText);
        return CtlTextSelectableCompareNumeric(&firstText[0], &secondText[0]) > 0;
    }

    // The message determines what kind of page the link leads to, and `target` is its argument.
    // The current count becomes the id, which keeps ids unique within the list.
    void AddLink(const char16_t* label, u32 targetMessage, FrameArg target) {
        HFrame link = CtlFrameListAddItem(Child(LIST), UI_WEB_LINK_TALL | SIZES, m_count++, UiCtlWebLinkProc);
        FrameSendMessage(link, UI_WEB_LINK_SET_TEXT, label);
        FrameSendMessage(link, targetMessage, target);
    }

    void AddMap(const VisitedMap& visitedMap) {
        const UiWebLinkMap target = {visitedMap.map, visitedMap.instanceType == MS_COMBAT};
        AddLink(TextEncodeIdArgs(70139, {{TextEncoded1, TextEncodeId(ConstMissionGet(visitedMap.map).name)},
                                         {TextEncoded2, TextEncodeId(GetMapTypeText(visitedMap))}}),
            UI_WEB_LINK_SET_MAP, &target);
    }

    void AddSkill(u32 skill) { AddLink(TextEncodeId(ConstSkillGet(skill).name), UI_WEB_LINK_SET_SKILL, skill); }

    void AddGeneralPages() {
        // This group isn't sorted, so the links appear in the order of the array.
        static constexpr struct { u32 address, label; } pages[] = {{4, 69093}, {5, 69091}, {19, 70158}, {3, 69090}};
        for (const auto& page : pages)
            AddLink(TextEncodeId(page.label), UI_WEB_LINK_SET_ADDRESS, page.address);
    }

    void AddQuests() {
        for (u32 cursor = 0, quest; (quest = CharCliNextQuestId(cursor)) != QUEST_NONE;)
            AddLink(CharCliGetQuestInfo(quest).name, UI_WEB_LINK_SET_QUEST, quest);
        // A mission with objectives is listed like a quest.
        if (u32 cursor = 0; CharCliNextTitledEntry(cursor) != OBJECTIVE_NONE && MsCliGetMapId() < MAP_COUNT)
            AddMap({MsCliGetMapId(), MsCliGetInstanceType()});
    }

    // Lists the guilds of the alliance and all others whose names are loaded, each only once.
    void AddGuilds() {
        // The set removes duplicates, as a guild of the alliance can also be among the named
        // records. It stays alive while the links are created from its strings.
        std::set<std::u16string> names;
        for (u32 cursor = 0; const GuildAllianceEntry* ally = GuCliNextAllianceEntry(cursor);)
            if (const char16_t* name = ally->guild ? GuCliGetGuildName(ally->guild) : nullptr)
                names.insert(name);
        for (u32 cursor = 0; const GuildRecord* guild = GuCliNextNamedRecord(cursor);)
            names.insert(guild->name);
        // A record without text in its name would otherwise become a link with an empty label.
        names.erase(u"");
        for (const std::u16string& name : names)
            AddLink(TextEncodePlain(name.c_str()), UI_WEB_LINK_SET_GUILD, name.c_str());
    }

    void AddRecentSkills() {
        // GmHelpGuideNoteSkill keeps 18 skills. Even if all 8 slots of the skill bar are among
        // them and are left out here, 10 remain to fill the group.
        constexpr u32 maxCount = 10;
        const std::vector<u32> ownSkills = GetOwnSkills();
        for (u32 skill : s_recentSkills)
            if (m_count < maxCount && !std::ranges::count(ownSkills, skill))
                AddSkill(skill);
    }

    void AddOwnSkills() {
        constexpr u32 skillsOfProfessionText = 70157;
        const u32 agent = CharCliGetOwnAgentId();
        // Before the player has an agent, the group stays empty and is therefore hidden.
        if (!agent)
            return;
        for (u32 profession : {CharCliGetPrimaryProfession(agent), CharCliGetSecondaryProfession(agent)}) {
            // Skips a profession that isn't set, and keeps numbers outside the range away from the
            // lookup of the name.
            if (!profession || profession >= PROFESSION_COUNT)
                continue;
            const char16_t* name = TextEncodeId(ConstCharGetProfessionName(profession));
            const char16_t* label = TextEncodeIdArgs(skillsOfProfessionText, {{TextEncoded1, name}});
            AddLink(label, UI_WEB_LINK_SET_PROFESSION, profession);
        }
        for (u32 skill : GetOwnSkills())
            AddSkill(skill);
    }

    void Arrange(UiPlacer& placer) override {
        placer.AddGap(MARGINS_TOP, 4);
        placer.Place(Child(HEADER), UiPlacer::STACK);
        placer.AddGap(MARGINS_LEFT, 18);
        placer.Place(Child(LIST), UiPlacer::STACK_WIDE);
    }

    GroupKind m_kind = GENERAL;
    u32 m_count = 0;
};

// The scrolled content: the general pages, then those about the player's current situation.
class CHelpContent final : public CUiPage {
public:
    void OnCreate(FrameArg) override {
        for (const auto& [id, text] : {std::pair{FIRST_HEADING, 69096u}, {SECOND_HEADING, 70163}})
            FrameSetFont(AddText(id, TextEncodeId(text), CTL_TEXT_SINGLE_LINE), UI_FONT_HEADING);
        // The kind is passed twice: as the child id that Arrange uses, and as the create parameter
        // that tells the group what to list.
        for (u32 kind = 0; kind <= GENERAL; ++kind)
            FrameCreate(frame, SIZES, kind, UiCtlInstance<CHelpEntryGroupFrame>, kind);
    }

private:
    enum : u32 { FIRST_HEADING = GENERAL + 1, SECOND_HEADING };     // the groups use their GroupKind as id

    void Arrange(UiPlacer& placer) override {
        placer.Place(Child(FIRST_HEADING), UiPlacer::STACK_WIDE);
        placer.Place(Child(GENERAL), UiPlacer::STACK_WIDE);
        placer.AddGap(MARGINS_TOP, 12);
        placer.Place(Child(SECOND_HEADING), UiPlacer::STACK_WIDE);
        // The order on the screen differs from that of GroupKind. A new kind is created by the
        // loop in OnCreate, but it also has to be entered here to get a place.
        for (u32 kind : {QUESTS, OWN_SKILLS, RECENT_SKILLS, VISITED_MAPS, GUILDS})
            placer.Place(Child(kind), UiPlacer::STACK_WIDE);
    }
};

class CHelpGuide final : public CUiPage {
public:
    void OnCreate(FrameArg) override {
        constexpr u32 search = 70138, maxLength = 64;
        FrameSetProcFlags(AddButton(BUTTON, search), UiCtlBtnProc, UI_BUTTON_SLIM, UI_BUTTON_SLIM);
        AddEdit(SEARCH_TEXT, maxLength, FRAME_STYLE_RELAYOUT_PARENT);
        FrameCreate(frame, UI_SEPARATOR_BAR | SIZES, SEPARATOR, UiCtlGroupSeparatorProc);
        const CtlContent content = {0, UiCtlInstance<CHelpContent>};
        FrameCreate(frame, CTL_VIEW_VERTICAL | SIZES, VIEW, UiViewProc, &content);
    }

    void OnChildNotify(const FrameNotify& notify) override {
        // Enter clicks the button, so that Search is reached in one way only.
        if (notify.Is(SEARCH_TEXT, CTL_EDIT_NOTIFY_ENTER))
            Send(BUTTON, CTL_BTN_CLICK);
        else if (notify.Is(BUTTON, CTL_BTN_NOTIFY_CLICK))
            Search();
    }

private:
    enum : u32 { BUTTON, SEARCH_TEXT, SEPARATOR, VIEW };

    void Search() const {
        constexpr u32 wiki = 20;
        // The edit box accepts 64 characters, which need at most 64 * 9 = 576 bytes, so most of
        // the buffer is left for the rest of the address.
        char address[2048];                     // a character can take up to nine
        const std::u16string searchText = CtlEditGetText(Child(SEARCH_TEXT));
        // Without a search text, the button opens the wiki's own address instead of a search.
        if (searchText.empty())
            OsUrlFormat(wiki, sizeof address, address);
        else
            OsUrlFormatSearch(searchText.c_str(), sizeof address, address);
        UiApiOpenUrlText(address);
    }

    void Arrange(UiPlacer& placer) override {
        // Works on a copy, so placing the button and the text doesn't reduce the space in
        // `placer`. The height of the row is taken from it below.
        UiPlacer row = placer;
        const FrameSize buttonSize = row.Place(Child(BUTTON), MARGINS_BOTTOM | MARGINS_RIGHT | MARGINS_TAKE_WIDTH,
                                                    {MARGINS_WIDTH_MIN, 100});
        row.AddGap(MARGINS_RIGHT, 3);
        // Limits the row to the button's height. Vertical positions grow upwards, so with a bottom
        // of 0 and a button 24 high, the top becomes 24.
        row.remaining.top = row.remaining.bottom + buttonSize.height;       // the text is next to the button
        row.Place(Child(SEARCH_TEXT), MARGINS_FULL_WIDTH | MARGINS_CENTRE);
        placer.AddGap(MARGINS_BOTTOM, buttonSize.height);
        placer.Place(Child(SEPARATOR), MARGINS_FULL_WIDTH | MARGINS_BOTTOM | MARGINS_TAKE_HEIGHT);
        // Comes last because it fills the space that the row and the separator have left.
        placer.Place(Child(VIEW), MARGINS_FULL_WIDTH | MARGINS_FULL_HEIGHT);
    }
};

}  // namespace

intptr_t GmHelpGuideProc(const FrameMsg& msg, FrameArg a, FrameArg b) { return UiCtlInstance<CHelpGuide>(msg, a, b); }

void GmHelpGuideNoteMission(u32 map, u32 instanceType) {
    // Values outside the range are ignored, since a noted map is later used to look up its record.
    // The last 5 are kept. The same map counts as two entries if it was visited with different
    // instance types.
    if (map < MAP_COUNT && instanceType <= MS_COMBAT)
        AddRecent(s_visitedMaps, {map, instanceType}, 5, UI_MSG_RECENT_MAPS_CHANGED);
}

void GmHelpGuideNoteSkill(u32 skill) {
    // 0 stands for no skill. More skills are kept than are shown, for the reason given in
    // AddRecentSkills.
    if (skill && skill < SKILL_COUNT)
        AddRecent(s_recentSkills, skill, 18, UI_MSG_RECENT_SKILLS_CHANGED);
}

// Unlike AddRecent, this sends no message. Groups on display keep their links until their next
// update.
void GmHelpGuideClearRecent() {
    s_visitedMaps.clear();
    s_recentSkills.clear();
}
