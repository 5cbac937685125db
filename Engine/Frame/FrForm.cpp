#include "Engine/Frame/FrInternal.h"

#include "Base/rtl/File.h"
#include "Base/rtl/Log.h"
#include "Base/rtl/Profile.h"

#include <algorithm>
#include <cmath>
#include <set>

// A form file is a profile. Each section is one form, each of its keys one control:
//   [Example-Form]
//   DefSize = 400, 300
//   ListItems = 10, 40, 380, 250, LRB, 0, 100
// The values are x and y from the form's top-left corner, width, height, the edges to which the control keeps its
// distance (S: the whole screen in place of the parent), and the least width and height.

namespace {

constexpr u32 BY_CHILD_ID = 0x80000000;     // defined in memory, the key is a child id

struct FormEntry {
    u32 hash;
    u16 defWidth, defHeight;
    u32 firstControl, controlCount;
    std::u16string name;                    // for the log
};
struct FormControl {
    u32 key;                                // hash of the name, or child id
    u32 formHash;
    u32 flags;                              // FrameFormEdge, BY_CHILD_ID
    s16 x, y;
    u16 width, height;
    u16 defWidth, defHeight;
};

// Forms are never removed, so that frames can name their control by its index.
struct Forms {
    std::vector<FormEntry> forms;           // sorted by hash
    std::vector<FormControl> controls;
};
Forms& State() {
    static Forms forms;
    return forms;
}

auto FindPlace(u32 hash) {
    auto& forms = State().forms;
    return std::lower_bound(forms.begin(), forms.end(), hash,
                            [](const FormEntry& form, u32 wanted) { return form.hash < wanted; });
}

const FormEntry* FindForm(u32 hash) {
    auto place = FindPlace(hash);
    return place != State().forms.end() && place->hash == hash ? &*place : nullptr;
}

u32 ParseEdges(const char16_t* letters) {
    u32 edges = 0;
    for (; *letters; ++letters)
        switch (*letters | 0x20) {
        case 'b': edges |= FRAME_FORM_BOTTOM; break;
        case 'l': edges |= FRAME_FORM_LEFT; break;
        case 'r': edges |= FRAME_FORM_RIGHT; break;
        case 't': edges |= FRAME_FORM_TOP; break;
        case 's': edges |= FRAME_FORM_SCREEN; break;
        }
    return edges;
}

// A control that follows another edge than the first one needs to know how far that edge was in the design.
void CheckDesignSize(const FormEntry& form, u32 edges, const char16_t* key, const char16_t* section) {
    constexpr u32 horizontal = FRAME_FORM_LEFT | FRAME_FORM_RIGHT, vertical = FRAME_FORM_TOP | FRAME_FORM_BOTTOM;
    if (edges & FRAME_FORM_SCREEN)
        return;
    if ((edges & horizontal) != FRAME_FORM_LEFT && !form.defWidth)
        LogPrintf(LOG_ERROR, "Control '%s' in form '%s' requires a non-zero 'DefSize' width value", key, section);
    if ((edges & vertical) != FRAME_FORM_TOP && !form.defHeight)
        LogPrintf(LOG_ERROR, "Control '%s' in form '%s' requires a non-zero 'DefSize' height value", key, section);
}

void LoadForm(HProfile profile, const char16_t* section) {
    Forms& state = State();
    u32 hash = StrHashIW(section);
    if (FindForm(hash)) {
        LogPrintf(LOG_ERROR, "Frame: Form '%s' hashes to same value as an existing form.", section);
        return;
    }
    FormEntry form{hash, u16(ProfileGetInt(profile, section, u"DefSize", 0, 0)),
                   u16(ProfileGetInt(profile, section, u"DefSize", 0, 1)), u32(state.controls.size()), 0, section};
    HandlePtr<HProfKeyEnum> keys(ProfileEnumKeys(profile, section));
    while (const char16_t* key = ProfileKeyEnumNext(keys.get())) {
        if (!StrCompareNIW(key, u"DefSize"))
            continue;
        u32 keyHash = StrHashIW(key);
        if (std::any_of(state.controls.begin() + form.firstControl, state.controls.end(),
                        [keyHash](const FormControl& control) { return control.key == keyHash; })) {
            LogPrintf(LOG_ERROR,
                      "Frame: Control key '%s' in form '%s' hashes to the same value as another key in the same "
                      "section.", key, section);
            continue;
        }
        u32 edges = ParseEdges(ProfileGetString(profile, section, key, u"", 4));
        CheckDesignSize(form, edges, key, section);
        auto number = [&](u32 index) { return u16(ProfileGetInt(profile, section, key, 0, index)); };
        auto position = [&](u32 index) { return s16(ProfileGetSignedInt(profile, section, key, 0, index)); };
        state.controls.push_back({keyHash, hash, edges, position(0), position(1), number(2), number(3), number(5),
                                  number(6)});
    }
    form.controlCount = u32(state.controls.size()) - form.firstControl;
    state.forms.insert(FindPlace(hash), form);
}

void Bind(CFrame& frame, const FormEntry& form, HFrame onlyChild = 0) {
    const Forms& state = State();
    frame.form = form.hash;
    for (u32 i = form.firstControl; i < form.firstControl + form.controlCount; ++i) {
        const FormControl& control = state.controls[i];
        bool byId = control.flags & BY_CHILD_ID;
        CFrame* child = byId ? FrChildById(frame, control.key) : FrChildByName(frame, control.key);
        if (!child || (onlyChild && child->id != onlyChild))
            continue;
        child->control = s32(i);
        FrQueueLayout(*child);
    }
}

const FormControl* ControlOf(const CFrame& frame) {
    return frame.control < 0 ? nullptr : &State().controls[u32(frame.control)];
}

struct DesignSize { s32 width, height; };
DesignSize DesignOf(const FormControl& control) {
    const FormEntry* form = FindForm(control.formHash);
    return form ? DesignSize{form->defWidth, form->defHeight} : DesignSize{};
}

s32 Whole(f32 value) { return s32(std::lround(value)); }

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
        Bind(FrGetOrRoot(frame), *form, onlyChild);
    } else if (std::ranges::find(missing, hash) == missing.end()) {
        missing.push_back(hash);                    // a window asks for it again and again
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
            const FrameControl& c = controls[i];
            state.controls.push_back({u32(c.childId), hash, u32(c.edges) | BY_CHILD_ID, s16(c.x), s16(c.y),
                                      u16(c.width), u16(c.height), u16(c.defWidth), u16(c.defHeight)});
        }
        state.forms.insert(FindPlace(hash), form);
    }
    Bind(FrGetOrRoot(frame), *FindForm(hash));
}

FrameControlSize FrControlSize(const CFrame& frame, s32 parentWidth, s32 parentHeight) {
    const FormControl* control = ControlOf(frame);
    if (!control)
        return {0, 0};
    if (control->flags & FRAME_FORM_SCREEN) {
        parentWidth = Whole(FrameGetScreenSize().width);
        parentHeight = Whole(FrameGetScreenSize().height);
    }
    DesignSize design = DesignOf(*control);
    auto stretch = [&](u32 edges, s32 size, s32 parent, s32 designed) {
        return size && (control->flags & edges) == edges ? std::max(size + parent - designed, 1) : size;
    };
    return {stretch(FRAME_FORM_LEFT | FRAME_FORM_RIGHT, control->width, parentWidth, design.width),
            stretch(FRAME_FORM_TOP | FRAME_FORM_BOTTOM, control->height, parentHeight, design.height)};
}

Vec2 FrControlPosition(const CFrame& frame, const CFrame& parent, FrameSize own) {
    const FormControl& control = *ControlOf(frame);
    DesignSize design = DesignOf(control);
    FrameSize around = control.flags & FRAME_FORM_SCREEN ? FrameGetScreenSize() : parent.clientRect.Size();
    // Halves are truncated one by one, as the designs expect.
    auto place = [&](u32 near, u32 far, s32 at, s32 size, s32 parentSize, s32 designed, s32 ownSize) {
        if (control.flags & near)
            return at;
        if (control.flags & far)
            return parentSize + at + size - designed - ownSize;
        return size / 2 + at + parentSize / 2 - designed / 2 - ownSize / 2;
    };
    s32 x = place(FRAME_FORM_LEFT, FRAME_FORM_RIGHT, control.x, control.width, Whole(around.width), design.width,
                  Whole(own.width));
    s32 y = place(FRAME_FORM_TOP, FRAME_FORM_BOTTOM, control.y, control.height, Whole(around.height), design.height,
                  Whole(own.height));
    if (control.flags & FRAME_FORM_SCREEN) {
        x -= Whole(parent.clientRect.left);
        y -= Whole(FrameGetScreenSize().height - parent.clientRect.top);
    }
    return {f32(x), f32(y)};
}

FrameSize16 FrControlDefSize(const CFrame& frame) {
    const FormControl* control = ControlOf(frame);
    return control ? FrameSize16{control->defWidth, control->defHeight} : FrameSize16{};
}

FrameSize16 FrFormDefSize(const CFrame& frame) {
    const FormEntry* form = FindForm(frame.form);
    return form ? FrameSize16{form->defWidth, form->defHeight} : FrameSize16{};
}

void FrReportUnplaced(const CFrame& frame) {
    static std::set<std::u16string> reported;       // a frame is placed again and again
    const FormEntry* form = FindForm(frame.parent->form);
    if (form && reported.insert(form->name + u'/' + frame.name).second)
        LogPrintf(LOG_ERROR, "Frame: Form '%s' has no line for '%s', which therefore stays hidden", form->name,
                  frame.name);
}
