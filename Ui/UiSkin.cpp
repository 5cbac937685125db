#include "Ui/UiSkin.h"
#include "Base/Platform/Pr.h"
#include "Base/rtl/File.h"
#include "Engine/Frame/EvtOs.h"
#include "Engine/Frame/FrContent.h"
#include "Engine/Frame/FrImgList.h"
#include "Engine/Frame/FrInput.h"
#include "Engine/Frame/FrText.h"
#include "Engine/Graphics/GrMat.h"
#include "Engine/Graphics/GrModel.h"
#include "Ui/UiArt.h"
#include "Ui/UiContentFiles.h"
#include "Ui/UiRoot.h"

#include <string>

namespace {

enum : u32 { LAYER_GROUND, LAYER_BORDER, LAYER_CLOSE, LAYER_TITLE };
constexpr u32 Bit(u32 layer) { return 1u << layer; }
constexpr f32 CLOSE_SIZE = 16;

// The three cells of a close button, shared by all windows of one procedure.
class CloseButton {
public:
    void SetUp() {
        ASSERT(!m_cells);
        m_cells.reset(FrameImageListCreateFromTexture(IMG_ARGB_8888, UI_ART_BLEND, UI_ART_TEXTURE, {16, 16}, {64, 16},
                                                      FileIdToName(UI_FILE_CLOSE_BUTTON), 3));
    }
    void TearDown() { m_cells.reset(); }
    void Draw(HFrame frame, const FrameContentMsg& content, FramePoint topRight) const {
        const u32 cell = content.hover != FRAME_HIT_CLOSE ? 0 : content.mode != FRAME_HIT_CLOSE ? 1 : 2;
        FrameAddImageListQuad(frame, {topRight.x - CLOSE_SIZE, topRight.y - CLOSE_SIZE, topRight.x, topRight.y},
                              m_cells.get(), cell, LAYER_CLOSE);
    }

private:
    HandlePtr<HFrameImageList> m_cells;
};
CloseButton s_dialogClose, s_tipClose, s_hintClose;

bool IsInSquare(const FrameHitTestMsg& hit, FramePoint topRight) {
    return hit.x >= topRight.x - CLOSE_SIZE && hit.x < topRight.x && hit.y >= topRight.y - CLOSE_SIZE &&
           hit.y < topRight.y;
}

// Dialogs

constexpr u32 SIZE_XY = UI_DIALOG_SIZE_X | UI_DIALOG_SIZE_Y;
constexpr f32 OVERHANG = 12;                      // of the border, above the window

u32 Flags(const FrameMsg& msg) {
    return msg.procFlags & SIZE_XY ? msg.procFlags | UI_DIALOG_TITLE : msg.procFlags;
}

bool IsHighlit(const FrameMsg& msg) { return uintptr_t(*msg.instance) >> 24 & 0xFF; }

FramePoint CloseCorner(u32 flags, f32 right, f32 top) {
    return flags & UI_DIALOG_TITLE ? FramePoint{right - 8, top - 2} : FramePoint{right - 10, top + 2};
}

bool MayCloseOnEscape(const FrameMsg& msg) {
    return (msg.procFlags & (UI_DIALOG_CLOSABLE | UI_DIALOG_NO_ESCAPE)) == UI_DIALOG_CLOSABLE;
}
bool ClosesOnEscape(const FrameMsg& msg) { return MayCloseOnEscape(msg) && !PrGetFlag(PrFlagKeepOnEscape); }

void UpdateEscape(const FrameMsg& msg) {
    if (!MayCloseOnEscape(msg))
        return;                                   // the key is its page's, which may have a button for it
    if (ClosesOnEscape(msg))
        FrameRegisterHotkey(msg.frame, EvtKeyEscape, FRAME_HOTKEY_ANY);
    else
        FrameUnregisterHotkey(msg.frame, EvtKeyEscape, FRAME_HOTKEY_ANY);
}

u32 WindowImage(u32 flags, bool highlit) {
    if (!(flags & SIZE_XY))
        return UI_FILE_DIALOG;
    if (highlit)
        return UI_FILE_DIALOG_HIGHLIGHT;
    return (flags & SIZE_XY) == SIZE_XY ? UI_FILE_DIALOG_SIZE_XY
         : flags & UI_DIALOG_SIZE_X     ? UI_FILE_DIALOG_SIZE_X : UI_FILE_DIALOG_SIZE_Y;
}

void DrawTitle(HFrame frame, const FrameRect& client, bool closable) {
    std::u16string text = FrameGetTitle(frame);
    if (const char16_t* hotkey = FrameGetHotkeyText(frame); *hotkey) {
        constexpr size_t longest = 63;
        text = (text + u"  [" + hotkey + u"]").substr(0, longest);
    }
    if (text.empty())
        return;
    FrameTextParams title;
    title.text = text.c_str();
    title.rect = {client.left + 16, client.top - 20, client.right - (closable ? 28 : 16), client.top};
    title.flags = FRAME_TEXT_SINGLE_LINE;
    title.color = 0xFFDCDCDC;
    FrameAddText(frame, title, LAYER_TITLE);
}

void DrawDialog(const FrameMsg& msg, const FrameContentMsg& content) {
    const u32 flags = Flags(msg);
    const FrameRect& client = content.frame;
    const FrameRect around = {client.left - 3, client.bottom - 5, client.right + 3, client.top + OVERHANG};
    if (flags & UI_DIALOG_TITLE) {
        const bool highlit = IsHighlit(msg);
        if (content.layers & Bit(LAYER_GROUND) && highlit) {
            HandlePtr<HGrMaterial> glow(GrMaterialCreateSolid(GrColor(uintptr_t(*msg.instance)), GR_MATERIAL_FLAT, 0));
            FrameAddImageQuad(msg.frame, {around.left + 10, around.bottom + 14, around.right - 10, around.top - 32},
                              glow.get(), {1, 1}, {0, 0}, LAYER_GROUND);
        }
        if (content.layers & Bit(LAYER_BORDER)) {
            FrameAddNineSlice(msg.frame, around, FileIdToName(WindowImage(flags, highlit)), {128, 128}, UI_ART_BLEND,
                              UI_ART_TEXTURE, LAYER_BORDER);
            FrameAddNineSlice(msg.frame, {around.left, around.top - 32, around.right, around.top},
                              FileIdToName(UI_FILE_DIALOG_TITLE), {128, 32}, UI_ART_BLEND, UI_ART_TEXTURE,
                              LAYER_BORDER);
        }
        if (content.layers & Bit(LAYER_TITLE))
            DrawTitle(msg.frame, client, flags & UI_DIALOG_CLOSABLE);
    } else if (content.layers & Bit(LAYER_BORDER)) {
        HGrModel model = nullptr;
        FrameAddNineSlice(msg.frame, around, FileIdToName(UI_FILE_DIALOG_PLAIN), {128, 128}, UI_ART_BLEND,
                          UI_ART_TEXTURE, LAYER_BORDER, &model);
        HandlePtr<HGrModel> border(model);
        if (flags & UI_DIALOG_TRANSLUCENT)
            GrModelSetColor(model, 0x50FFFFFF);
    }
    if (content.layers & Bit(LAYER_CLOSE) && flags & UI_DIALOG_CLOSABLE)
        s_dialogClose.Draw(msg.frame, content, CloseCorner(flags, client.right, client.top));
}

FrameRect DialogInsets(u32 flags) {
    FrameRect insets = flags & UI_DIALOG_SLIM ? FrameRect{9, 10, 9, 3} : FrameRect{14, 16, 14, 10};
    if (flags & UI_DIALOG_TITLE)
        insets.top += 20;
    else if (flags & UI_DIALOG_CLOSABLE)
        insets.top = 16;
    return insets;
}

void HitDialog(u32 flags, const FrameHitTestMsg& hit) {
    constexpr f32 corner = 28, cornerHeight = 24, titleHeight = 20;
    const bool isAcross = hit.x >= 0 && hit.x < hit.width;
    if (flags & SIZE_XY && hit.x >= hit.width - corner && hit.x < hit.width && hit.y >= 0 && hit.y < cornerHeight)
        *hit.result = (flags & SIZE_XY) == SIZE_XY ? FRAME_HIT_BOTTOM_RIGHT
                    : flags & UI_DIALOG_SIZE_X     ? FRAME_HIT_RIGHT : FRAME_HIT_BOTTOM;
    else if (flags & UI_DIALOG_CLOSABLE && IsInSquare(hit, CloseCorner(flags, hit.width, hit.height)))
        *hit.result = FRAME_HIT_CLOSE;
    else if (flags & UI_DIALOG_TITLE && isAcross && hit.y >= hit.height - titleHeight && hit.y < hit.height)
        *hit.result = FRAME_HIT_CAPTION;
}

// The ground's colour, or the highlight. True when it is another one.
bool SetGround(const FrameMsg& msg, FrameArg value) {
    void* word = value.Ptr();
    return std::exchange(*msg.instance, word) != word;
}

bool CloseButtonChanged(FrameArg state) {
    return state.Ref<FrameNonclientStateMsg>().changed & Bit(FRAME_HIT_CLOSE);
}

}  // namespace

intptr_t UiCtlDlgProc(const FrameMsg& msg, FrameArg a, FrameArg b) {
    switch (msg.message) {
    case FRAME_MSG_PROC_FIRST_USE: s_dialogClose.SetUp(); break;
    case FRAME_MSG_PROC_RELEASE: s_dialogClose.TearDown(); break;
    case FRAME_MSG_CREATE:
        FrameSetOverhang(msg.frame, OVERHANG);
        FrameRegisterMessage(msg.frame, PrMessageFlag);
        UpdateEscape(msg);
        if (msg.style & FRAME_STYLE_MODAL)
            UiRootShowUi();
        break;
    case PrMessageFlag:
        if (a.Ref<PrChange>().index == PrFlagKeepOnEscape)
            UpdateEscape(msg);
        break;
    case FRAME_MSG_KEY_DOWN:
        if (a.Ref<FrameKeyMsg>().code == EvtKeyEscape && ClosesOnEscape(msg)) {
            FrameClose(msg.frame);
            return 0;
        }
        break;
    case FRAME_MSG_CONTENT_BUILT: DrawDialog(msg, a.Ref<FrameContentMsg>()); break;
    case FRAME_MSG_GET_INSETS: b.Ref<FrameRect>() = DialogInsets(Flags(msg)); return 0;
    case FRAME_MSG_HIT_FRAME: HitDialog(Flags(msg), a.Ref<FrameHitTestMsg>()); return 0;
    case FRAME_MSG_NONCLIENT_STATE:
        if (CloseButtonChanged(a))
            FrameInvalidateLayers(msg.frame, Bit(LAYER_CLOSE));
        break;
    case FRAME_MSG_MOVE_END:
    case FRAME_MSG_SIZE_END:
        if (!(msg.procFlags & UI_DIALOG_SILENT))
            FrameBroadcastMessage(UI_MSG_WINDOW_MOVED, msg.frame);
        break;
    case UI_MSG_SET_BACKGROUND:
        if (SetGround(msg, a))
            FrameInvalidate(msg.frame);
        return 0;
    }
    return FrameDefaultProc(msg, a, b);
}

// Tooltips and hints differ in their border, their insets and where the close button stands.
struct TipLook {
    CloseButton& close;
    u32 image;
    FrameRect insets;
    f32 closableTop;
    Vec2 closeOffset;                             // from the upper right corner
};

static intptr_t TipProc(const TipLook& look, const FrameMsg& msg, FrameArg a, FrameArg b) {
    const bool closable = msg.procFlags & UI_TIP_CLOSABLE;
    switch (msg.message) {
    case FRAME_MSG_PROC_FIRST_USE: look.close.SetUp(); break;
    case FRAME_MSG_PROC_RELEASE: look.close.TearDown(); break;
    case FRAME_MSG_CONTENT_BUILT: {
        const auto& content = a.Ref<FrameContentMsg>();
        const FrameRect& around = content.frame;
        const GrColor ground = GrColor(uintptr_t(*msg.instance));
        if (content.layers & Bit(LAYER_GROUND) && ground >> 24) {
            constexpr f32 inset = 2;
            HandlePtr<HGrMaterial> material(GrMaterialCreateSolid(ground, GR_MATERIAL_FLAT, 0));
            FrameAddImageQuad(msg.frame, {around.left + inset, around.bottom + inset, around.right - inset,
                                          around.top - inset}, material.get(), {1, 1}, {0, 0}, LAYER_GROUND);
        }
        if (content.layers & Bit(LAYER_BORDER))
            FrameAddNineSlice(msg.frame, around, FileIdToName(look.image), {32, 32}, UI_ART_BLEND, UI_ART_TEXTURE,
                              LAYER_BORDER);
        if (content.layers & Bit(LAYER_CLOSE) && closable)
            look.close.Draw(msg.frame, content,
                            around.Corner() + Vec2{around.Width(), around.Height()} - look.closeOffset);
        break;
    }
    case FRAME_MSG_GET_INSETS:
        b.Ref<FrameRect>() = look.insets;
        if (closable)
            b.Ref<FrameRect>().top = look.closableTop;
        return 0;
    case FRAME_MSG_HIT_FRAME: {
        const auto& hit = a.Ref<FrameHitTestMsg>();
        if (closable && IsInSquare(hit, Vec2{hit.width, hit.height} - look.closeOffset))
            *hit.result = FRAME_HIT_CLOSE;
        return 0;
    }
    case FRAME_MSG_NONCLIENT_STATE:
        if (CloseButtonChanged(a))
            FrameInvalidateLayers(msg.frame, Bit(LAYER_CLOSE));
        break;
    case UI_MSG_SET_BACKGROUND:
        if (SetGround(msg, a))
            FrameInvalidate(msg.frame);
        return 0;
    }
    return FrameDefaultProc(msg, a, b);
}

intptr_t UiCtlTipProc(const FrameMsg& msg, FrameArg a, FrameArg b) {
    return TipProc({s_tipClose, UI_FILE_TIP, {7, 9, 7, 9}, 20, {4, 4}}, msg, a, b);
}

intptr_t UiCtlHintProc(const FrameMsg& msg, FrameArg a, FrameArg b) {
    const u32 image = msg.procFlags & 2 ? UI_FILE_HINT_1 : msg.procFlags & 4 ? UI_FILE_HINT_2 : UI_FILE_HINT_3;
    return TipProc({s_hintClose, image, {10, 12, 10, 12}, 26, {2, 10}}, msg, a, b);
}

intptr_t UiWindowFrameProc(const FrameMsg& msg, FrameArg a, FrameArg b) {
    const u32 flags = msg.procFlags;
    const bool overlay = flags & UI_FRAME_OVERLAY, plain = flags & UI_FRAME_PLAIN;
    if (msg.message == FRAME_MSG_GET_INSETS && !overlay) {
        b.Ref<FrameRect>() = plain ? FrameRect{4, 9, 4, 10} : FrameRect{6, 4, 6, 4};
        return 0;
    }
    if (msg.message == FRAME_MSG_CONTENT_BUILT) {
        constexpr u32 topLayer = 9, plainOp = 4;
        const auto& content = a.Ref<FrameContentMsg>();
        const u32 layer = overlay ? topLayer : LAYER_GROUND;
        if (content.layers & Bit(layer)) {
            const u32 image = overlay ? UI_FILE_WINDOW_FRAME_OVER : plain ? UI_FILE_WINDOW_FRAME_PLAIN
                            : flags & UI_FRAME_1 ? UI_FILE_WINDOW_FRAME_1 : flags & UI_FRAME_2 ? UI_FILE_WINDOW_FRAME_2
                            : flags & UI_FRAME_4 ? UI_FILE_WINDOW_FRAME_4 : UI_FILE_WINDOW_FRAME;
            HGrModel model = nullptr;
            FrameAddNineSlice(msg.frame, content.frame, FileIdToName(image), {32, 32}, plain ? plainOp : UI_ART_BLEND,
                              UI_ART_TEXTURE, layer, &model);
            HandlePtr<HGrModel> border(model);
            if (msg.style & FRAME_STYLE_WINDOW)
                GrModelSetColor(model, 0x80FFFFFF);
        }
    }
    return FrameDefaultProc(msg, a, b);
}
