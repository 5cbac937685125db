#pragma once
#include "Base/rtl/List.h"
#include "Engine/AgentView/AtApi.h"
#include "Engine/Controls/CtlInstance.h"

#include <optional>
#include <span>
#include <string>

// The base of all attached labels: a box that follows a point of its agent on the screen.

class AtBase {
public:
    AtBase(HFrame frame, u32 agent) : m_frame(frame), m_agent(agent) {}
    virtual ~AtBase() = default;

    // Calculates the box and shows the frame. If the agent isn't on the screen, it hides the frame and returns false.
    bool Update();
    virtual void Place();                               // moves the frame to the box

    FrameRect box;                                      // in the parent's coordinates

protected:
    enum class Anchor { Feet, Chest, Head };
    virtual FrameSize Measure() = 0;
    f32 CameraDistanceSq() const;

    const HFrame m_frame;
    const u32 m_agent;
    Anchor m_anchor = Anchor::Head;
    Vec2 m_point;                                       // the anchor, in the parent's coordinates
    Vec2 m_offset;                                      // from the anchor to the centre of the box

private:
    Vec3 ProjectAnchor() const;
};

// Text that is moved up until it doesn't cover any other text of its type.
class AtAvoid : public AtBase {
public:
    AtAvoid(HFrame frame, u32 agent);

    TLink link;

protected:
    void OnMouseMessage(const FrameMsg& msg, FrameArg a) const;     // clicks select the agent
};
// Moves up boxes that overlap others. They must be in the order in which their labels were created.
void AtAvoidResolve(std::span<FrameRect*> boxes);

// The procedure for frames with an object of class `Text`, which is constructed from the frame's create record. The
// object doesn't receive messages that its constructor causes.
template <typename Text, typename Record>
intptr_t AtProc(const FrameMsg& msg, FrameArg a, FrameArg b) {
    // `TCtlInstance` creates its object before FRAME_MSG_CREATE, but the text needs the record that comes with this
    // message. The holder is therefore created first, and creates the text when it receives the record.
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

// Returns the part of a decoded text that a balloon shows.
std::u16string AtMonologClean(std::u16string text, u32 filterLevel, bool isShortened);

void AtAddBackground(HFrame frame, const FrameRect& rect, bool isStrong);
const AtParts& AtGetParts();
void AtNameShutdown();
void AtFloatShutdown();
