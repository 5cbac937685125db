#include "Engine/Controls/CtlTextMl.h"
#include "Ui/Game/Book/BkPages.h"

namespace {

// One sheet with the text of the first page.
class CLetter : public CUiPage {
public:
    void OnCreate(FrameArg) override {
        constexpr Vec2 margin = {30, 80};
        FrameSetRect(BookCreateView(frame, CHILD_TEXT, BookMarkupProc), margin,
                     {SIZE.width - 2 * margin.x, SIZE.height - 2 * margin.y});
        HFrame tab = FrameCreate(frame, 0, CHILD_CLOSE, BookTabButtonProc, BOOK_FILE_CLOSE_TAB);
        FrameSetRect(tab, {SIZE.width - 2, 450}, BOOK_TAB_SIZE);
    }
    void OnMeasure(const FrameMeasureMsg& measure) override { *measure.size = SIZE; }
    void OnContentBuilt(const FrameContentMsg& content) override {
        if (UiIsBuilding(content, 0))
            BookDraw(frame, content.client, BOOK_FILE_LETTER, {512, 512}, SIZE);
    }
    void OnChildNotify(const FrameNotify& notify) override {
        if (notify.childId == CHILD_CLOSE && notify.code == CTL_BTN_NOTIFY_CLICK)
            FrameNotifyParent(frame, BOOK_LAYOUT_NOTIFY_CLOSE);
    }

    void Refresh() {
        const char16_t* body = BookStateGet().Texts(1).body;
        FrameShow(Child(CHILD_TEXT), body);
        if (body)
            CtlTextMlSetText(Child(CHILD_TEXT), body);
    }
    static constexpr UiMessage<CLetter> MESSAGES[] = {{BOOK_LAYOUT_OPEN, &CLetter::Refresh},
                                                      {BOOK_LAYOUT_REFRESH, &CLetter::Refresh}};

private:
    enum : u32 { CHILD_CLOSE, CHILD_TEXT };
    static constexpr FrameSize SIZE = {400, 500};
};

}  // namespace

intptr_t BookLetterProc(const FrameMsg& msg, FrameArg a, FrameArg b) { return UiCtlInstance<CLetter>(msg, a, b); }
