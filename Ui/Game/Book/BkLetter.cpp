/*
 * Shows a book that is a single sheet of paper. The layout holds a close tab and, in front of it,
 * a page that draws the paper and scrolls the text of book page 1. The open and refresh messages
 * both end in the page's Refresh, which reads the text from the shared BookState, so that state
 * must be current before they are sent.
 */
#include "Engine/Controls/CtlTextMl.h"
#include "Ui/Game/Book/BkPages.h"

namespace {

constexpr FrameSize SIZE = {400, 500};

// The paper, with the text of the first page.
class CLetterPage : public CUiPage {
public:
    static constexpr auto Messages() { return UiMessages{On<&CLetterPage::Refresh>(BOOK_PAGE_REFRESH)}; }

    void OnCreate(FrameArg) override {
        // Leaves a text area of 340 x 340: 400 - 2 * 30 by 500 - 2 * 80.
        constexpr Vec2 margin = {30, 80};
        FrameSetRect(BookCreateView(frame, CHILD_TEXT, BookMarkupProc), margin,
                     {SIZE.width - 2 * margin.x, SIZE.height - 2 * margin.y});
    }
    void OnContentBuilt(const FrameContentMsg& content) override {
        if (UiIsBuilding(content, 0))
            BookDraw(frame, content.client, BOOK_FILE_LETTER, {512, 512}, SIZE);
    }

    void Refresh() {
        const char16_t* body = BookStateGet().Texts(1).body;
        // Texts turns an empty string into null, so a missing and an empty body both hide the
        // view.
        FrameShow(Child(CHILD_TEXT), body);
        if (body)
            CtlTextMlSetText(Child(CHILD_TEXT), body);
    }

private:
    static constexpr u32 CHILD_TEXT = 0;
};

// A letter: a single sheet, with a tab behind it that closes the letter.
class CLetter : public CUiPage {
public:
    static constexpr auto Messages() {
        return UiMessages{
            On<&CLetter::Refresh>(BOOK_LAYOUT_OPEN, BOOK_LAYOUT_REFRESH),
        };
    }

    void OnCreate(FrameArg) override {
        constexpr FramePoint tab = {391, 450};
        FrameSetRect(FrameCreate(frame, 0, CHILD_CLOSE, BookTabButtonProc, BOOK_FILE_CLOSE_TAB), tab, BOOK_TAB_SIZE);
        const HFrame page = FrameCreate(frame, 0, CHILD_PAGE, UiCtlInstance<CLetterPage>);
        FrameSetRect(page, {}, SIZE);
        // The tab begins at 391 and the sheet ends at 400, so the sheet must be in front to cover
        // the tab's first 9 units.
        FrameSetPriority(page, 1);
    }
    void OnMeasure(const FrameMeasureMsg& measure) override { *measure.size = SIZE; }
    void OnChildNotify(const FrameNotify& notify) override {
        if (notify.Is(CHILD_CLOSE, CTL_BTN_NOTIFY_CLICK))
            FrameNotifyParent(frame, BOOK_LAYOUT_NOTIFY_CLOSE);
    }
    void Refresh() { Send(CHILD_PAGE, BOOK_PAGE_REFRESH); }

private:
    enum : u32 { CHILD_CLOSE, CHILD_PAGE };
};

}  // namespace

intptr_t BookLetterProc(const FrameMsg& msg, FrameArg a, FrameArg b) { return UiCtlInstance<CLetter>(msg, a, b); }
