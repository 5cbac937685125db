#include "Base/Patcher/DnRequest.h"
#include "Base/rtl/File.h"
#include "Engine/Graphics/GrTex.h"
#include "Engine/Model/CpsApi.h"
#include "Item/ItCli.h"
#include "Ui/Pregame/CharCreate.h"
#include "Ui/Pregame/CrPage.h"
#include "Ui/Pregame/UiPregameFiles.h"
#include "Ui/UiArt.h"
#include "Ui/UiPregame.h"

#include <set>

namespace {

// Its child id is the equipment slot + 1.
intptr_t SlotIconProc(const FrameMsg& msg, FrameArg a, FrameArg b) {
    if (msg.message == FRAME_MSG_CONTENT_BUILT && UiIsBuilding(a.Ref<FrameContentMsg>(), 0)) {
        const u32 cell = FrameGetChildId(msg.frame) - 1;
        FrameAddTextureQuad(msg.frame, a.Ref<FrameContentMsg>().client, FileIdToName(UI_FILE_SLOT_ICONS), {128, 64},
                            {f32(cell % 4 * 32), f32(cell / 4 * 32)}, {32, 32}, UI_ART_BLEND, UI_ART_TEXTURE, 0);
    }
    return FrameDefaultProc(msg, a, b);
}

// Tells which pieces of the outfit are still being fetched.
class CDownload : public CUiPage {
public:
    enum : u32 { WAITING = 64, ARRIVED };         // a: equipment slot

    void OnCreate(FrameArg) override {
        constexpr u32 loading = 684;
        FrameSetAlpha(AddText(CHILD_TEXT, TextEncodeId(loading), u32(CTL_TEXT_MIDDLE) | FRAME_STYLE_FILL), 0);
        RegisterMessages({FRAME_MSG_DRAW});
    }
    // An icon takes a second to close the gap before it.
    void OnRender(f32 seconds) override {
        for (u32 i = 0; i < m_icons.size(); ++i) {
            Icon& icon = m_icons[i];
            icon.place = std::max(icon.place - seconds, f32(i));
            const f32 text = FrameGetDesiredSize(Child(CHILD_TEXT), FrameGetGeometry(frame).size).width;
            FrameSetRect(Child(icon.slot + 1), {text + 4 + 28 * icon.place, 0}, {24, 24});
        }
    }

    void Wait(FrameArg a) {
        const u32 slot = a.U32();
        if (slot <= EQUIP_OFF_HAND || std::ranges::count(m_icons, slot, &Icon::slot))
            return;
        Close(slot + 1);
        FrameAnimateAlpha(FrameCreate(frame, 0, slot + 1, SlotIconProc), FRAME_FADE_FROM_START, 0, 1, FADE_SECONDS);
        m_icons.push_back({slot, f32(m_icons.size())});
        UiFadeTo(Child(CHILD_TEXT), 1, FADE_SECONDS);
    }
    intptr_t Arrive(FrameArg a, FrameArg) {
        if (!std::erase_if(m_icons, [&](const Icon& icon) { return icon.slot == a.U32(); }))
            return 0;
        FrameAnimateAlpha(Child(a.U32() + 1), FRAME_FADE_DESTROY, 1, 0, FADE_SECONDS);
        UiFadeTo(Child(CHILD_TEXT), !m_icons.empty(), FADE_SECONDS);
        return 0;
    }
    static constexpr UiMessage<CDownload> MESSAGES[] = {{WAITING, &CDownload::Wait}, {ARRIVED, &CDownload::Arrive}};

private:
    static constexpr u32 CHILD_TEXT = 0;
    static constexpr f32 FADE_SECONDS = 0.5f;
    struct Icon { u32 slot; f32 place; };
    std::vector<Icon> m_icons;
};

class CDoll : public CCrPage {
public:
    void OnDestroy() override { GrTextureSetOpLimit(true); }
    void OnShow(bool shown) override { Tell(UI_PREGAME_SHOW_CREATION, shown); }
    void OnRender(f32) override {
        for (u32 slot = 0; slot < CR_SLOT_COUNT; ++slot)
            if (m_waits[slot])
                Refresh(slot);
    }

    void OnAppearance() {
        const u32 appearance = m_context->GetAppearance();
        const std::tuple figure = {m_context->GetCampaign(), m_context->GetSex(), m_context->GetProfession()};
        const bool isAnother = std::exchange(m_figure, figure) != figure;
        Tell(UI_PREGAME_SET_APPEARANCE, appearance);
        if (!isAnother)
            return;
        for (u32 slot = 0; slot < COMPOSITE_SLOTS; ++slot)
            Tell(UI_PREGAME_SET_ITEM, 0, slot);
        RefreshAll();
    }
    void Refresh(FrameArg a) {
        const u32 slot = a.U32(), equipSlot = CrContext::GetEquipSlot(slot);
        if (m_context->IsSlotBusy(slot))
            return;
        const u32 item = CrContext::GetSlotItem(slot);
        const bool waits = item && !AreFilesThere(item), hasWaited = std::exchange(m_waits[slot], waits);
        Send(CHILD_DOWNLOAD, waits ? CDownload::WAITING : CDownload::ARRIVED, equipSlot);
        if (waits && hasWaited)
            return;
        // Weapons and the helm would hide what is chosen on the other steps.
        const bool isExtra = slot == CR_HEAD || slot >= CR_MAIN_HAND;
        const bool isShown =
            !isExtra || (m_context->GetStep() == CR_STEP_BODY && (slot != CR_HEAD || m_context->ShowsHelm()));
        Tell(UI_PREGAME_SET_ITEM, 0, equipSlot);  // the same item may have another colour
        if (item && !waits && isShown)
            Tell(UI_PREGAME_SET_ITEM, item, equipSlot);
    }
    void RefreshAll() {
        for (u32 slot = 0; slot < CR_SLOT_COUNT; ++slot)
            Refresh(slot);
    }
    static constexpr UiMessage<CDoll> MESSAGES[] = {
        {CR_NOTICE_APPEARANCE, &CDoll::OnAppearance}, {CR_NOTICE_SEX, &CDoll::OnAppearance},
        {CR_NOTICE_ITEM, &CDoll::Refresh},            {CR_NOTICE_HELM, &CDoll::RefreshAll},
        {CR_NOTICE_STEP, &CDoll::RefreshAll},
    };

private:
    static constexpr u32 CHILD_DOWNLOAD = 0;
    std::tuple<u32, u32, u32> m_figure;           // campaign, sex and profession of the one on the stage
    bool m_waits[CR_SLOT_COUNT] = {};             // for files
    std::set<u32> m_requested;

    void Build() override {
        GrTextureSetOpLimit(false);
        FrameCreate(frame, 0, CHILD_DOWNLOAD, UiCtlInstance<CDownload>, {}, u"Download");
        OnAppearance();
        FrameApplyForm(frame, u"CharCreate-Doll");
        RegisterMessages({FRAME_MSG_DRAW});
    }

    // Once the character is made, the server takes its items away; the figure stays as it is.
    void Tell(u32 message, FrameArg a, FrameArg b = {}) const {
        u32 isEnding = 0;
        FrameBroadcastMessage(UI_MSG_IS_CREATION_ENDING, &isEnding);
        if (!isEnding)
            FrameSendMessage(m_context->pregame, message, a, b);
    }

    bool AreFilesThere(u32 item) {
        const ItemInfo& info = ItCliGetItemInfo(item);
        std::vector<u32> files;
        if (info.flags & ITEM_COMPOSITE)
            CompositeAddToManifest({&info.model, 1}, files);
        else if (FileIsId(info.model))
            files = {info.model};
        for (u32 file : files)
            if (m_requested.insert(file).second)
                DnRequestFiles(1, &file, DN_HIGH);
        return std::ranges::all_of(files, UiIsFileAvailable);
    }
};

}  // namespace

intptr_t CrDollProc(const FrameMsg& msg, FrameArg a, FrameArg b) { return UiCtlInstance<CDoll>(msg, a, b); }
