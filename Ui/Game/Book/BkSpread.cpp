#include "Base/rtl/File.h"
#include "Ui/Game/Book/BkPages.h"
#include "Ui/Game/Book/BkTurn.h"
#include "Ui/UiApi.h"

#include <algorithm>

namespace {

constexpr f32 WIDTH = BookTurn::SIZE.width, HEIGHT = BookTurn::SIZE.height, HALF = WIDTH / 2;

// The range of x that a spread covers. While the book is turning to a spread, this is a strip that grows from one side
// of the book. The strip has its own fold in the middle, which hides the inner parts of the two pages.
struct SheetSpan {
    f32 left = 0, right = WIDTH;
    bool isForwards = false;                      // the sheet is being turned forwards
};

// The shadows on both sides of the fold, which is in the middle of the frame. While pages turn forwards, the whole
// image is mirrored.
class CFoldShadow : public CUiPage {
public:
    void OnCreate(FrameArg) override { UiIgnoreMouse(frame); }
    void OnContentBuilt(const FrameContentMsg& content) override {
        if (!UiIsBuilding(content, 0))
            return;
        const FrameRect left = {0, 0, content.width / 2, content.height},
                        right = {content.width / 2, 0, content.width, content.height};
        // Each texture is the shadow of a fold at its left or right edge. Mirroring moves the fold to the other edge,
        // so the texture belongs in the other half of the frame.
        if (m_isForwards) {
            const FrameSize mirrored = {-1, 1};     // from the right edge of the texture to the left one
            const Vec2 rightEdge = {1, 0};
            FrameAddImageQuad(frame, left, m_foldAtLeft.get(), mirrored, rightEdge, 0);
            FrameAddImageQuad(frame, right, m_foldAtRight.get(), mirrored, rightEdge, 0);
        } else {
            FrameAddImageQuad(frame, right, m_foldAtLeft.get(), {1, 1}, {}, 0);
            FrameAddImageQuad(frame, left, m_foldAtRight.get(), {1, 1}, {}, 0);
        }
    }
    void SetForwards(bool isForwards) {
        if (std::exchange(m_isForwards, isForwards) != isForwards)
            FrameInvalidate(frame);
    }

private:
    const UiMaterial m_foldAtLeft = UiMaterialFromFile(BOOK_FILE_SHADOW_LEFT),
                     m_foldAtRight = UiMaterialFromFile(BOOK_FILE_SHADOW_RIGHT);
    bool m_isForwards = false;
};

// Two facing pages. Create parameter: their page number.
class CSheet : public CUiPage {
public:
    static constexpr auto Messages() { return UiMessages{On<&CSheet::Refresh>(BOOK_PAGE_REFRESH)}; }

    void OnCreate(FrameArg page) override {
        UiIgnoreMouse(frame);
        BookCreateHolder(frame, CHILD_LEFT, BookLeftPageProc, page);
        BookCreateHolder(frame, CHILD_RIGHT, BookRightPageProc, page);
        FrameSetPriority(FrameCreate(frame, 0, CHILD_SHADOW, UiCtlInstance<CFoldShadow>), 1);
    }

    // Shows both pages in this part of the book, each in one half of it. A whole page is HALF wide.
    void SetSpan(const SheetSpan& span) {
        constexpr f32 minWidth = 8, maxShadowWidth = 128;
        const auto [left, right, isForwards] = span;
        const f32 fold = std::round((left + right) / 2), pageWidth = std::round((right - left) / 2);
        for (u32 id : {CHILD_LEFT, CHILD_RIGHT, CHILD_SHADOW})
            FrameShow(Child(id), pageWidth > minWidth);
        // The outer edge of each page stays visible. So the left page is cut off at its right side, and the content of
        // the right page is moved.
        FrameSetRect(Child(CHILD_LEFT), {fold - pageWidth, 0}, {pageWidth, HEIGHT});
        FrameSetRect(Child(CHILD_RIGHT), {fold, 0}, {pageWidth, HEIGHT});
        FrameSetContentOffset(Child(CHILD_RIGHT), {pageWidth - HALF, 0});

        const f32 shadowWidth = std::min(pageWidth, maxShadowWidth);
        FrameSetRect(Child(CHILD_SHADOW), {fold - shadowWidth, 0}, {2 * shadowWidth, HEIGHT});
        UiCall(Child(CHILD_SHADOW), &CFoldShadow::SetForwards, isForwards);
        FrameSetAlpha(Child(CHILD_SHADOW), GetShadowOpacity(pageWidth));
    }
    void Refresh() {
        Send(CHILD_LEFT, BOOK_PAGE_REFRESH);
        Send(CHILD_RIGHT, BOOK_PAGE_REFRESH);
    }

private:
    enum : u32 { CHILD_LEFT, CHILD_RIGHT, CHILD_SHADOW };

    // The shadow is strong when the pages are halfway uncovered. It fades out as they become flat or disappear.
    static f32 GetShadowOpacity(f32 uncoveredWidth) {
        constexpr f32 invisibleWidth = 20, fadeWidth = 64;
        const f32 coveredWidth = HALF - uncoveredWidth;
        const f32 narrowerPart = std::min(uncoveredWidth, coveredWidth);
        return std::clamp((2 * narrowerPart - invisibleWidth) / fadeWidth, 0.f, 1.f);
    }
};

class CSpread : public CUiPage {
public:
    static constexpr auto Messages() {
        return UiMessages{
            On<&CSpread::Open>(BOOK_LAYOUT_OPEN), On<&CSpread::Refresh>(BOOK_LAYOUT_REFRESH),
            On<&CSpread::GoTo>(BOOK_LAYOUT_GO_TO), On<&CSpread::PutIn>(BOOK_LAYOUT_PUT_IN),
            On<&CSpread::TakeOut>(BOOK_LAYOUT_TAKE_OUT),
        };
    }

    void OnCreate(FrameArg) override {
        constexpr u32 handCursor = 134684;
        constexpr f32 overlap = 6;
        AddTab(CHILD_CLOSE, BOOK_FILE_CLOSE_TAB, WIDTH - overlap);
        AddTab(CHILD_CONTENTS, BOOK_FILE_CONTENTS_TAB, overlap - BOOK_TAB_SIZE.width);
        FrameSetCursorByName(frame, FileIdToName(handCursor), {7, 14});
        RegisterMessages({FRAME_MSG_TICK});
    }
    void OnMeasure(const FrameMeasureMsg& measure) override { *measure.size = BookTurn::SIZE; }
    void OnMouseDown(const FrameMouseMsg& press) override {
        if (press.button == EvtButtonLeft)
            m_turn.Press(press.Point());
    }
    void OnMouseMove(const FrameMouseMsg& move) override { m_turn.Drag(move.Point()); }
    void OnMouseUp(const FrameMouseMsg& release) override { m_turn.Release(release.Point()); }
    void OnTimeTick(const FrameTickMsg& tick) override {
        m_turn.Update(tick.smoothed);
        UpdateSheets();
    }
    void OnChildNotify(const FrameNotify& notify) override {
        if (notify.Is(CHILD_CLOSE, CTL_BTN_NOTIFY_CLICK))
            FrameNotifyParent(frame, BOOK_LAYOUT_NOTIFY_CLOSE);
        else if (notify.Is(CHILD_CONTENTS, CTL_BTN_NOTIFY_CLICK))
            m_turn.TurnTo(0);
    }

    void Open() {
        for (u32 page : std::exchange(m_sheetPages, {}))
            Close(CHILD_SHEET + page);
        m_turn.Open(BookStateGet().PageCount());
        UpdateSheets();
    }
    void Refresh() {
        for (u32 page : m_sheetPages)
            Send(CHILD_SHEET + page, BOOK_PAGE_REFRESH);
    }
    void GoTo(u32 page) { m_turn.TurnTo(page); }
    void PutIn(u32 page) { BookStateGet().PutIn(page); }
    void TakeOut(u32 page) { BookStateGet().TakeOut(page); }

private:
    enum : u32 { CHILD_CLOSE, CHILD_CONTENTS, CHILD_SHEET };      // the last one + page

    void AddTab(u32 id, u32 file, f32 left) const {
        constexpr f32 bottom = 380;
        const HFrame tab = FrameCreate(frame, 0, id, BookTabButtonProc, file);
        FrameSetRect(tab, {left, bottom}, BOOK_TAB_SIZE);
        FrameSetPriority(tab, 1);                 // above the sheets
    }

    // Shows the pages that lie flat and, over them, those that the book is turning to.
    void UpdateSheets() {
        std::vector<u32> pages = {m_turn.Page()};
        if (m_turn.NextPage())
            pages.push_back(*m_turn.NextPage());
        const bool isAnySheetMoving = m_turn.NextPage().has_value();
        if (!isAnySheetMoving && pages == m_sheetPages)
            return;
        for (u32 page : pages) {
            if (!Child(CHILD_SHEET + page))
                FrameCreate(frame, FRAME_STYLE_FILL, CHILD_SHEET + page, UiCtlInstance<CSheet>, page);
            const bool isFlat = page == m_turn.Page();
            FrameSetPriority(Child(CHILD_SHEET + page), isFlat ? -1 : 0);
            UiCall(Child(CHILD_SHEET + page), &CSheet::SetSpan, isFlat ? SheetSpan{} : GetUncoveredSpan());
        }
        // Remove the sheets that are no longer needed.
        const std::vector<u32> previousPages = std::exchange(m_sheetPages, pages);
        for (u32 page : previousPages)
            if (std::ranges::find(pages, page) == pages.end())
                Close(CHILD_SHEET + page);
    }

    // Returns the part of the book in which the next pages are visible already.
    SheetSpan GetUncoveredSpan() const {
        if (m_turn.IsForwards())
            return {.left = m_turn.Edge(), .right = WIDTH, .isForwards = true};
        return {.left = 0, .right = m_turn.Edge(), .isForwards = false};
    }

    BookTurn m_turn{[](u32 sound) { UiPlaySound(FileIdToName(sound), false); }};
    std::vector<u32> m_sheetPages;
};

}  // namespace

intptr_t BookSpreadProc(const FrameMsg& msg, FrameArg a, FrameArg b) { return UiCtlInstance<CSpread>(msg, a, b); }
