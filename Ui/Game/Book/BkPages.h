#pragma once
#include "Ui/Game/Book/BkArt.h"
#include "Ui/Game/Book/BkContext.h"
#include "Ui/UiCtlHelpers.h"
#include "Ui/UiMesh.h"

// The pages of the layouts. Each shows the state of the book when it is created, and again at BOOK_PAGE_REFRESH.

constexpr u32 BOOK_PAGE_REFRESH = 66;

// The two sides of a spread. Create parameter: the page. Page 0 is the table of contents.
intptr_t BookLeftPageProc(const FrameMsg& msg, FrameArg a, FrameArg b);
intptr_t BookRightPageProc(const FrameMsg& msg, FrameArg a, FrameArg b);

// A line of a table of contents. Create parameter: its page.
intptr_t BookTocRowProc(const FrameMsg& msg, FrameArg a, FrameArg b);

// Creates a frame that shows a part of its only child, a full-size page.
HFrame BookCreateHolder(HFrame parent, u32 childId, FrameProc page, FrameArg param = {});

BookImage BookGetPageImage(u32 page);             // 64 x 64

// The base class of all pages: paper that ignores the mouse, and a title above a line.
class CBookPage : public CUiPage {
public:
    void OnGetInsets(FrameRect& insets) override { insets = m_insets; }
    void OnMeasure(const FrameMeasureMsg& measure) override { *measure.size = BOOK_PAGE_SIZE; }
    void OnContentBuilt(const FrameContentMsg& content) override;

protected:
    enum : u32 { CHILD_TITLE, CHILD_DIVIDER, CHILD_DERIVED };    // derived classes continue with the last id

    ~CBookPage() = default;
    void SetUp(u32 paper, const FrameRect& insets, u32 titleFont);
    void SetPaper(u32 paper);
    void SetTitle(const char16_t* encodedOrNull);
    void ArrangeTitle(UiPlacer& placer);
    void ShowChild(u32 id, bool isShown);
    void SetImage(u32 id, const BookImage& image);                // removes the image if there is no file
    f32  HalfLine() const { return FontHeight() / 2; }

private:
    UiMaterial m_paper;
    FrameRect m_insets;
};
