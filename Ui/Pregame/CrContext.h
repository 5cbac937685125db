#pragma once
#include "Engine/Frame/FrEvent.h"
#include "Game/Const/ConstChar.h"
#include "Ui/Pregame/CrLook.h"

#include <optional>

// The player's choices for a new character. The game server must know its profession and the dyes of its outfit, but
// accepts only one change at a time and not too often. This class stores the changes that can't be sent yet.

enum CrStep : u32 {
    CR_STEP_CAMPAIGN, CR_STEP_PROFESSION, CR_STEP_SEX, CR_STEP_APPEARANCE, CR_STEP_BODY, CR_STEP_NAME, CR_STEP_COUNT,
};
enum CrSlot : u32 { CR_HEAD, CR_TORSO, CR_LEGS, CR_HANDS, CR_FEET, CR_MAIN_HAND, CR_OFF_HAND, CR_SLOT_COUNT };

// Sent to the pages when a choice has changed.
constexpr FrameEvent<u32> CR_NOTICE_APPEARANCE = FRAME_MSG_UI_NOTICE;         // the CharAppearance
constexpr FrameEvent<> CR_NOTICE_SEX = FRAME_MSG_UI_NOTICE + 1;
constexpr FrameEvent<u32> CR_NOTICE_CAMPAIGN = FRAME_MSG_UI_NOTICE + 2;       // the campaign
constexpr FrameEvent<> CR_NOTICE_READY = FRAME_MSG_UI_NOTICE + 3;             // CrContext::IsReady has changed
constexpr FrameEvent<u32> CR_NOTICE_ITEM = FRAME_MSG_UI_NOTICE + 4;           // the CrSlot
constexpr FrameEvent<> CR_NOTICE_HELM = FRAME_MSG_UI_NOTICE + 5;
constexpr FrameEvent<> CR_NOTICE_PROFESSION = FRAME_MSG_UI_NOTICE + 6;
constexpr FrameEvent<> CR_NOTICE_STEP = FRAME_MSG_UI_NOTICE + 8;

class CrContext {
public:
    CrContext(HFrame pregame, bool isPvp);
    const HFrame pregame;                         // displays the character
    const bool isPvp;

    u32  GetStep() const { return m_step; }
    void SetStep(u32 step);

    // Each combination of campaign, sex and profession has an appearance of its own.
    u32  GetAppearance() const { return GetAppearanceForSex(m_sex); }
    u32  GetAppearanceForSex(u32 sex) const { return m_appearances[m_campaign - 1][sex][m_profession]; }
    void SetAppearanceField(CharAppearance field, u32 option);
    u32  GetSex() const { return m_sex; }
    void SetSex(u32 sex);
    u32  GetCampaignMask() const;                 // the campaigns that the account can choose
    u32  GetCampaign() const { return m_campaign; }               // 1 to 3
    void SetCampaign(u32 campaign);
    bool IsProfessionAllowed(u32 profession) const;
    u32  GetProfession() const { return m_profession; }           // the last one that the server has confirmed
    void RequestProfession(u32 profession);

    static u32 GetEquipSlot(u32 slot);            // converts a CrSlot to an ItemEquipSlot
    static u32 GetSlotItem(u32 slot);             // 0: none, or it is hidden
    u32  GetSlotColor(u32 slot) const { return m_slots[slot].color; }
    void SetSlotColor(u32 slot, u32 color);
    // Returns true while the player's new dye for the slot isn't confirmed.
    bool IsSlotBusy(u32 slot) const { return m_slots[slot].isColorPending || m_slots[slot].isColorSent; }
    bool ShowsHelm() const { return m_showsHelm; }
    void ShowHelm(bool show);

    void SetNameEntered(bool isValid);
    // Returns true if there is a valid name and the server has confirmed all changes.
    bool IsReady() const;
    // Call this when the character is created. No more changes are sent then.
    void StopSending() { m_hasStoppedSending = true; }

    void Tick();
    // The server's answers
    void OnProfession(u32 profession);
    void OnItemAdded(u32 item);
    void OnItemRemoved(u32 item);

private:
    bool CanSend() const { return !m_hasStoppedSending && !m_isWaitingForServer; }
    void SendProfession(u32 profession);
    void SendColor(u32 slot);
    void SetItem(u32 slot, u32 item);
    void SetWaitingForServer(bool isWaiting);
    void UpdateReady();
    void PlayProfessionMusic() const;

    u32  m_step = CR_STEP_CAMPAIGN;
    u32  m_campaign = 1, m_sex, m_profession = 1;
    u32  m_appearances[CR_CAMPAIGN_COUNT][2][PROFESSION_COUNT];
    struct Slot {
        u32  item = 0, color = 0;
        bool isColorPending = false;              // the new dye hasn't been sent yet
        bool isColorSent = false;                 // it has been sent, but the server hasn't confirmed it
    } m_slots[CR_SLOT_COUNT];
    bool m_showsHelm = false, m_hasName = false;

    std::optional<u32> m_pendingProfession;
    u32  m_professionMs, m_colorMs;               // when a change was last sent or postponed
    bool m_isWaitingForServer = false, m_hasStoppedSending = false, m_wasReady = false;
};
