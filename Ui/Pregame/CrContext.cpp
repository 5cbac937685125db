/*
 * Keeps the player's choices and passes profession and dyes on to the server. A change is sent at
 * once if no answer is outstanding and the last change is long enough ago; otherwise it is stored,
 * and Tick sends it later. OnProfession, OnItemAdded and OnItemRemoved take in the answers and end
 * the wait, which lets the next change go out. Choices that don't concern the server take effect
 * immediately. Windows learn of changes through notices and then read the new state from here.
 */
#include "Ui/Pregame/CrContext.h"
#include "Base/rtl/Random.h"
#include "Base/rtl/Time.h"
#include "Engine/Sound/Snd.h"
#include "Engine/Text/Text.h"
#include "Game/Client/ChCliRequest.h"
#include "Game/Client/MsCli.h"
#include "Item/ItCli.h"
#include "Item/ItCliRequest.h"
#include "Ui/UiIcon.h"

#include <algorithm>

namespace {

// The minimum times between two changes.
constexpr u32 PROFESSION_PAUSE_MS = 50, COLOR_PAUSE_MS = 500;

// The unsigned difference stays right when the clock wraps: from 0xFFFFFFF0 to 0x10 it is 32 ms.
bool HasElapsed(u32 startMs, u32 durationMs) { return TimeGetMs() - startMs >= durationMs; }

}  // namespace

// Both times start one pause in the past, so the first change needn't wait.
CrContext::CrContext(HFrame pregame, bool isPvp)
    : pregame(pregame), isPvp(isPvp), m_sex(RandomU32() & 1), m_professionMs(TimeGetMs() - PROFESSION_PAUSE_MS),
      m_colorMs(TimeGetMs() - COLOR_PAUSE_MS) {
    TextSetGender(m_sex);
    for (u32 campaign = 0; campaign < CR_CAMPAIGN_COUNT; ++campaign)
        for (u32 sex = 0; sex < 2; ++sex)
            for (u32 profession = 0; profession < PROFESSION_COUNT; ++profession) {
                // If the campaign doesn't have the profession, use the one that does: after the player has selected
                // another campaign, the character keeps its profession until the server answers.
                const u32 onlyCampaign = ConstCharGetProfessionChapter(profession);    // counted from 1; 0: all have it
                // A profession that only campaign 2 has gets looks made with index 1 in the rows
                // of all campaigns.
                m_appearances[campaign][sex][profession] =
                    CrLookCreateRandom(onlyCampaign ? onlyCampaign - 1 : campaign, profession, sex);
            }
    // The dye is drawn once and copied, so all slots start with the same colour.
    std::ranges::fill(m_slots, Slot{.color = CrGetRandomDye()});
}

void CrContext::SetStep(u32 step) {
    ASSERT(step < CR_STEP_COUNT);
    if (std::exchange(m_step, step) == step)
        return;
    NotifyWindows(CR_NOTICE_STEP);
    PlayProfessionMusic();
}

// Called both when the step changes and when a profession is confirmed, so the theme is right
// whichever comes last.
void CrContext::PlayProfessionMusic() const {
    constexpr u32 professionState = 4;
    constexpr u32 themes[PROFESSION_COUNT] = {0,          0xBD8403A2, 0xBFC032E8, 0x84342CB6, 0x4362D1C8, 0xC7B94686,
                                              0x57339EEC, 0xA068CDB1, 0xD22A5138, 0xBD6A64DC, 0xBEC4444D};
    if (m_step == CR_STEP_PROFESSION)
        SndSetMusicState(professionState, themes[m_profession]);
}

// ---- Appearance ----

void CrContext::SetAppearanceField(CharAppearance field, u32 option) {
    // These three select the entry in m_appearances. Changing them inside an entry would make it
    // contradict its own index.
    ASSERT(field != CHAR_PROFESSION && field != CHAR_CAMPAIGN && field != CHAR_SEX);
    u32& appearance = m_appearances[m_campaign - 1][m_sex][m_profession];
    const u32 previous = appearance;
    appearance = CrLookWithOption(appearance, field, option);
    if (appearance != previous)
        NotifyWindows(CR_NOTICE_APPEARANCE, field);
}

void CrContext::SetSex(u32 sex) {
    ASSERT(sex < 2);
    if (std::exchange(m_sex, sex) == sex)
        return;
    // Must precede the notice, because windows encode their texts again in response.
    TextSetGender(sex);
    NotifyWindows(CR_NOTICE_SEX);
}

// ---- Campaign and profession ----

u32 CrContext::GetCampaignMask() const { return isPvp ? MsCliGetPvpCampaignMask() : MsCliGetChapterMask(); }

// The current profession might not exist in the new campaign. Even if it does, the outfit changes.
void CrContext::SetCampaign(u32 campaign) {
    ASSERT(campaign >= 1 && campaign <= CR_CAMPAIGN_COUNT);
    // Set first, because IsProfessionAllowed and SendProfession both read it.
    m_campaign = campaign;
    const u32 profession = IsProfessionAllowed(m_profession) ? m_profession : 1;
    // Skips the pause that RequestProfession demands. In the other case nothing can be sent, so
    // RequestProfession stores the change.
    if (CanSend())
        SendProfession(profession);
    else
        RequestProfession(profession);
    NotifyWindows(CR_NOTICE_CAMPAIGN, campaign);
}

bool CrContext::IsProfessionAllowed(u32 profession) const {
    const u32 introducedBy = ConstCharGetProfessionChapter(profession);
    return !introducedBy || introducedBy == m_campaign;
}

// Changes that follow each other quickly aren't sent. Tick sends the last one after a pause.
void CrContext::RequestProfession(u32 profession) {
    if (CanSend() && HasElapsed(m_professionMs, PROFESSION_PAUSE_MS))
        return SendProfession(profession);
    // Replaces an earlier pending profession and restarts the pause. With requests at 0, 30 and 60
    // ms, the first is sent at once, the second is dropped, and the third goes out at 110 ms at
    // the earliest.
    m_pendingProfession = profession;
    m_professionMs = TimeGetMs();
    UpdateReady();
}

// Requests the profession. The server then sends a new outfit, which has to be dyed again.
void CrContext::SendProfession(u32 profession) {
    m_pendingProfession.reset();
    m_professionMs = TimeGetMs();
    SetWaitingForServer(true);
    CharCliSendRequest101(isPvp ? 0 : m_campaign, profession);
    for (u32 slot = 0; slot < CR_SLOT_COUNT; ++slot)
        ItCliDyeCreationItem(GetEquipSlot(slot), m_slots[slot].color);
}

void CrContext::OnProfession(u32 profession) {
    // The profession is used as an index into tables of this size.
    if (profession >= PROFESSION_COUNT)
        return;
    // Stored before the notices, since the windows that receive them call GetProfession.
    m_profession = profession;
    NotifyWindows(CR_NOTICE_PROFESSION);
    NotifyWindows(CR_NOTICE_APPEARANCE, CHAR_PROFESSION);
    SetWaitingForServer(false);
    PlayProfessionMusic();
}

// ---- The outfit ----

u32 CrContext::GetEquipSlot(u32 slot) {
    constexpr u32 slots[CR_SLOT_COUNT] = {EQUIP_HEAD, EQUIP_CHEST,     EQUIP_LEGS,    EQUIP_GLOVES,
                                          EQUIP_BOOTS,     EQUIP_MAIN_HAND, EQUIP_OFF_HAND};
    ASSERT(slot < CR_SLOT_COUNT);
    return slots[slot];
}

u32 CrContext::GetSlotItem(u32 slot) {
    bool isShown = false;
    const u32 item =
        ItCliHasInventory() ? ItCliGetEquippedItem(ItCliGetInventoryAgent(), GetEquipSlot(slot), &isShown) : 0;
    return isShown ? item : 0;
}

// Like RequestProfession, waits if the previous change was recent.
void CrContext::SetSlotColor(u32 slot, u32 color) {
    ASSERT(slot < CR_SLOT_COUNT);
    if (std::exchange(m_slots[slot].color, color) == color)
        return;
    // A PvP character without a visible item in the slot has nothing to dye. The colour is still
    // stored, and the next SendProfession includes it.
    m_slots[slot].isColorPending = !isPvp || GetSlotItem(slot);
    if (m_slots[slot].isColorPending && CanSend() && HasElapsed(m_colorMs, COLOR_PAUSE_MS))
        return SendColor(slot);
    // Each further change restarts the pause, so only the last of several quick colours is sent.
    m_colorMs = TimeGetMs();
    UpdateReady();
}

void CrContext::SendColor(u32 slot) {
    m_slots[slot].isColorPending = false;
    // Keeps IsSlotBusy true until SetItem receives the dyed item.
    m_slots[slot].isColorSent = true;
    m_colorMs = TimeGetMs();
    SetWaitingForServer(true);
    ItCliDyeCreationItem(GetEquipSlot(slot), m_slots[slot].color);
}

void CrContext::ShowHelm(bool show) {
    if (std::exchange(m_showsHelm, show) != show)
        NotifyWindows(CR_NOTICE_HELM);
}

void CrContext::SetItem(u32 slot, u32 item) {
    m_slots[slot].item = item;
    // Cleared before the notice, because the displayed character ignores a slot that is still
    // busy.
    m_slots[slot].isColorSent = false;
    NotifyWindows(CR_NOTICE_ITEM, slot);
}

void CrContext::OnItemAdded(u32 item) {
    UiIconReleaseItemIcon(item);
    for (u32 slot = 0; slot < CR_SLOT_COUNT; ++slot)
        if (GetEquipSlot(slot) == ItCliGetItemEquipSlot(item))
            SetItem(slot, item);
    SetWaitingForServer(false);
}

void CrContext::OnItemRemoved(u32 item) {
    UiIconReleaseItemIcon(item);
    // Compares the stored item, so a slot that already has its replacement isn't emptied when the
    // old item is removed.
    for (u32 slot = 0; slot < CR_SLOT_COUNT; ++slot)
        if (m_slots[slot].item == item)
            SetItem(slot, 0);
    SetWaitingForServer(false);
}

// ---- Pending changes ----

// Sends the changes that have waited long enough, one at a time.
void CrContext::Tick() {
    if (!CanSend())
        return;
    const auto pendingSlot = std::ranges::find(m_slots, true, &Slot::isColorPending);
    // The profession goes first, as its new outfit has to be dyed anyway. Either send makes
    // CanSend false, so the next change waits for an answer.
    if (m_pendingProfession && HasElapsed(m_professionMs, PROFESSION_PAUSE_MS))
        SendProfession(*m_pendingProfession);
    else if (pendingSlot != std::end(m_slots) && HasElapsed(m_colorMs, COLOR_PAUSE_MS))
        SendColor(u32(pendingSlot - m_slots));
}

bool CrContext::IsReady() const {
    return m_hasName && !m_isWaitingForServer && !m_pendingProfession &&
           std::ranges::none_of(m_slots, &Slot::isColorPending);
}

void CrContext::SetNameEntered(bool isValid) {
    m_hasName = isValid;
    UpdateReady();
}

void CrContext::SetWaitingForServer(bool isWaiting) {
    m_isWaitingForServer = isWaiting;
    UpdateReady();
}

void CrContext::UpdateReady() {
    // Compared with the last reported state, so that windows get a notice only when readiness
    // really changes.
    const bool isReady = IsReady();
    if (isReady == m_wasReady)
        return;
    m_wasReady = isReady;
    NotifyWindows(CR_NOTICE_READY);
}
