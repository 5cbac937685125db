#include "Engine/AgentView/AtBase.h"

#include "Engine/AgentView/AvApi.h"
#include "Engine/AgentView/AvDraw.h"
#include "Engine/AgentView/AvUtil.h"
#include "Engine/Frame/FrContent.h"
#include "Engine/Frame/FrEvent.h"
#include "Engine/Frame/FrInput.h"
#include "Engine/Graphics/GrMat.h"
#include "Engine/Graphics/GrTrans.h"

#include <algorithm>

using namespace IAgentView;

namespace {

AtParts s_parts;
HandlePtr<HGrMaterial> s_backgrounds[2];
TList<AtAvoid, &AtAvoid::link> s_labels;
// The world's matrices at the last AtAvoidUpdate. They are stored because labels are also created and moved while the
// stacks hold the matrices of the windows.
GrMatrix34 s_view, s_projection;

bool Overlap(const FrameRect& a, const FrameRect& b) {
    return std::max(a.left, b.left) < std::min(a.right, b.right) &&
           std::max(a.bottom, b.bottom) < std::min(a.top, b.top);
}

}  // namespace

void AtStartup(const AtParts& parts) {
    ASSERT(!s_backgrounds[0]);
    s_parts = parts;
    s_backgrounds[0].reset(GrMaterialCreateSolid(0x40000000, GR_MATERIAL_FLAT, 0));
    s_backgrounds[1].reset(GrMaterialCreateSolid(0x80000000, GR_MATERIAL_FLAT, 0));
    s_view = s_projection = {};
}

void AtShutdown() {
    for (auto& background : s_backgrounds)
        background.reset();
    AtNameShutdown();
    AtFloatShutdown();
}

const AtParts& AtGetParts() { return s_parts; }

void AtAddBackground(HFrame frame, const FrameRect& rect, bool isStrong) {
    FrameAddImageQuad(frame, rect, s_backgrounds[isStrong].get(), {1, 1}, {}, 0);
}

// Returns the point that the text follows, in the coordinates of the projection. It is on the screen if z is positive,
// and x and y are from -z to z.
Vec3 AtBase::ProjectAnchor() const {
    constexpr f32 headGap = 12, feetGap = 2, chestFraction = 0.75f;
    const f32 height = AgentViewGetHeight(m_agent);
    f32 anchorHeight = 0;
    switch (m_anchor) {
    case Anchor::Feet: anchorHeight = -feetGap; break;
    case Anchor::Chest: anchorHeight = headGap + height * chestFraction; break;
    case Anchor::Head: anchorHeight = headGap + height; break;
    }
    const Vec3 anchor = AgentViewGetPosition(m_agent) + UP * anchorHeight;
    return s_projection.TransformPoint(s_view.TransformPoint(anchor));
}

bool AtBase::Update() {
    const Vec3 point = ProjectAnchor();
    const bool isInView = point.z > 0 && std::fabs(point.x) <= point.z && std::fabs(point.y) <= point.z;
    const bool isOnScreen = AgentViewIsLive(m_agent) && isInView;
    if (isOnScreen != FrameIsShown(m_frame))
        FrameShow(m_frame, isOnScreen);
    if (!isOnScreen)
        return false;

    const HFrame parent = FrameGetParent(m_frame);
    const FrameSize size = Measure();
    m_point = FrameNormalizedToLocal(parent, {point.x / point.z, point.y / point.z});
    // Keep the box between the left and right edges. If it is too wide, it sticks out on the left.
    const f32 minLeft = 1;
    const f32 maxLeft = FrameGetGeometry(parent).size.width - 1 - size.width;
    const f32 left = std::min(std::max(m_point.x + m_offset.x - size.width / 2, minLeft), maxLeft);
    const f32 bottom = m_point.y + m_offset.y - size.height / 2;
    box = {left, bottom, left + size.width, bottom + size.height};
    return true;
}

void AtBase::Place() { FrameSetRect(m_frame, FrameSnapPointToPixel(box.Corner()), Measure()); }

f32 AtBase::CameraDistanceSq() const { return Vec3LengthSq(AgentViewGetPosition(m_agent) - CameraPosition()); }

AtAvoid::AtAvoid(HFrame frame, u32 agent) : AtBase(frame, agent) {
    s_labels.AddTail(this);
    FrameShow(frame, false);
    FrameSetMouseFlags(frame, FRAME_MOUSE_WORLD, 0);
}

void AtAvoid::OnMouseMessage(const FrameMsg& msg, FrameArg a) const {
    if (!AgentViewIsLive(m_agent))
        return;
    if (msg.message == FRAME_MSG_MOUSE_OVER) {
        const bool isPointerOver = bool(a);
        NotifyWindows(UI_MSG_LABEL_HOVERED, isPointerOver ? m_agent : 0);
    } else if (msg.message == FRAME_MSG_MOUSE_DOWN && a.Ref<FrameMouseMsg>().button == 0) {
        const bool isDouble = a.Ref<FrameMouseMsg>().doubleClick;
        NotifyWindows(UI_MSG_SELECT_REQUEST,
                      SelectRequestMsg{isDouble ? SELECT_REQUEST_DOUBLE_CLICK : SELECT_REQUEST_CLICK, m_agent});
    }
}

// Starts with the lowest box. A box that overlaps a lower one is moved on top of it, and then compared with all lower
// boxes again. It can't overlap the same box twice, so the inner loop ends.
void AtAvoidResolve(std::span<FrameRect*> boxes) {
    const auto getDoubledCentre = [](const FrameRect* box) { return box->bottom + box->top; };
    std::ranges::stable_sort(boxes, {}, getDoubledCentre);
    for (size_t i = 1; i < boxes.size(); ++i) {
        FrameRect& box = *boxes[i];
        for (size_t below = i; below-- > 0;) {
            if (Overlap(box, *boxes[below])) {
                box = {box.left, boxes[below]->top, box.right, boxes[below]->top + box.Height()};
                below = i;                              // compare it with all of them again
            }
        }
    }
}

// Updates the positions of all labels, moves overlapping ones apart, and then moves their frames.
void AtAvoidUpdate() {
    static std::vector<AtAvoid*> shown;
    static std::vector<FrameRect*> boxes;
    s_view = GrTransGetMatrix(GR_TRANS_VIEW);
    s_projection = GrTransGetMatrix(GR_TRANS_PROJECTION);
    shown.clear();
    boxes.clear();
    for (AtAvoid& label : s_labels)
        if (label.Update()) {
            shown.push_back(&label);
            boxes.push_back(&label.box);
        }
    AtAvoidResolve(boxes);
    for (AtAvoid* label : shown)
        label->Place();
}
