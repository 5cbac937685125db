/*
 * Shows the credits of one chapter as a list of categories, each with optional titles and names.
 * With the style CREDITS_CHOOSER, the player picks the chapter from a drop-down list. Without it,
 * the names scroll up through the frame, which destroys itself at the end. Show() fills the list
 * with one CCategory for each record. A category requests its names as text and creates their
 * lines only when OnTextReady() delivers it, so its height changes after it was added.
 */
#include "Ui/Game/Book/Credits.h"
#include "Base/rtl/Str.h"
#include "Engine/Controls/CtlDropList.h"
#include "Engine/Controls/CtlFrameList.h"
#include "Engine/Graphics/FntColor.h"
#include "Game/Const/ConstChapter.h"
#include "Game/Const/ConstCredit.h"
#include "Ui/UiCtl.h"
#include "Ui/UiPage.h"

namespace {

// The names of one category. Create parameter: ConstCreditCategory.
class CCategory : public CUiPage {
public:
    void OnCreate(FrameArg record) override {
        // This is a copy, which later language changes and layouts still use.
        m_record = record.Ref<const ConstCreditCategory>();
        UiIgnoreMouse(frame);
        if (m_record.title != TextIdNone)
            AddLine(CHILD_TITLE, UI_FONT_BANNER, TextEncodeId(m_record.title));
        if (m_record.subtitle != TextIdNone)
            AddLine(CHILD_SUBTITLE, UI_FONT_HEADING, TextEncodeId(m_record.subtitle));
        // Makes the first request for the names. The handler ignores its argument, so an empty
        // message will do.
        OnLanguageChanged({});
    }
    // The names are set as literal text, so they must be decoded and split again in the new
    // language.
    void OnLanguageChanged(const FrameLanguageMsg&) override {
        RequestNames(m_record.centredNames, CENTRED);
        RequestNames(m_record.pairedNames, PAIRED);
    }
    void OnTextReady(const FrameTextMsg& decoded) override {
        // The key is the Area that RequestNames() passed. The old lines are destroyed first, so a
        // second delivery for an area replaces its names and does not add to them.
        std::vector<HFrame>& lines = m_names[decoded.key];
        for (HFrame line : std::exchange(lines, {}))
            FrameDestroy(line);
        // The names are separated by semicolons.
        TArray<char16_t> name;
        const char16_t* cursor = decoded.text;
        while (StrTokenArrayW(&cursor, name, u";")) {
            // All name lines share one child id, so Child() cannot tell them apart. They are
            // reached through m_names instead.
            lines.push_back(AddLine(CHILD_NAME, UI_FONT_BODY, nullptr));
            CtlTextSetLiteral(lines.back(), name.begin());
            name.Clear();
        }
        Rearrange();
    }

private:
    enum : u32 { CHILD_TITLE, CHILD_SUBTITLE, CHILD_NAME };
    enum Area : u32 { CENTRED, PAIRED };
    static constexpr f32 GAP = 4;

    // OnTextReady gets the names.
    void RequestNames(u32 text, Area area) const {
        if (text != TextIdNone)
            FrameTextSetKeyed(frame, TextEncodeId(text), area);
    }
    HFrame AddLine(u32 id, u32 font, const char16_t* text) {
        HFrame line = AddText(id, text, CTL_TEXT_SINGLE_LINE);
        UiStyleText(line, font, {}, FONT_SHADOW_SOFT);
        return line;
    }

    // Paired names are in two columns that meet in the middle. A single one is centred, like all other names.
    void Arrange(UiPlacer& placer) override {
        PlaceCentred(placer, Child(CHILD_TITLE), 64, 16);
        PlaceCentred(placer, Child(CHILD_SUBTITLE), 32, 8);
        const std::vector<HFrame>& paired = m_names[PAIRED];
        // This tests the record and not m_names[CENTRED], which is also empty while its text is
        // still on the way. If the category has centred names, a lone paired name stays in the
        // left column.
        const bool isSingleName = m_record.centredNames == TextIdNone && paired.size() == 1;
        if (isSingleName) {                           // so there are no centred names to place
            PlaceCentred(placer, paired[0], GAP, GAP);
            return;
        }
        for (HFrame line : m_names[CENTRED])
            PlaceCentred(placer, line, GAP, GAP);
        // With five names, the pairs are 0 and 1, 2 and 3, and then 4 with nothing at its right.
        for (size_t i = 0; i < paired.size(); i += 2)
            PlacePair(placer, paired[i], i + 1 < paired.size() ? paired[i + 1] : 0);
    }

    // A missing title or subtitle has no frame and takes up no gap either.
    static void PlaceCentred(UiPlacer& placer, HFrame line, f32 gapAbove, f32 gapBelow) {
        if (!line)
            return;
        placer.AddGap(MARGINS_TOP, gapAbove);
        placer.Place(line, UiPlacer::STACK_CENTRED);
        placer.AddGap(MARGINS_TOP, gapBelow);
    }

    // `rightName` can be 0.
    static void PlacePair(UiPlacer& placer, HFrame leftName, HFrame rightName) {
        placer.AddGap(MARGINS_TOP, GAP);
        // With a width of 400, each column leaves out 200 + 8. The left one ends at 192 and the
        // right one starts at 208.
        const f32 otherColumn = placer.remaining.Width() / 2 + 2 * GAP;
        // Both columns are placed with copies, so they start at the same height. The original is
        // then moved down once for the whole row. The left name's height is enough for that, as
        // both names are single lines in the same font.
        UiPlacer left = placer, right = placer;
        left.AddGap(MARGINS_RIGHT, otherColumn);
        right.AddGap(MARGINS_LEFT, otherColumn);
        const f32 height = left.Place(leftName, MARGINS_RIGHT | MARGINS_TOP).height;
        right.Place(rightName, MARGINS_LEFT | MARGINS_TOP);
        placer.AddGap(MARGINS_TOP, height + GAP);
    }

    ConstCreditCategory m_record = {};
    std::vector<HFrame> m_names[2];               // by their Area
};

class CCredits : public CUiPage {
public:
    static constexpr auto Messages() { return UiMessages{On<&CCredits::Show>(CREDITS_SHOW)}; }

    void OnCreate(FrameArg) override {
        if (FrameTestStyle(frame, CREDITS_CHOOSER)) {
            AddList(CHILD_LIST, CtlFrameListProc);
            HFrame choice = FrameCreate(frame, SIZES, CHILD_CHOICE, UiDropListProc);
            for (u32 chapter = 1; chapter < CHAPTER_COUNT; ++chapter)
                CtlDropListAddItem(choice, TextEncodeId(ConstChapterGetText3(chapter)), chapter);
            // Returns before the tick is registered, so with a chooser nothing scrolls and the
            // frame does not destroy itself.
            return;
        }
        const HFrame list = FrameCreate(frame, FRAME_STYLE_RELAYOUT_PARENT, CHILD_LIST, CtlFrameListProc);
        UiIgnoreMouse(frame);
        UiIgnoreMouse(list);
        RegisterMessages({FRAME_MSG_TICK});
    }
    void OnChildNotify(const FrameNotify& notify) override {
        if (notify.Is(CHILD_CHOICE, CTL_DROP_LIST_NOTIFY_CHOSEN))
            Show(CtlDropListGetValue(notify.frame));
    }
    void OnTimeTick(const FrameTickMsg& tick) override {
        constexpr f32 speed = 16;
        m_scrolled += speed * tick.raw;
        // m_length is 0 until the first layout. Without that test, the first tick would destroy
        // the frame.
        if (m_length > 0 && m_scrolled > m_length)
            FrameDestroy(frame);
        else
            FrameSetContentOffset(frame, {0, m_scrolled});
    }

    void Show(u32 chapter) {
        // Needed when the chapter comes with CREDITS_SHOW, so that the drop-down list agrees with
        // the names.
        if (Child(CHILD_CHOICE))
            CtlDropListSelectValue(Child(CHILD_CHOICE), chapter);
        Send(CHILD_LIST, CTL_FRAME_LIST_CLEAR);
        // ConstCreditCategoryNext() moves the cursor on until the chapter has no more categories.
        u32 cursor = 0;
        while (const ConstCreditCategory* category = ConstCreditCategoryNext(chapter, cursor))
            CtlFrameListAddItem(Child(CHILD_LIST), 0, cursor, UiCtlInstance<CCategory>, category);
    }

private:
    enum : u32 { CHILD_LIST, CHILD_CHOICE };

    // With a chooser, the drop-down list must be placed first, because the names fill whatever
    // remains.
    void Arrange(UiPlacer& placer) override {
        if (Child(CHILD_CHOICE)) {
            placer.Place(Child(CHILD_CHOICE), UiPlacer::STACK_WIDE);
            placer.Place(Child(CHILD_LIST), FILL);
        } else if (!placer.isMeasuring) {         // the names start below the frame
            constexpr f32 unlimitedHeight = 1'000'000;
            // The height is unlimited so that the list reports its full length, even if it is much
            // taller than the frame.
            const f32 height =
                FrameGetDesiredSize(Child(CHILD_LIST), {placer.remaining.Width(), unlimitedHeight}).height;
            // For a list of 1000 in a frame of 600, the list starts at y = -1000, with its top at
            // the lower edge. It has left at the upper edge after 1600, which takes 100 seconds at
            // a speed of 16.
            FrameSetRect(Child(CHILD_LIST), {0, -height}, {placer.remaining.Width(), height});
            m_length = height + placer.remaining.Height();
        }
    }

    f32 m_scrolled = 0, m_length = 0;
};

}  // namespace

intptr_t CreditsProc(const FrameMsg& msg, FrameArg a, FrameArg b) { return UiCtlInstance<CCredits>(msg, a, b); }
