/*
 * Builds the paper pages that the layouts show: the table of contents, the left and right side of
 * a book page, and the base class that gives them paper, title and divider. The two side
 * procedures choose a contents page for parameter 0 and a book page otherwise. A page creates its
 * fixed controls in OnCreate, then Refresh fits the rest to BookState, both at creation and on
 * BOOK_PAGE_REFRESH. Clicks that go to a page, put one in or take one out are sent to the layout,
 * whose handle must be in BookState by then. Nothing here changes which pages are filled.
 */
#include "Ui/Game/Book/BkPages.h"
#include "Engine/Controls/CtlFrameList.h"
#include "Engine/Controls/CtlTextMl.h"
#include "Game/Client/MsCli.h"
#include "Item/ItCliRequest.h"
#include "Ui/Controls/UiCtlGroupHeader.h"

namespace {

// The order is left, bottom, right, top. The narrow inset of 8 is on the side where the two pages
// meet, the 20 at the outer edge.
constexpr FrameRect LEFT_INSETS = {20, 12, 8, 24}, RIGHT_INSETS = {8, 20, 20, 24};
constexpr f32 CORNER_HEIGHT = 32;                 // kept free below the text for the bent corner
constexpr u32 AT_BOTTOM = MARGINS_BOTTOM | MARGINS_CENTRE | MARGINS_TAKE_HEIGHT;

// Rows lie inside a list and a view, so they address the layout directly instead of passing a
// notification up through their parents.
void SendToLayout(u32 message, u32 page) { FrameSendMessage(BookStateGet().layout, message, page); }

// A line of the table of contents: an icon, the title, dots and the page's number.
class CTocRow : public CUiPage {
public:
    void OnCreate(FrameArg page) override {
        const BookState& book = BookStateGet();
        // The model layout uses these rows as a list of choices, so they get another icon for
        // putting in and no page number.
        const bool isModel = book.record.layout == BOOK_MODEL;
        m_page = page.U32();
        UiIgnoreMouse(frame);
        AddIcon(isModel);
        if (const char16_t* title = book.Title(m_page))
            AddTitle(title);
        if (!isModel)
            AddPageNumber();
    }
    void OnGetInsets(FrameRect& insets) override { insets = {0, 4, 0, 4}; }
    void OnChildNotify(const FrameNotify& notify) override {
        // An icon click asks to put the page in, a title click asks to go to it. The layout
        // decides what either means; the model layout treats both as putting in.
        if (notify.code == CTL_BTN_NOTIFY_CLICK && (notify.childId == CHILD_ICON || notify.childId == CHILD_TITLE))
            SendToLayout(notify.childId == CHILD_ICON ? BOOK_LAYOUT_PUT_IN : BOOK_LAYOUT_GO_TO, m_page);
    }

private:
    enum : u32 { CHILD_ICON, CHILD_TITLE, CHILD_DOTS, CHILD_NUMBER };

    // The icon shows whether the page is in the book. If the player has the item for a missing page, the icon is a
    // button that puts it in.
    void AddIcon(bool isModel) {
        const bool isFilled = BookStateGet().IsFilled(m_page);
        // The bags are searched only for a missing page, since a filled one needs no item.
        const bool canPutIn = !isFilled && BookStateGet().FindItemOfPage(m_page);
        BookIcon icon = BOOK_ICON_NONE;
        if (isFilled)
            icon = BOOK_ICON_FILLED;
        else if (canPutIn)
            icon = isModel ? BOOK_ICON_MODEL_PUT_IN : BOOK_ICON_PUT_IN;
        // The icon accepts clicks only if there is an item to put in. For a filled or unobtainable
        // page it is just a sign.
        FrameEnable(FrameCreate(frame, 0, CHILD_ICON, BookIconButtonProc, icon), canPutIn);
    }

    void AddTitle(const char16_t* title) {
        constexpr GrColor ink = 0xFF054B50, hoverInk = 0xFF09828B;
        FrameSetFont(FrameCreate(frame, SIZES, CHILD_TITLE, CtlTextBtnProc, title), BOOK_FONT_BODY);
        Send(CHILD_TITLE, CTL_TEXT_BTN_SET_COLOR, &ink);
        Send(CHILD_TITLE, CTL_TEXT_BTN_SET_HOVER_COLOR, &hoverInk);
    }

    // Adds the number and the dotted line that leads to it.
    void AddPageNumber() {
        std::u16string dots;
        // Each step adds two characters, so the loop ends after 64 dots.
        while (dots.size() < 128)               // more than fit into a row
            dots += u" .";
        FrameSetFont(AddText(CHILD_DOTS, nullptr, CTL_TEXT_SINGLE_LINE), BOOK_FONT_BODY);
        // The text controls take encoded strings, so plain characters need the literal setter.
        CtlTextSetLiteral(Child(CHILD_DOTS), dots.c_str());
        FrameSetFont(AddText(CHILD_NUMBER, TextEncodeNumber(m_page)), BOOK_FONT_BODY);
    }

    // The icon and the title are at the left, the number is at the right, and the dots are between them.
    void Arrange(UiPlacer& placer) override {
        // The order of placement decides who gets the width. The icon and number come first, then
        // the title takes up to two lines of what remains, and the dots fill the rest.
        const f32 lineHeight = FontHeight();
        placer.Place(Child(CHILD_ICON), UiPlacer::ROW);
        placer.AddGap(MARGINS_LEFT, 2);
        placer.Place(Child(CHILD_NUMBER), MARGINS_RIGHT | MARGINS_CENTRE | MARGINS_TAKE_WIDTH);
        placer.AddGap(MARGINS_RIGHT, lineHeight / 2);
        placer.Place(Child(CHILD_TITLE), UiPlacer::ROW, {MARGINS_HEIGHT_MAX, 0, 2 * lineHeight});
        // The dots take whatever is left over, so they must not influence the measured size. Rows
        // of the model layout have none.
        if (placer.isMeasuring || !Child(CHILD_DOTS))
            return;
        // With a line height of 16, the dots appear only if more than 32 units remain after the
        // title.
        FrameShow(Child(CHILD_DOTS), placer.remaining.Width() > 2 * lineHeight);
        placer.AddGap(MARGINS_LEFT, lineHeight / 2);
        placer.Place(Child(CHILD_DOTS), MARGINS_FULL_WIDTH | MARGINS_CENTRE);
    }

    u32 m_page = 0;
};

// A page of the table of contents, which fills the first spread. Each of the two pages lists up to nine pages of the
// book. If there are none for this side, it shows the cover and a description.
template <bool IsRight>
class CTocPage : public CBookPage {
public:
    // The row icons and titles depend on the filled pages and the player's bags, so the list must
    // follow each refresh.
    static constexpr auto Messages() { return UiMessages{On<&CTocPage::Refresh>(BOOK_PAGE_REFRESH)}; }

    void OnCreate(FrameArg) override {
        const BookState& book = BookStateGet();
        SetUp(IsRight ? BOOK_FILE_RIGHT_PAGE : BOOK_FILE_LEFT_PAGE, IsRight ? RIGHT_INSETS : LEFT_INSETS,
              BOOK_FONT_TITLE);
        SetTitle(book.Name());
        // The right side starts at page 10, so a book of nine pages or fewer shows its cover
        // there. The left side shows it only for a book without pages.
        if (book.HasPage(FIRST_PAGE)) {
            BookCreateView(frame, CHILD_ROWS, CtlFrameListProc);
            Refresh();
            return;
        }
        SetImage(CHILD_COVER, {.file = book.record.coverFile, .isLarge = true});
        if (book.record.description != TextIdNone)
            FrameSetFont(
                AddText(CHILD_DESCRIPTION, TextEncodeId(book.record.description), CTL_TEXT_CENTRE | CTL_TEXT_MIDDLE),
                BOOK_FONT_HEADING);
    }
    void OnContentBuilt(const FrameContentMsg& content) override {
        CBookPage::OnContentBuilt(content);
        if (IsRight)
            BookDrawCorner(frame, content, false);
    }

    void Refresh() {
        // The cover and description do not depend on the player's items, so a side without rows
        // has nothing to update.
        if (!Child(CHILD_ROWS))
            return;
        // A row sets its icon and title once, when it is created. The rows are therefore built
        // anew instead of being updated.
        Send(CHILD_ROWS, CTL_FRAME_LIST_CLEAR);
        for (u32 page = FIRST_PAGE; page < FIRST_PAGE + ROW_COUNT && BookStateGet().HasPage(page); ++page)
            CtlFrameListAddItem(Child(CHILD_ROWS), 0, page, BookTocRowProc, page);
    }

private:
    enum : u32 { CHILD_ROWS = CHILD_DERIVED, CHILD_COVER, CHILD_DESCRIPTION };
    // The left side lists pages 1 to 9, the right side pages 10 to 18.
    static constexpr u32 ROW_COUNT = 9, FIRST_PAGE = IsRight ? 1 + ROW_COUNT : 1;

    // A side has either rows or a cover, so the two FILL placements do not compete for the space.
    void Arrange(UiPlacer& placer) override {
        ArrangeTitle(placer);
        placer.Place(Child(CHILD_COVER), UiPlacer::STACK_CENTRED);
        placer.Place(Child(CHILD_DESCRIPTION), FILL);
        placer.AddGap(MARGINS_BOTTOM, CORNER_HEIGHT);
        placer.Place(Child(CHILD_ROWS), FILL);
    }
};

// Shows the picture of a book page under the book's name, with buttons to take the page out and,
// for books that have one, to begin the mission. The picture, the paper and the take-out button
// are set in Refresh, because they change when the page is filled or emptied.
class CLeftPage : public CBookPage {
public:
    static constexpr auto Messages() { return UiMessages{On<&CLeftPage::Refresh>(BOOK_PAGE_REFRESH)}; }

    void OnCreate(FrameArg page) override {
        enum : u32 { BEGIN_MISSION = 31437, TAKE_OUT = 69950 };
        m_page = page.U32();
        SetUp(BOOK_FILE_LEFT_PAGE, LEFT_INSETS, BOOK_FONT_HEADING);
        SetTitle(BookStateGet().Name());
        AddButton(CHILD_TAKE_OUT, TAKE_OUT);
        // The button exists only for books with the mission flag, and can be used only in an
        // outpost. Both are decided at creation; Refresh does not look at them again.
        if (BookStateGet().record.flags & BOOK_HAS_MISSION)
            FrameEnable(AddButton(CHILD_MISSION, BEGIN_MISSION), MsCliGetInstanceType() == MS_OUTPOST);
        Refresh();
    }
    void OnContentBuilt(const FrameContentMsg& content) override {
        CBookPage::OnContentBuilt(content);
        BookDrawCorner(frame, content, true);
    }
    void OnChildNotify(const FrameNotify& notify) override {
        if (notify.Is(CHILD_TAKE_OUT, CTL_BTN_NOTIFY_CLICK))
            SendToLayout(BOOK_LAYOUT_TAKE_OUT, m_page);
        else if (notify.Is(CHILD_MISSION, CTL_BTN_NOTIFY_CLICK))
            ItCliBookAction(BookStateGet().item);
    }

    void Refresh() {
        const bool isFilled = BookStateGet().IsFilled(m_page);
        const BookPage entry = BookStateGet().Entry(m_page);
        // A missing page gets file 0, which makes SetImage remove the old picture and selects the
        // plain paper below.
        BookImage image = isFilled ? BookGetPageImage(m_page) : BookImage{0};
        // BookGetPageImage leaves the size at small, so the size is chosen here from the flags of
        // the entry.
        image.isLarge = !(entry.flags & BOOK_IMAGE_SMALL);
        SetImage(CHILD_IMAGE, image);
        SetPaper(image.file ? BOOK_FILE_LEFT_IMAGE_PAGE : BOOK_FILE_LEFT_PAGE);
        // A page that is filled but not marked as removable has no button to take it out.
        ShowChild(CHILD_TAKE_OUT, isFilled && entry.flags & BOOK_ITEM_REMOVABLE);
    }

private:
    enum : u32 { CHILD_TAKE_OUT = CHILD_DERIVED, CHILD_MISSION, CHILD_IMAGE };

    void Arrange(UiPlacer& placer) override {
        ArrangeTitle(placer);
        // The mission button is placed first and so lies at the very bottom, with the take-out
        // button above it. The picture is centred in the space that is left.
        for (u32 button : {CHILD_MISSION, CHILD_TAKE_OUT})
            placer.Place(Child(button), AT_BOTTOM, {MARGINS_WIDTH_MIN, 100});
        placer.Place(Child(CHILD_IMAGE), MARGINS_CENTRE);
    }

    u32 m_page = 0;
};

// Shows the title and text of a filled page, or a notice with an icon if the page is missing. All
// controls for both cases are created once, and Refresh switches between them by showing and
// hiding. Whether CHILD_MISSING is shown is the state that Arrange and OnContentBuilt go by.
class CRightPage : public CBookPage {
public:
    static constexpr auto Messages() { return UiMessages{On<&CRightPage::Refresh>(BOOK_PAGE_REFRESH)}; }

    void OnCreate(FrameArg page) override {
        enum : u32 { YOU_CARRY_IT = 69948, MISSING = 69949 };
        m_page = page.U32();
        SetUp(BOOK_FILE_RIGHT_PAGE, RIGHT_INSETS, BOOK_FONT_HEADING);
        BookCreateView(frame, CHILD_BODY, BookMarkupProc);
        FrameCreate(frame, 0, CHILD_PUT_IN, BookIconButtonProc, BOOK_ICON_PUT_IN);
        FrameSetFont(AddText(CHILD_CARRIED, TextEncodeId(YOU_CARRY_IT)), BOOK_FONT_HEADING);
        FrameSetFont(AddText(CHILD_MISSING, TextEncodeId(MISSING), CTL_TEXT_CENTRE), BOOK_FONT_HEADING);
        FrameSetFont(AddText(CHILD_NUMBER, TextEncodeNumber(m_page)), BOOK_FONT_TITLE);
        Refresh();
    }
    void OnContentBuilt(const FrameContentMsg& content) override {
        CBookPage::OnContentBuilt(content);
        // The bent corner invites the reader to turn on, so the last page has none.
        if (BookStateGet().HasPage(m_page + 1))
            BookDrawCorner(frame, content, false);
        // Heights count from the bottom. In an area of 256 x 450, left is 77.5 and top is 350, so
        // the icon reaches from 247 up to 350.
        const f32 left = (content.width - MISSING_ICON_SIZE.width) / 2, top = content.height - MISSING_ICON_TOP;
        if (UiIsBuilding(content, 1) && FrameIsShown(Child(CHILD_MISSING)))
            BookDraw(frame, {left, top - MISSING_ICON_SIZE.height, left + MISSING_ICON_SIZE.width, top},
                     BOOK_FILE_MISSING_PAGE, {128, 128}, MISSING_ICON_SIZE, 1);
    }
    void OnChildNotify(const FrameNotify& notify) override {
        if (notify.Is(CHILD_PUT_IN, CTL_BTN_NOTIFY_CLICK))
            SendToLayout(BOOK_LAYOUT_PUT_IN, m_page);
    }

    // Shows the text of the page or, if the page is missing, whether the player has the item for it.
    void Refresh() {
        const BookState& book = BookStateGet();
        const bool isFilled = book.IsFilled(m_page);
        // The text of a missing page is withheld, and SetTitle with null hides its title and
        // divider too.
        const char16_t* body = isFilled ? book.Texts(m_page).body : nullptr;
        SetTitle(isFilled ? book.Title(m_page) : nullptr);
        ShowChild(CHILD_BODY, body);
        if (body)
            CtlTextMlSetText(Child(CHILD_BODY), body);
        ShowChild(CHILD_MISSING, !isFilled);
        // The button and its text appear together, and only while the player has an item for the
        // missing page.
        for (u32 id : {CHILD_PUT_IN, CHILD_CARRIED})
            ShowChild(id, !isFilled && book.FindItemOfPage(m_page));
        // The icon for a missing page is drawn, not a child frame, so it appears or disappears
        // only when the content is built again.
        FrameInvalidate(frame);
    }

private:
    enum : u32 { CHILD_BODY = CHILD_DERIVED, CHILD_PUT_IN, CHILD_CARRIED, CHILD_MISSING, CHILD_NUMBER };
    static constexpr FrameSize MISSING_ICON_SIZE = {101, 103};
    static constexpr f32 MISSING_ICON_TOP = 100, GAP = 20;

    void Arrange(UiPlacer& placer) override {
        // The number is placed first because it keeps its place at the bottom in both cases.
        placer.Place(Child(CHILD_NUMBER), MARGINS_BOTTOM | MARGINS_CENTRE);
        if (FrameIsShown(Child(CHILD_MISSING))) {
            ArrangeMissingPage(placer);
            return;
        }
        ArrangeTitle(placer);
        placer.AddGap(MARGINS_BOTTOM, CORNER_HEIGHT);
        placer.Place(Child(CHILD_BODY), FILL);
    }

    // The text is below the icon that OnContentBuilt draws. If the player has the item for the page, a row with a
    // button follows.
    void ArrangeMissingPage(UiPlacer& placer) const {
        // Skips 100 + 103 + 20 = 223 units, which are the space above the icon, the icon itself
        // and a gap.
        placer.AddGap(MARGINS_TOP, MISSING_ICON_TOP + MISSING_ICON_SIZE.height + GAP);
        placer.Place(Child(CHILD_MISSING), UiPlacer::STACK_CENTRED);
        placer.AddGap(MARGINS_TOP, GAP);
        ArrangePutInRow(placer);
    }

    // A button that puts the page in, with its text next to it. Both are centred together.
    void ArrangePutInRow(UiPlacer& placer) const {
        constexpr f32 iconSide = 32, textGap = 8;
        // The text is measured with the icon's width taken off, so that a long text wraps instead
        // of pushing past the edge.
        const FrameSize textSize =
            FrameGetDesiredSize(Child(CHILD_CARRIED), {placer.remaining.Width() - iconSide, placer.remaining.Height()});
        // Cuts the remaining space down to one row, as high as the taller of text and icon.
        // Without this, the row would extend over all the space below.
        placer.remaining.bottom = placer.remaining.top - std::max(textSize.height, iconSide);
        // With 228 units free and a text 100 wide, the row starts (228 - 100 - 32) / 2 = 48 units
        // from the left.
        placer.AddGap(MARGINS_LEFT, (placer.remaining.Width() - textSize.width - iconSide) / 2);
        placer.Place(Child(CHILD_PUT_IN), UiPlacer::ROW);
        placer.AddGap(MARGINS_LEFT, textGap);
        placer.Place(Child(CHILD_CARRIED), UiPlacer::ROW);
    }

    u32 m_page = 0;
};

// A side of a spread: a page of the book or, for page 0, a part of the table of contents.
template <typename TocPage, typename Page>
intptr_t SideProc(const FrameMsg& msg, FrameArg a, FrameArg b) {
    // The class is chosen when the frame asks for its base procedure, because the create parameter
    // is available in that query. All other messages take the default path.
    if (msg.message != FRAME_MSG_QUERY_BASE)
        return FrameDefaultProc(msg, a, b);
    const bool isTocPage = !a.Ref<FrameProcQuery>().param;
    UiCtlAnswerBase(msg, a, isTocPage ? UiCtlInstance<TocPage> : UiCtlInstance<Page>);
    return 0;
}

// For the frames that BookCreateHolder creates. Passes messages on to the page inside the frame.
intptr_t HolderProc(const FrameMsg& msg, FrameArg a, FrameArg b) {
    // Messages below FRAME_MSG_USER concern the holder itself and are not passed on. The page's
    // answer is returned to the sender.
    return msg.message >= FRAME_MSG_USER ? FrameSendMessage(FrameGetChild(msg.frame, 0), msg.message, a, b) : 0;
}

}  // namespace

// Must run before SetTitle and ArrangeTitle, which use the title and divider created here. Derived
// pages number their own children from CHILD_DERIVED to keep clear of these two.
void CBookPage::SetUp(u32 paper, const FrameRect& insets, u32 titleFont) {
    m_insets = insets;
    SetPaper(paper);
    FrameSetMouseFlags(frame, 0, ~0u);
    FrameSetFont(AddText(CHILD_TITLE, nullptr), titleFont);
    FrameCreate(frame, UI_SEPARATOR_FAINT, CHILD_DIVIDER, UiCtlGroupSeparatorProc);
}

void CBookPage::SetPaper(u32 paper) {
    // The page keeps the material as a member because OnContentBuilt uses it each time the content
    // is built, and a refresh can change the paper.
    m_paper = UiMaterialFromFile(paper);
    FrameInvalidate(frame);
}

void CBookPage::OnContentBuilt(const FrameContentMsg& content) {
    // The quad takes 450 / 512, about 0.88, of the texture's height, so the unused rows do not
    // show.
    if (UiIsBuilding(content, 0))
        FrameAddImageQuad(frame, content.frame, m_paper.get(), {1, BOOK_PAGE_SIZE.height / 512}, {}, 0);
}

// Null hides the title together with its divider, so no line is left standing alone.
void CBookPage::SetTitle(const char16_t* encoded) {
    CtlTextSetText(Child(CHILD_TITLE), encoded);
    ShowChild(CHILD_TITLE, encoded);
    ShowChild(CHILD_DIVIDER, encoded);
}

// Call this before placing what belongs below the title, since it uses up the top of the remaining
// space.
void CBookPage::ArrangeTitle(UiPlacer& placer) {
    placer.Place(Child(CHILD_TITLE), UiPlacer::STACK_WIDE);
    placer.Place(Child(CHILD_DIVIDER), UiPlacer::STACK_WIDE);
    placer.AddGap(MARGINS_TOP, HalfLine());
}

void CBookPage::ShowChild(u32 id, bool isShown) {
    FrameShow(Child(id), isShown);
    // Arrange has to run again, because a page can place its children differently depending on
    // which are shown.
    FrameInvalidateLayout(frame);
}

void CBookPage::SetImage(u32 id, const BookImage& image) {
    HFrame oldImage = Child(id);                  // destroyed last, so that its texture stays loaded for the new one
    // With file 0 the old image is removed and nothing replaces it. Otherwise two children share
    // the id for a moment, which is why the old handle is fetched first.
    if (image.file)
        FrameCreate(frame, 0, id, BookImageProc, &image);
    FrameDestroy(oldImage);
    FrameInvalidateLayout(frame);
}

BookImage BookGetPageImage(u32 page) {
    const BookPage entry = BookStateGet().Entry(page);
    // A page that is not filled is grey. Callers may change the result: the left page sets the
    // size, and the model layout clears the grey for a dropped item.
    return {entry.imageFile, bool(entry.flags & BOOK_IMAGE_OF_MODEL), false, !BookStateGet().IsFilled(page)};
}

// Wraps a page in a frame that can be narrower than the page. The model layout uses this to unroll
// it: at a width of 64 it sets the content offset to 64 - 256 = -192. The returned holder is the
// frame to move and resize.
HFrame BookCreateHolder(HFrame parent, u32 childId, FrameProc page, FrameArg param) {
    HFrame holder = FrameCreate(parent, 0, childId, HolderProc);
    FrameSetMouseFlags(holder, 0, ~0u);
    FrameSetContentOffset(holder, {});
    // The page keeps its full size of 256 x 450 whatever the holder's width, so its text does not
    // wrap anew during an animation.
    FrameSetRect(FrameCreate(holder, 0, 0, page, param), {}, BOOK_PAGE_SIZE);
    return holder;
}

intptr_t BookLeftPageProc(const FrameMsg& msg, FrameArg a, FrameArg b) {
    return SideProc<CTocPage<false>, CLeftPage>(msg, a, b);
}
intptr_t BookRightPageProc(const FrameMsg& msg, FrameArg a, FrameArg b) {
    return SideProc<CTocPage<true>, CRightPage>(msg, a, b);
}
intptr_t BookTocRowProc(const FrameMsg& msg, FrameArg a, FrameArg b) { return UiCtlInstance<CTocRow>(msg, a, b); }
