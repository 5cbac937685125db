#pragma once
#include "Ui/Pregame/CrContext.h"
#include "Ui/UiPage.h"

// The pages of the window in which a character is made. Create parameter of each: the CrContext.

intptr_t CrChapterProc(const FrameMsg& msg, FrameArg a, FrameArg b);
intptr_t CrProfessionProc(const FrameMsg& msg, FrameArg a, FrameArg b);
intptr_t CrSexProc(const FrameMsg& msg, FrameArg a, FrameArg b);
constexpr u32 CR_PAGE_NOTIFY_NEXT = 6;            // from these three: a card was double-clicked

intptr_t CrAppearanceProc(const FrameMsg& msg, FrameArg a, FrameArg b);
intptr_t CrBodyScaleProc(const FrameMsg& msg, FrameArg a, FrameArg b);
intptr_t CrItemColorProc(const FrameMsg& msg, FrameArg a, FrameArg b);
intptr_t CrDollProc(const FrameMsg& msg, FrameArg a, FrameArg b);         // keeps the figure on the stage up to date
intptr_t CrStateProc(const FrameMsg& msg, FrameArg a, FrameArg b);        // a tab for each step

class CCrPage : public CUiPage {
public:
    void OnCreate(FrameArg param) final {
        ASSERT(param);
        m_context = param.Ptr<CrContext>();
        Build();
    }
    void OnEnable(bool enabled) override { EnableChildren(enabled); }

protected:
    ~CCrPage() = default;
    virtual void Build() = 0;
    CrContext* m_context = nullptr;
};

// The name of a group of choices, on a shadow.
HFrame CrAddLabel(HFrame parent, u32 id, u32 text, const char16_t* name = nullptr);
// Where the arrow keys lead in a grid that is four wide.
u32 CrStepInGrid(u32 index, u32 count, u32 key);
