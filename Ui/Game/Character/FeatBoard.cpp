/*
 * Shows ranked results, with one tab for each category and a tooltip with the players of a result.
 * The board learns from a message which set to show, fills its lists with the records that the
 * client has, and requests new ones for the current tab. When results arrive, only the list of
 * their category is rebuilt, by reading the records again. Requests repeat on a timer and also
 * follow each change of tab. Vertical positions grow upwards in the layout code, so the top of a
 * rectangle has the larger value.
 */
#include "Ui/Game/Character/FeatBoard.h"
#include "Engine/AgentView/AvApi.h"
#include "Engine/Controls/CtlFrameList.h"
#include "Engine/Controls/CtlPage.h"
#include "Engine/Controls/CtlTextMl.h"
#include "Engine/Controls/CtlView.h"
#include "Engine/Frame/FrTip.h"
#include "Game/Client/ChCliEvent.h"
#include "Game/Client/ChCliPlayer.h"
#include "Game/Client/MsCli.h"
#include "Game/Client/MsCliMatch.h"
#include "Game/Const/ConstFeat.h"
#include "Game/Const/ConstMission.h"
#include "Ui/Controls/UiCtlLabels.h"
#include "Ui/Controls/UiCtlMarks.h"
#include "Ui/UiCtl.h"
#include "Ui/UiCtlHelpers.h"
#include "Ui/UiPage.h"
#include "Ui/UiSheet.h"
#include "Ui/UiSkin.h"

namespace {

// Text ids for a category. `tab` is on the tab and in the tooltip's result line, `title` is above
// the list.
struct CategoryTexts { u32 tab, title; };
constexpr CategoryTexts CATEGORIES[FEAT_LIST_CATEGORIES] = {{31715, 32232}, {31843, 32233}, {58890, 58891}};
// Places with an index below this get a medal and their own trophy.
constexpr u32 MEDALS = 3;

// Identifies a record for MsCliFeatGet. The tooltip gets this key and looks the record up itself,
// so it has to cope with not finding one.
struct FeatKey { u32 set, category, index; };

const char16_t* GetPlaceText(u32 index) {
    constexpr u32 textPlace = 27505;
    // Indices count from 0, but places from 1: index 0 is shown as 1.
    return TextEncodeIdArgs(textPlace, {{TextNum1, index + 1}});
}

// The tooltip of a row: the map, the result and the players.
class Detail : public CUiPage {
public:
    static constexpr UiBase BASE = {UiCtlTipProc};
    void OnCreate(FrameArg param) override {
        constexpr u32 textResult = 34034;
        const auto& key = param.Ref<FeatKey>();
        const FeatRecord* feat = MsCliFeatGet(key.set, key.category, key.index);
        // Without children, the tooltip stays empty: OnContentBuilt and Arrange both test for MAP
        // before they do anything.
        if (!feat)
            return;
        // The first three places have a trophy each, and the others share the fourth: index 1
        // gives 1, index 7 gives 3.
        m_trophy = std::min(key.index, MEDALS);
        const u32 map = MsCliGetMapId();
        const char16_t* mapName = map < MAP_COUNT ? TextEncodeId(ConstMissionGet(map).name) : nullptr;
        const char16_t* category = TextEncodeId(CATEGORIES[key.category].tab);
        const char16_t* result = TextEncodeIdArgs(
            textResult, {{TextEncoded1, category}, {TextEncoded2, GetPlaceText(key.index)}, {TextNum1, feat->score}});
        FrameSetFont(AddText(MAP, mapName, CTL_TEXT_SINGLE_LINE), UI_FONT_HEADING);
        FrameSetFont(AddText(RESULT, result, CTL_TEXT_SINGLE_LINE), UI_FONT_LABEL);
        AddPlayers(feat->extras);
    }
    void OnContentBuilt(const FrameContentMsg& content) override {
        // The sheet is 256 wide and a trophy 64, which makes four in a row, for the values 0 to 3
        // of m_trophy.
        constexpr UiSheet trophies = {193163, {256, 128}, {64, 96}};
        constexpr u32 layer = 4;                    // above the tooltip's background
        if (Child(MAP) && UiIsBuilding(content, layer))
            trophies.Draw(frame, {0, content.height - TROPHY.height, TROPHY.width, content.height}, m_trophy, layer);
    }

private:
    enum : u32 { MAP, RESULT, FIRST_NAME };         // followed by a bullet and a name for each player
    static constexpr FrameSize TROPHY = {64, 96};
    static constexpr f32 BULLET_SIDE = 7, BULLET_GAP = 4;           // the gap is on both sides of the bullet

    void AddPlayers(const std::vector<std::u16string>& names) {
        // The ids have to follow each other without a gap, because PlaceNames stops at the first
        // missing bullet. The first player gets 2 and 3, the second 4 and 5. The first name has a
        // bullet too, which PlaceName hides.
        u32 bulletId = FIRST_NAME;
        for (const std::u16string& name : names) {
            const u32 nameId = bulletId + 1;
            FrameCreate(frame, 0, bulletId, UiCtlBulletProc);
            AddText(nameId, TextEncodePlain(name.c_str()), CTL_TEXT_SINGLE_LINE);
            bulletId += 2;
        }
    }

    // A trophy is on the left. Next to it are the map, the result and the names of the players.
    void Arrange(UiPlacer& placer) override {
        constexpr f32 minWidth = 224, gap = 4;
        if (!Child(MAP))
            return;
        placer.AddGap(MARGINS_LEFT, TROPHY.width + gap);
        // Remember the corner before anything is placed, as the total size is calculated from it
        // below.
        const f32 top = placer.remaining.top, left = placer.remaining.left;
        // The names wrap at the width of the wider heading, but at no less than 224.
        f32 width = std::max(minWidth, placer.Place(Child(MAP), UiPlacer::STACK).width);
        width = std::max(width, placer.Place(Child(RESULT), UiPlacer::STACK).width);
        placer.AddGap(MARGINS_TOP, FontHeight());

        const f32 bottom = PlaceNames({left, placer.remaining.top}, width, placer.isMeasuring);
        // PlaceNames works without the placer, so the size has to be set here. `left` already
        // includes the space for the trophy. If the texts are only 70 high, the trophy's 96
        // counts.
        placer.totalSize = {left + width, std::max(TROPHY.height, top - bottom)};
    }

    // Wraps the names like words, with a bullet between two names on the same line. `topLeft` is the corner of the
    // first line. Returns the lower end of the last one.
    f32 PlaceNames(Vec2 topLeft, f32 width, bool isMeasuring) const {
        constexpr f32 lineGap = 4;
        f32 usedWidth = 0;                          // of the current line
        f32 top = topLeft.y, bottom = topLeft.y;
        for (u32 bulletId = FIRST_NAME; Child(bulletId); bulletId += 2) {
            const FrameSize nameSize = FrameGetDesiredSize(Child(bulletId + 1), {});
            // A bullet takes 7 + 2 * 4 = 15. With a width of 224 and 150 in use, a name of 70
            // would end at 235 and moves to the next line. The first name on a line stays there
            // even if it is too wide; otherwise, it would leave an empty line.
            const bool isLineFull = usedWidth + BULLET_SIDE + 2 * BULLET_GAP + nameSize.width > width;
            if (usedWidth > 0 && isLineFull) {
                usedWidth = 0;
                top = bottom - lineGap;
            }
            // This has to come after the wrapping, so that a name that starts a new line has no
            // bullet.
            const bool hasBullet = usedWidth > 0;
            bottom = top - nameSize.height;
            // Measuring needs only the height, so the frames aren't moved. Both passes wrap in the
            // same way if they get the same width.
            if (!isMeasuring)
                PlaceName(bulletId, {topLeft.x + usedWidth, bottom}, nameSize, hasBullet);
            usedWidth += GetBulletWidth(hasBullet) + nameSize.width;
        }
        return bottom;
    }

    static f32 GetBulletWidth(bool hasBullet) { return hasBullet ? BULLET_SIDE + 2 * BULLET_GAP : 0; }

    // Places a name, and the bullet in front of it if there is one. `position` is the lower left corner of both.
    void PlaceName(u32 bulletId, Vec2 position, FrameSize nameSize, bool hasBullet) const {
        const HFrame bullet = Child(bulletId), name = Child(bulletId + 1);
        // Centres the bullet on the name's height: a name of 17 has it 5 above its lower end.
        const f32 bulletBottom = position.y + (nameSize.height - BULLET_SIDE) / 2;
        FrameShow(bullet, hasBullet);
        FrameSetRect(bullet, {position.x + BULLET_GAP, bulletBottom}, {BULLET_SIDE, BULLET_SIDE});
        FrameSetRect(name, {position.x + GetBulletWidth(hasBullet), position.y}, nameSize);
    }

    u32 m_trophy = 0;
};

// A row of the list. Its child id is its place, from 0.
class Entry : public CUiPage {
public:
    void OnCreate(FrameArg param) override {
        const auto& feat = param.Ref<FeatRecord>();
        u32 font = UI_FONT_BODY;
        if (Index() == 0)
            font = UI_FONT_HEADING;
        else if (Index() < MEDALS)
            font = UI_FONT_LABEL;
        const auto addText = [&](u32 id, const char16_t* text, u32 style) {
            UiStyleText(AddText(id, text, CTL_TEXT_SINGLE_LINE | style), font, UI_COLOR_TEXT);
        };
        // The first places have a medal instead of a number.
        const bool hasMedal = Index() < MEDALS;
        // The cell is also added without a number, because Arrange places it to keep the columns
        // aligned. OnContentBuilt draws the medal there.
        addText(PLACE, hasMedal ? nullptr : GetPlaceText(Index()), CTL_TEXT_CENTRE);
        addText(SCORE, TextEncodeNumber(feat.score), CTL_TEXT_CENTRE);
        addText(NAME, feat.name.c_str(), CTL_TEXT_CENTRE);
        // Detail reads this parameter back as a FeatKey, so the type has to be the same in both
        // places.
        const FeatKey key = {feat.set, feat.category, Index()};
        if (feat.hasDetails)
            FrameSetTooltip(frame, 0, UiCtlInstance<Detail>, &key, sizeof key);
    }
    void OnGetInsets(FrameRect& insets) override { insets = {20, 4, 20, 4}; }
    void OnLayout(const FramePlacedMsg& placed) override {
        // The tooltip opens towards the middle of the screen. On a screen with a width of 1600, a
        // row with its centre at 1000 has the tooltip on its left.
        const bool isOnRightSide = FrameMapPoint(frame, {placed.width / 2, 0}, 0).x > FrameGetScreenSize().width / 2;
        FrameSetTooltipPlacement(frame, isOnRightSide ? FRAME_TIP_LEFT : FRAME_TIP_RIGHT,
                                 isOnRightSide ? FRAME_TIP_RIGHT : FRAME_TIP_LEFT, {});
    }
    void OnContentBuilt(const FrameContentMsg& content) override {
        constexpr UiSheet medals = {193161, {128, 32}, {32, 32}};
        if (!UiIsBuilding(content, 0))
            return;
        if (Index() % 2 == 0)
            CtlFillRect(frame, content.frame, 0x20FFFFFF, 0);
        // The medal is centred in the column of the place, at x = 20. The first one is 32 wide and
        // goes from 4 to 36, the others are 24 wide and go from 8 to 32.
        const f32 half = MedalSize() / 2, x = PLACE_WIDTH / 2, y = content.height / 2;
        if (Index() < MEDALS)
            medals.Draw(frame, {x - half, y - half, x + half, y + half}, Index(), 0);
    }

private:
    enum : u32 { PLACE, SCORE, NAME };
    static constexpr f32 PLACE_WIDTH = 40;

    u32 Index() const { return FrameGetChildId(frame); }
    // Arrange also uses this as the minimum height of a row, including rows without a medal.
    f32 MedalSize() const { return Index() ? 24 : 32; }
    void Arrange(UiPlacer& placer) override {
        placer.Place(Child(PLACE), UiPlacer::ROW, {MARGINS_WIDTH_EXACT, PLACE_WIDTH});
        placer.AddGap(MARGINS_LEFT, 4);
        placer.Place(Child(SCORE), UiPlacer::ROW, {MARGINS_WIDTH_EXACT, 90});
        placer.AddGap(MARGINS_LEFT, 4);
        // While measuring, the name reports the width that it needs. Afterwards, it gets what is
        // left of the row.
        placer.Place(Child(NAME), placer.isMeasuring ? UiPlacer::ROW : ROW_REST);
        placer.totalSize.height = std::max(placer.totalSize.height, MedalSize());
    }
};

// The heading and the rows of one category. The board tells it when to read the records again.
class EntryList : public CUiPage {
public:
    void OnCreate(FrameArg category) override {
        m_category = category.U32();
        FrameCreate(frame, SIZES | CTL_TEXT_CENTRE | CTL_TEXT_MIDDLE, TITLE, UiCtlHeadingProc,
                    TextEncodeId(CATEGORIES[m_category].title));
        FrameCreate(frame, SIZES, ROWS, CtlFrameListProc);
    }
    void ShowFeats(u32 set) {
        // The rows are rebuilt from nothing. The index becomes the child id, from which Entry gets
        // its place, so it has to start at 0 again. The first index without a record ends the
        // list.
        Send(ROWS, CTL_FRAME_LIST_CLEAR);
        for (u32 index = 0; const FeatRecord* feat = MsCliFeatGet(set, m_category, index); ++index)
            CtlFrameListAddItem(Child(ROWS), 0, index, UiCtlInstance<Entry>, feat);
    }

private:
    enum : u32 { TITLE, ROWS };

    void Arrange(UiPlacer& placer) override {
        placer.Place(Child(TITLE), UiPlacer::STACK_WIDE);
        placer.Place(Child(ROWS), UiPlacer::STACK_CENTRED);
    }

    u32 m_category = 0;
};

// Owns the tabs and decides when to request results. Until Show has received a valid set, m_set is
// FEAT_COUNT and RequestFeats does nothing.
class Board : public CUiPage {
public:
    static constexpr auto Messages() {
        return UiMessages{
            On<&Board::Show>(UI_MSG_SERVICE_FEATS), On<&Board::OnFeatsReceived>(UI_MSG_FEATS_ARRIVED),
        };
    }

    void OnCreate(FrameArg) override {
        FrameCreate(frame, SIZES, DESCRIPTION, CtlTextMlProc);
        const HFrame tabs = FrameCreate(frame, SIZES, TABS, UiPageTabProc);
        for (u32 category = 0; category < FEAT_LIST_CATEGORIES; ++category) {
            const CtlContent list = {0, UiCtlInstance<EntryList>, category};
            // The category is also the id of the page. UpdateCategory and RequestFeats rely on
            // this.
            CtlPageAdd(tabs, TextEncodeId(CATEGORIES[category].tab), CTL_VIEW_VERTICAL, category, UiViewProc, &list);
        }
    }
    void OnChildNotify(const FrameNotify& notify) override {
        if (notify.Is(TABS, CTL_PAGE_NOTIFY_CHANGED))
            RequestFeats();
    }
    void OnTimer(const FrameTimerMsg&) override { RequestFeats(); }

    void Show(const ServiceMsg& service) {
        const auto [agent, set] = service;
        if (set >= FEAT_COUNT)
            return;
        // Set this first, because UpdateCategory and RequestFeats read it.
        m_set = set;
        if (AgentViewIsChar(agent))
            FrameSetTitle(frame, CharCliGetAgentName(agent));
        CtlTextMlSetText(Child(DESCRIPTION), TextEncodeId(ConstFeatGet(set).name));
        // Fill every tab now with the records that the client has. The request below only asks for
        // the current tab.
        for (u32 category = 0; category < FEAT_LIST_CATEGORIES; ++category)
            UpdateCategory(category);
        RequestFeats();
    }
    void OnFeatsReceived(const FeatListMsg& event) {
        // Results for a set that is no longer shown are ignored. Those for a tab in the background
        // still update its list.
        if (const auto [set, category] = event; set == m_set)
            UpdateCategory(category);
    }

private:
    enum : u32 { DESCRIPTION, TABS };

    void UpdateCategory(u32 category) {
        if (const HFrame page = HFrame(Send(TABS, CTL_PAGE_GET, category)))
            UiCall(CtlViewGetContent(page), &EntryList::ShowFeats, m_set);
    }
    // Requests the results of the current page, and again every 30 seconds.
    void RequestFeats() {
        constexpr f32 refreshSeconds = 30;
        if (m_set == FEAT_COUNT)
            return;
        // Restart the timer, so that the 30 seconds count from the latest request: after a change
        // of tab at second 20, the next request is at 50, not at 30.
        FrameKillTimer(frame, 0);
        MsCliFeatRequest(m_set, u32(Send(TABS, CTL_PAGE_GET_CURRENT)));
        FrameSetTimer(frame, 0, refreshSeconds);
    }
    void Arrange(UiPlacer& placer) override {
        placer.Place(Child(DESCRIPTION), UiPlacer::STACK_WIDE);
        placer.AddGap(MARGINS_TOP, FontHeight());
        placer.Place(Child(TABS), UiPlacer::STACK_WIDE | MARGINS_FULL_HEIGHT);
    }

    // FEAT_COUNT means that no set has been chosen yet.
    u32 m_set = FEAT_COUNT;
};

}  // namespace

intptr_t FeatBoardProc(const FrameMsg& msg, FrameArg a, FrameArg b) { return UiCtlInstance<Board>(msg, a, b); }
