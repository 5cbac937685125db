/*
 * Draws a highlight from two flags, hovered and selected, which are set by messages. Both messages
 * end in SetFlag, which requests a redraw, and the drawing handler then reads the flags.
 */
#include "Ui/Controls/GmCtlSelection.h"
#include "Ui/UiArt.h"
#include "Ui/UiCtlInstance.h"

#include <utility>

namespace {

class Selection : public CUiCtl {
public:
    static constexpr auto Messages() {
        return UiMessages{
            On<&Selection::SetHover>(SELECTION_SET_HOVER), On<&Selection::SetSelected>(SELECTION_SET_SELECTED),
        };
    }

    void OnCreate(FrameArg) override { FrameSetMouseFlags(frame, 0, ~0u); }
    void OnContentBuilt(const FrameContentMsg& content) override {
        // The highlight belongs to layer 0, so nothing is drawn when only other layers are
        // rebuilt.
        if (content.layers & 1)
            UiArtDrawHighlight(frame, content.client, 0, m_isHovered, m_isSelected);
    }
    void SetHover(bool isHovered) { SetFlag(m_isHovered, isHovered); }
    void SetSelected(bool isSelected) { SetFlag(m_isSelected, isSelected); }

private:
    void SetFlag(bool& flag, bool value) {
        // The exchange stores the new value and returns the old one, so repeating a message with
        // the same value causes no redraw.
        if (std::exchange(flag, value) != value)
            FrameInvalidate(frame);
    }

    bool m_isHovered = false, m_isSelected = false;
};

}  // namespace

intptr_t GmCtlSelectionProc(const FrameMsg& msg, FrameArg a, FrameArg b) { return UiCtlInstance<Selection>(msg, a, b); }
