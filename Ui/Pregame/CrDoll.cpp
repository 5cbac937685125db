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

// The icon of an equipment slot. Its child id is the slot + 1.
intptr_t SlotIconProc(const FrameMsg& msg, FrameArg a, FrameArg b) {
    if (msg.message == FRAME_MSG_CONTENT_BUILT && UiIsBuilding(a.Ref<FrameContentMsg>(), 0)) {
        const u32 cell = FrameGetChildId(msg.frame) - 1;
        FrameAddTextureQuad(msg.frame, a.Ref<FrameContentMsg>().client, FileIdToName(UI_FILE_SLOT_ICONS), {128, 64},
                            {f32(cell % 4 * 32), f32(cell / 4 * 32)}, {32, 32}, UI_ART_BLEND, UI_ART_TEXTURE, 0);
    }
    return FrameDefaultProc(msg, a, b);
}

// Shows an icon for each piece of the outfit that is still being downloaded.
class CDownloadList : public CUiPage {
public:
    void OnCreate(FrameArg) override {
        constexpr u32 loadingText = 684;
        FrameSetAlpha(AddText(CHILD_TEXT, TextEncodeId(loadingText), u32(CTL_TEXT_MIDDLE) | FRAME_STYLE_FILL), 0);
        RegisterMessages({FRAME_MSG_DRAW});
    }
    // When an icon is removed, each icon behind it takes a second to move into the gap.
    void OnRender(f32 seconds) override {
        for (u32 i = 0; i < m_icons.size(); ++i) {
            Icon& icon = m_icons[i];
            icon.position = std::max(icon.position - seconds, f32(i));
            const f32 textWidth = FrameGetDesiredSize(Child(CHILD_TEXT), FrameGetGeometry(frame).size).width;
            FrameSetRect(Child(icon.slot + 1), {textWidth + 4 + 28 * icon.position, 0}, {24, 24});
        }
    }

    void AddSlot(u32 slot) {
        if (slot <= EQUIP_OFF_HAND || std::ranges::count(m_icons, slot, &Icon::slot))
            return;
        Close(slot + 1);
        FrameAnimateAlpha(FrameCreate(frame, 0, slot + 1, SlotIconProc), FRAME_FADE_FROM_START, 0, 1, FADE_SECONDS);
        m_icons.push_back({slot, f32(m_icons.size())});
        UiFadeTo(Child(CHILD_TEXT), 1, FADE_SECONDS);
    }
    void RemoveSlot(u32 slot) {
        if (!std::erase_if(m_icons, [=](const Icon& icon) { return icon.slot == slot; }))
            return;
        FrameAnimateAlpha(Child(slot + 1), FRAME_FADE_DESTROY, 1, 0, FADE_SECONDS);
        UiFadeTo(Child(CHILD_TEXT), !m_icons.empty(), FADE_SECONDS);
    }

private:
    static constexpr u32 CHILD_TEXT = 0;
    static constexpr f32 FADE_SECONDS = 0.5f;
    // The position is counted in icons, from 0.
    struct Icon { u32 slot; f32 position; };
    std::vector<Icon> m_icons;
};

class CDisplayedCharacter : public CCrPage {
public:
    static constexpr auto Messages() {
        return UiMessages{
            On<&CDisplayedCharacter::UpdateAppearance>(CR_NOTICE_APPEARANCE, CR_NOTICE_SEX),
            On<&CDisplayedCharacter::UpdateSlot>(CR_NOTICE_ITEM),
            On<&CDisplayedCharacter::UpdateAllSlots>(CR_NOTICE_HELM, CR_NOTICE_STEP),
        };
    }

    void OnDestroy() override { GrTextureSetOpLimit(true); }
    void OnShow(bool shown) override { SendToPregame(UI_PREGAME_SHOW_CREATION, shown); }
    void OnRender(f32) override {
        for (u32 slot = 0; slot < CR_SLOT_COUNT; ++slot)
            if (m_isLoading[slot])
                UpdateSlot(slot);
    }

    void UpdateAppearance() {
        const u32 appearance = m_context->GetAppearance();
        const std::tuple character = {m_context->GetCampaign(), m_context->GetSex(), m_context->GetProfession()};
        const bool isNewCharacter = m_character != character;
        m_character = character;
        SendToPregame(UI_PREGAME_SET_APPEARANCE, appearance);
        if (!isNewCharacter)
            return;
        for (u32 slot = 0; slot < COMPOSITE_SLOTS; ++slot)
            SendToPregame(UI_PREGAME_SET_ITEM, 0, slot);
        UpdateAllSlots();
    }
    // Shows the current item of a slot. While files of the item are being downloaded, the slot is empty, and the
    // download list shows an icon for it.
    void UpdateSlot(u32 slot) {
        const u32 equipSlot = CrContext::GetEquipSlot(slot);
        if (m_context->IsSlotBusy(slot))
            return;                               // the server hasn't confirmed the new dye yet
        const u32 item = CrContext::GetSlotItem(slot);
        const bool wasLoading = m_isLoading[slot];
        const bool isLoading = item && !RequestFiles(item);
        m_isLoading[slot] = isLoading;
        UiCall(Child(CHILD_DOWNLOAD), isLoading ? &CDownloadList::AddSlot : &CDownloadList::RemoveSlot, equipSlot);
        if (isLoading && wasLoading)
            return;                               // the slot is already empty
        // Take the item off, even if it is the same one as before: it may have a new colour.
        SendToPregame(UI_PREGAME_SET_ITEM, 0, equipSlot);
        if (item && !isLoading && IsSlotShown(slot))
            SendToPregame(UI_PREGAME_SET_ITEM, item, equipSlot);
    }
    void UpdateAllSlots() {
        for (u32 slot = 0; slot < CR_SLOT_COUNT; ++slot)
            UpdateSlot(slot);
    }

private:
    static constexpr u32 CHILD_DOWNLOAD = 0;
    std::tuple<u32, u32, u32> m_character;        // campaign, sex and profession of the displayed character
    bool m_isLoading[CR_SLOT_COUNT] = {};         // whether files of its item are missing
    std::set<u32> m_requested;

    // Weapons and the helm are only displayed in the body step. In the other steps, they would cover what the player is
    // selecting.
    bool IsSlotShown(u32 slot) const {
        const bool isHelm = slot == CR_HEAD, isWeapon = slot >= CR_MAIN_HAND;
        if (!isHelm && !isWeapon)
            return true;
        if (m_context->GetStep() != CR_STEP_BODY)
            return false;
        return isWeapon || m_context->ShowsHelm();
    }
    void Build() override {
        GrTextureSetOpLimit(false);
        FrameCreate(frame, 0, CHILD_DOWNLOAD, UiCtlInstance<CDownloadList>, {}, u"Download");
        UpdateAppearance();
        FrameApplyForm(frame, u"CharCreate-Doll");
        RegisterMessages({FRAME_MSG_DRAW});
    }

    // Updates the displayed character, unless it is already created: the server then removes its items, but they should
    // stay visible.
    void SendToPregame(u32 message, FrameArg a, FrameArg b = {}) const {
        bool isEnding = false;
        NotifyWindows(UI_MSG_IS_CREATION_ENDING, isEnding);
        if (!isEnding)
            FrameSendMessage(m_context->pregame, message, a, b);
    }

    // Requests the files of an item, each only once. Returns true if all of them are available.
    bool RequestFiles(u32 item) {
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

intptr_t CrDollProc(const FrameMsg& msg, FrameArg a, FrameArg b) {
    return UiCtlInstance<CDisplayedCharacter>(msg, a, b);
}
