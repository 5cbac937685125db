#pragma once
#include "Base/rtl/List.h"
#include "Engine/AgentView/AtApi.h"
#include "Engine/Controls/CtlInstance.h"

#include <optional>
#include <span>
#include <string>

// What all attached texts have in common: a box that is laid around a point of their agent on the screen.

class AtBase {
public:
    AtBase(HFrame frame, u32 agent) : m_frame(frame), m_agent(agent) {}
    virtual ~AtBase() = default;

    // Lays the box anew and shows the frame; false, and hides it, when the agent isn't on the screen.
    bool Update();
    virtual void Place();                               // moves the frame to the box

    FrameRect box;                                      // in the parent

protected:
    enum class Anchor { Feet, Chest, Head };
    virtual FrameSize Measure() = 0;
    f32 CameraDistanceSq() const;

    const HFrame m_frame;
    const u32 m_agent;
    Anchor m_anchor = Anchor::Head;
    Vec2 m_point;                                       // the anchor in the parent
    Vec2 m_offset;                                      // of the box's middle from it
};

// One that gives way to others of its kind: it is pushed up until it covers none.
class AtAvoid : public AtBase {
public:
    AtAvoid(HFrame frame, u32 agent);

    TLink link;

protected:
    void OnMouseMessage(const FrameMsg& msg, FrameArg a) const;     // clicks select the agent
};
// The boxes come in the order in which their labels were made.
void AtAvoidResolve(std::span<FrameRect*> boxes);

// The frame procedure of a kind, whose object is made from the frame's create record. Messages that its constructor
// causes don't reach it.
template <typename Text, typename Record>
intptr_t AtProc(const FrameMsg& msg, FrameArg a, FrameArg b) {
    struct Holder {
        explicit Holder(const FrameMsg&) {}
        intptr_t OnMessage(const FrameMsg& msg, FrameArg a, FrameArg b) {
            if (msg.message == FRAME_MSG_CREATE)
                text.emplace(msg, *a.Ref<FrameArg>().Ptr<const Record>());
            return text ? text->OnMessage(msg, a, b) : 0;
        }
        std::optional<Text> text;
    };
    return TCtlInstance<Holder>::Proc(msg, a, b);
}

// What a balloon shows of a decoded text.
std::u16string AtMonologClean(std::u16string text, u32 filterLevel, bool isShortened);

void AtAddBackground(HFrame frame, const FrameRect& rect, bool isStrong);
const AtParts& AtGetParts();
void AtNameShutdown();
void AtFloatShutdown();
