#include "Ui/Controls/GmCtlSelection.h"
#include "Ui/UiArt.h"
#include "Ui/UiCtlInstance.h"

#include <utility>

namespace {

class Selection : public CUiCtl {
public:
    void OnCreate(FrameArg) override { FrameSetMouseFlags(frame, 0, ~0u); }
    void OnContentBuilt(const FrameContentMsg& content) override {
        if (content.layers & 1)
            UiArtDrawHighlight(frame, content.client, 0, m_hover, m_selected);
    }
    intptr_t SetHover(FrameArg on, FrameArg) { return Set(m_hover, bool(on)); }
    intptr_t SetSelected(FrameArg on, FrameArg) { return Set(m_selected, bool(on)); }
    static constexpr UiMessage<Selection> MESSAGES[] = {{SELECTION_SET_HOVER, &Selection::SetHover},
                                                        {SELECTION_SET_SELECTED, &Selection::SetSelected}};

private:
    intptr_t Set(bool& state, bool on) {
        if (std::exchange(state, on) != on)
            FrameInvalidate(frame);
        return 0;
    }

    bool m_hover = false, m_selected = false;
};

}  // namespace

intptr_t GmCtlSelectionProc(const FrameMsg& msg, FrameArg a, FrameArg b) { return UiCtlInstance<Selection>(msg, a, b); }
