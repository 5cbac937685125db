#pragma once
#include "Ui/Game/Book/BkArt.h"
#include "Ui/Game/Book/BkContext.h"
#include "Ui/UiCtlHelpers.h"
#include "Ui/UiMesh.h"

// The pages of the layouts. Each shows the book as it is when it is made, and again at BOOK_PAGE_REFRESH.

constexpr u32 BOOK_PAGE_REFRESH = 66;

// The two halves of a spread. Create parameter: its page; at 0 they list the contents.
intptr_t BookLeftPageProc(const FrameMsg& msg, FrameArg a, FrameArg b);
intptr_t BookRightPageProc(const FrameMsg& msg, FrameArg a, FrameArg b);

// A line of a table of contents. Create parameter: its page.
intptr_t BookTocRowProc(const FrameMsg& msg, FrameArg a, FrameArg b);

// A frame that shows a part of its one child, a page of the full size.
HFrame BookCreateHolder(HFrame parent, u32 childId, FrameProc page, FrameArg param = {});

BookPicture BookGetPagePicture(u32 page);         // the small one

// What all pages have: paper that the mouse goes through, and a title over a line.
class CBookPage : public CUiPage {
public:
    void OnGetInsets(FrameRect& insets) override { insets = m_insets; }
    void OnMeasure(const FrameMeasureMsg& measure) override { *measure.size = BOOK_PAGE_SIZE; }
    void OnContentBuilt(const FrameContentMsg& content) override;

protected:
    enum : u32 { CHILD_TITLE, CHILD_DIVIDER, CHILD_OWN };

    ~CBookPage() = default;
    void SetUp(u32 paper, const FrameRect& insets, u32 titleFont);
    void SetPaper(u32 paper);
    void SetTitle(const char16_t* codedOrNull);
    void ArrangeTitle(UiPlacer& placer);
    void ShowIf(u32 id, bool isShown);
    void SetImage(u32 id, const BookPicture& picture);            // without a file: none
    f32  HalfLine() const { return FontHeight() / 2; }

private:
    UiMaterial m_paper;
    FrameRect m_insets;
};
