#include "Engine/Frame/FrInternal.h"

#include "Base/rtl/File.h"
#include "Base/rtl/Log.h"
#include "Base/rtl/Profile.h"

#include <algorithm>
#include <cmath>
#include <set>

// A form file is a profile. Each section is a form, and each of its keys a control:
//   [Example-Form]
//   DefSize = 400, 300
//   ListItems = 10, 40, 380, 250, LRB, 0, 100
// DefSize is the size for which the form was designed. The values of a control are:
//   0, 1  x and y from the form's top-left corner
//   2, 3  width and height
//   4     the edges from which the control keeps its distance; with S, those of the screen instead of the parent
//   5, 6  minimum width and height

namespace {

constexpr u32 BY_CHILD_ID = 0x80000000;     // in flags: the form was defined in code, and `key` is a child id

struct FormEntry {
    u32 hash;
    u16 designWidth, designHeight;
    u32 firstControl, controlCount;
    std::u16string name;                    // for the log
};
struct FormControl {
    u32 key;                                // hash of the name, or child id
    u32 formHash;
    u32 flags;                              // FrameFormEdge, BY_CHILD_ID
    s16 x, y;
    u16 width, height;
    u16 minWidth, minHeight;
};

// Forms are never removed, so frames can refer to their control by its index.
struct Forms {
    std::vector<FormEntry> forms;           // sorted by hash
    std::vector<FormControl> controls;
};
Forms& State() {
    static Forms forms;
    return forms;
}

// Returns the position of the form with this hash or, if there is none, the position at which to insert it.
auto FindInsertionPoint(u32 hash) {
    auto& forms = State().forms;
    return std::lower_bound(forms.begin(), forms.end(), hash,
                            [](const FormEntry& form, u32 wanted) { return form.hash < wanted; });
}

const FormEntry* FindForm(u32 hash) {
    auto position = FindInsertionPoint(hash);
    return position != State().forms.end() && position->hash == hash ? &*position : nullptr;
}

u32 ParseEdges(const char16_t* letters) {
    u32 edges = 0;
    constexpr char16_t lowerCaseBit = 0x20;
    for (; *letters; ++letters)
        switch (*letters | lowerCaseBit) {
        case 'b': edges |= FRAME_FORM_BOTTOM; break;
        case 'l': edges |= FRAME_FORM_LEFT; break;
        case 'r': edges |= FRAME_FORM_RIGHT; break;
        case 't': edges |= FRAME_FORM_TOP; break;
        case 's': edges |= FRAME_FORM_SCREEN; break;
        }
    return edges;
}

// A control requires a design size (DefSize), unless it only keeps its distance from the left and top edges.
void CheckDesignSize(const FormEntry& form, u32 edges, const char16_t* key, const char16_t* section) {
    constexpr u32 horizontal = FRAME_FORM_LEFT | FRAME_FORM_RIGHT, vertical = FRAME_FORM_TOP | FRAME_FORM_BOTTOM;
    if (edges & FRAME_FORM_SCREEN)
        return;
    if ((edges & horizontal) != FRAME_FORM_LEFT && !form.designWidth)
        LogPrintf(LOG_ERROR, "Control '%s' in form '%s' requires a non-zero 'DefSize' width value", key, section);
    if ((edges & vertical) != FRAME_FORM_TOP && !form.designHeight)
        LogPrintf(LOG_ERROR, "Control '%s' in form '%s' requires a non-zero 'DefSize' height value", key, section);
}

// Reads the line of a control. The section has the same name as the form.
FormControl ReadControl(HProfile profile, const FormEntry& form, const char16_t* key) {
    enum : u32 { X, Y, WIDTH, HEIGHT, EDGES, MIN_WIDTH, MIN_HEIGHT };
    const char16_t* section = form.name.c_str();
    auto getPosition = [&](u32 index) { return s16(ProfileGetSignedInt(profile, section, key, 0, index)); };
    auto getSize = [&](u32 index) { return u16(ProfileGetInt(profile, section, key, 0, index)); };
    return {.key = StrHashIW(key),
            .formHash = form.hash,
            .flags = ParseEdges(ProfileGetString(profile, section, key, u"", EDGES)),
            .x = getPosition(X),
            .y = getPosition(Y),
            .width = getSize(WIDTH),
            .height = getSize(HEIGHT),
            .minWidth = getSize(MIN_WIDTH),
            .minHeight = getSize(MIN_HEIGHT)};
}

bool IsSameText(const char16_t* a, const char16_t* b) { return StrCompareNIW(a, b) == 0; }

// Returns true if the form that is being loaded has a control with this key. Its controls are last in the list.
bool IsKeyInUse(const FormEntry& form, u32 key) {
    const std::vector<FormControl>& controls = State().controls;
    for (size_t i = form.firstControl; i < controls.size(); ++i) {
        if (controls[i].key == key)
            return true;
    }
    return false;
}

// Adds a form and its controls. They are only identified by the hashes of their names, so if a hash is already in use,
// this logs an error and skips the new form or control.
void LoadForm(HProfile profile, const char16_t* section) {
    Forms& state = State();
    u32 hash = StrHashIW(section);
    if (FindForm(hash)) {
        LogPrintf(LOG_ERROR, "Frame: Form '%s' hashes to same value as an existing form.", section);
        return;
    }
    FormEntry form{.hash = hash,
                   .designWidth = u16(ProfileGetInt(profile, section, u"DefSize", 0, 0)),
                   .designHeight = u16(ProfileGetInt(profile, section, u"DefSize", 0, 1)),
                   .firstControl = u32(state.controls.size()),
                   .controlCount = 0,           // set below
                   .name = section};
    HandlePtr<HProfKeyEnum> keys(ProfileEnumKeys(profile, section));
    while (const char16_t* key = ProfileKeyEnumNext(keys.get())) {
        if (IsSameText(key, u"DefSize"))
            continue;
        const FormControl control = ReadControl(profile, form, key);
        if (IsKeyInUse(form, control.key)) {
            LogPrintf(LOG_ERROR,
                      "Frame: Control key '%s' in form '%s' hashes to the same value as another key in the same "
                      "section.", key, section);
            continue;
        }
        CheckDesignSize(form, control.flags, key, section);
        state.controls.push_back(control);
    }
    form.controlCount = u32(state.controls.size()) - form.firstControl;
    state.forms.insert(FindInsertionPoint(hash), form);
}

// Returns the child that the control places, or null. If `onlyChild` isn't null, no other child is considered. This
// matters if several children have the same name.
CFrame* FindChild(const CFrame& frame, const FormControl& control, CFrame* onlyChild) {
    const bool byId = control.flags & BY_CHILD_ID;
    if (onlyChild)
        return (byId ? onlyChild->idKey : onlyChild->nameKey).id == control.key ? onlyChild : nullptr;
    return byId ? FrFindChildById(frame, control.key) : FrFindChildByName(frame, control.key);
}

// Connects the frame's children with the controls of the form.
void AssignControls(CFrame& frame, const FormEntry& form, CFrame* onlyChild = nullptr) {
    const Forms& state = State();
    frame.formHash = form.hash;
    for (u32 i = form.firstControl; i < form.firstControl + form.controlCount; ++i) {
        CFrame* child = FindChild(frame, state.controls[i], onlyChild);
        if (!child)
            continue;
        child->controlIndex = s32(i);
        FrQueueLayout(*child);
    }
}

const FormControl* FindControl(const CFrame& frame) {
    return frame.controlIndex < 0 ? nullptr : &State().controls[u32(frame.controlIndex)];
}

struct DesignSize { s32 width, height; };
DesignSize GetDesignSize(const FormControl& control) {
    const FormEntry* form = FindForm(control.formHash);
    return form ? DesignSize{form->designWidth, form->designHeight} : DesignSize{};
}

s32 Round(f32 value) { return s32(std::lround(value)); }

// The position and length of a control along one axis of its container.
struct ControlAxis {
    u32 nearEdge, farEdge;                  // FrameFormEdge
    s32 designPosition, designLength;       // of the control in the form
    s32 formLength;                         // for which the form was designed
    s32 containerLength;
    s32 length;                             // actual length of the control
};

// Returns the control's position in its container. The control keeps its distance from one edge or, without one, from
// the centre.
s32 GetPositionOnAxis(u32 flags, const ControlAxis& axis) {
    if (flags & axis.nearEdge)
        return axis.designPosition;
    if (flags & axis.farEdge) {
        const s32 farDistance = axis.formLength - axis.designPosition - axis.designLength;
        return axis.containerLength - farDistance - axis.length;
    }
    // Round down each half separately: the existing forms were designed with this rounding.
    const s32 offsetFromCentre = axis.designPosition + axis.designLength / 2 - axis.formLength / 2;
    return axis.containerLength / 2 + offsetFromCentre - axis.length / 2;
}

}  // namespace

void FrameLoadForms(const char16_t* fileName) {
    HandlePtr<HProfile> profile(ProfileCreate());
    if (!ProfileAddFile(profile.get(), fileName)) {
        if (u32 id = FileNameToId(fileName))
            LogPrintf(LOG_ERROR, "Frame: Failed to load form file %#08x", id);
        else
            LogPrintf(LOG_ERROR, "Frame: Failed to load form file %s", fileName);
        return;
    }
    HandlePtr<HProfSectionEnum> sections(ProfileEnumSections(profile.get()));
    while (const char16_t* section = ProfileSectionEnumNext(sections.get()))
        LoadForm(profile.get(), section);
}

void FrameApplyForm(HFrame frame, const char16_t* formName, HFrame onlyChild) {
    static std::vector<u32> missing;
    const u32 hash = StrHashIW(formName);
    if (const FormEntry* form = FindForm(hash)) {
        AssignControls(FrGetOrRoot(frame), *form, onlyChild ? &FrGet(onlyChild) : nullptr);
    } else if (std::ranges::find(missing, hash) == missing.end()) {
        missing.push_back(hash);                    // log it only once: windows apply their forms again and again
        LogPrintf(LOG_ERROR, "Frame: There is no form '%s'", formName);
    }
}

bool FrameHasForm(const char16_t* formName) { return FindForm(StrHashIW(formName)); }

void FrameDefineForm(HFrame frame, const char16_t* formName, s32 width, s32 height, u32 count,
                     const FrameControl* controls) {
    ASSERT(formName && count && controls);
    Forms& state = State();
    u32 hash = StrHashIW(formName);
    if (!FindForm(hash)) {
        FormEntry form{hash, u16(width), u16(height), u32(state.controls.size()), count, formName};
        for (u32 i = 0; i < count; ++i) {
            const FrameControl& source = controls[i];
            state.controls.push_back({u32(source.childId), hash, u32(source.edges) | BY_CHILD_ID, s16(source.x),
                                      s16(source.y), u16(source.width), u16(source.height), u16(source.defWidth),
                                      u16(source.defHeight)});
        }
        state.forms.insert(FindInsertionPoint(hash), form);
    }
    AssignControls(FrGetOrRoot(frame), *FindForm(hash));
}

// Returns the size of the frame's control in the form, or 0 if it has none.
FrameControlSize FrGetControlSize(const CFrame& frame, s32 parentWidth, s32 parentHeight) {
    const FormControl* control = FindControl(frame);
    if (!control)
        return {0, 0};
    if (control->flags & FRAME_FORM_SCREEN) {
        parentWidth = Round(FrameGetScreenSize().width);
        parentHeight = Round(FrameGetScreenSize().height);
    }
    DesignSize designSize = GetDesignSize(*control);
    // A control that keeps its distance from both edges grows with its parent.
    auto stretch = [&](u32 edges, s32 size, s32 parentSize, s32 formSize) {
        const bool isStretched = size && (control->flags & edges) == edges;
        return isStretched ? std::max(size + parentSize - formSize, 1) : size;
    };
    return {stretch(FRAME_FORM_LEFT | FRAME_FORM_RIGHT, control->width, parentWidth, designSize.width),
            stretch(FRAME_FORM_TOP | FRAME_FORM_BOTTOM, control->height, parentHeight, designSize.height)};
}

Vec2 FrGetControlPosition(const CFrame& frame, const CFrame& parent, FrameSize size) {
    const FormControl& control = *FindControl(frame);
    DesignSize designSize = GetDesignSize(control);
    FrameSize containerSize = control.flags & FRAME_FORM_SCREEN ? FrameGetScreenSize() : parent.clientRect.Size();
    s32 x = GetPositionOnAxis(control.flags, {.nearEdge = FRAME_FORM_LEFT,
                                              .farEdge = FRAME_FORM_RIGHT,
                                              .designPosition = control.x,
                                              .designLength = control.width,
                                              .formLength = designSize.width,
                                              .containerLength = Round(containerSize.width),
                                              .length = Round(size.width)});
    s32 y = GetPositionOnAxis(control.flags, {.nearEdge = FRAME_FORM_TOP,
                                              .farEdge = FRAME_FORM_BOTTOM,
                                              .designPosition = control.y,
                                              .designLength = control.height,
                                              .formLength = designSize.height,
                                              .containerLength = Round(containerSize.height),
                                              .length = Round(size.height)});
    // The result is relative to the parent even if the container is the screen.
    if (control.flags & FRAME_FORM_SCREEN) {
        x -= Round(parent.clientRect.left);
        y -= Round(FrameGetScreenSize().height - parent.clientRect.top);
    }
    return {f32(x), f32(y)};
}

FrameSize16 FrGetControlDefSize(const CFrame& frame) {
    const FormControl* control = FindControl(frame);
    return control ? FrameSize16{control->minWidth, control->minHeight} : FrameSize16{};
}

FrameSize16 FrGetFormDefSize(const CFrame& frame) {
    const FormEntry* form = FindForm(frame.formHash);
    return form ? FrameSize16{form->designWidth, form->designHeight} : FrameSize16{};
}

void FrReportMissingControl(const CFrame& frame) {
    static std::set<std::u16string> reported;       // log it only once: frames are placed again and again
    const FormEntry* form = FindForm(frame.parent->formHash);
    if (form && reported.insert(form->name + u'/' + frame.name).second)
        LogPrintf(LOG_ERROR, "Frame: Form '%s' has no line for '%s', which is therefore in the lower-left corner",
                  form->name, frame.name);
}
