#pragma once
#include "Ui/Pregame/CrContext.h"
#include "Ui/UiPage.h"

// The pages of the window for creating a character. Create parameter of each: the CrContext.

intptr_t CrChapterProc(const FrameMsg& msg, FrameArg a, FrameArg b);
intptr_t CrProfessionProc(const FrameMsg& msg, FrameArg a, FrameArg b);
intptr_t CrSexProc(const FrameMsg& msg, FrameArg a, FrameArg b);
constexpr u32 CR_PAGE_NOTIFY_NEXT = 6;            // from these three, when a card was double-clicked

intptr_t CrAppearanceProc(const FrameMsg& msg, FrameArg a, FrameArg b);
intptr_t CrBodyScaleProc(const FrameMsg& msg, FrameArg a, FrameArg b);
intptr_t CrItemColorProc(const FrameMsg& msg, FrameArg a, FrameArg b);
intptr_t CrDollProc(const FrameMsg& msg, FrameArg a, FrameArg b);         // updates the displayed character
intptr_t CrStateProc(const FrameMsg& msg, FrameArg a, FrameArg b);        // a tab for each step

// The base class of these pages. They create their controls in Build, when m_context is set.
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

// Creates the title of a group of options, with a shadow behind it.
HFrame CrAddLabel(HFrame parent, u32 id, u32 text, const char16_t* name = nullptr);
// Returns the index that an arrow key leads to in a grid with four columns.
u32 CrStepInGrid(u32 index, u32 count, u32 key);
