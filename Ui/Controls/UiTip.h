#pragma once
#include "Engine/Frame/Frame.h"

#include <memory>
#include <vector>

// Tooltips that display text: constant text, or text that is updated while the tooltip is open.

enum : u32 { UI_TIP_NARROW = 0x400, UI_TIP_WIDE = 0x800 };        // style: at most 200 or 600 wide instead of 400

// The tooltip's data: an encoded string.
intptr_t UiTipTextProc(const FrameMsg& msg, FrameArg a, FrameArg b);
void UiTipSetText(HFrame frame, const char16_t* encoded, u32 style = 0);

// Provides the text of a tooltip. It exists while the tooltip is open.
class UiTipObject {
public:
    virtual ~UiTipObject() = default;
    virtual const char16_t* GetText() = 0;                        // encoded string
    virtual void CollectEvents(std::vector<u32>& events) {}       // the game events that can change it
    virtual bool IsInvalidatedBy(const FrameMsg& msg, FrameArg a, FrameArg b) { return false; }
};
struct UiTipSource;
using UiTipObjectFactory = std::unique_ptr<UiTipObject> (*)(const UiTipSource& source);
struct UiTipSource {
    UiTipObjectFactory factory;
    u32 id = 0, second = 0;                                       // defined by the window
};
// Creates a `T` from the source. Use UiTipMake<T> as the factory in a UiTipSource.
template <typename T>
std::unique_ptr<UiTipObject> UiTipMake(const UiTipSource& source) { return std::make_unique<T>(source); }

// The tooltip's data: a UiTipSource.
intptr_t UiTipObjectProc(const FrameMsg& msg, FrameArg a, FrameArg b);
void UiTipSetObject(HFrame frame, const UiTipSource& source);

// For tooltips with a procedure of their own. Answers FRAME_MSG_QUERY_BASE with the base procedure of all tooltips.
void UiTipInstallProc(FrameArg query);
