#pragma once
#include "Engine/Frame/Frame.h"
#include "Game/Const/ConstChar.h"
#include "Ui/Pregame/CrLook.h"

#include <optional>

// All that the player has chosen for a new character. The game server has to hear of the profession and the dyes, one
// change at a time and not too often; what cannot be sent at once waits here.

enum CrStep : u32 {
    CR_STEP_CAMPAIGN, CR_STEP_PROFESSION, CR_STEP_SEX, CR_STEP_APPEARANCE, CR_STEP_BODY, CR_STEP_NAME, CR_STEPS,
};
enum CrSlot : u32 { CR_HEAD, CR_TORSO, CR_LEGS, CR_HANDS, CR_FEET, CR_MAIN_HAND, CR_OFF_HAND, CR_SLOTS };

// Broadcast after a change.
enum : u32 {
    CR_NOTICE_APPEARANCE = FRAME_MSG_UI_NOTICE,   // a: the field
    CR_NOTICE_SEX,
    CR_NOTICE_CAMPAIGN,
    CR_NOTICE_READY,
    CR_NOTICE_ITEM,                               // a: CrSlot
    CR_NOTICE_HELM,
    CR_NOTICE_PROFESSION,
    CR_NOTICE_STEP = FRAME_MSG_UI_NOTICE + 8,
};

class CrContext {
public:
    CrContext(HFrame pregame, bool isPvp);
    const HFrame pregame;                         // shows the figure
    const bool isPvp;

    u32  GetStep() const { return m_step; }
    void SetStep(u32 step);

    // Each combination of campaign, sex and profession keeps its own appearance.
    u32  GetAppearance() const { return GetAppearanceForSex(m_sex); }
    u32  GetAppearanceForSex(u32 sex) const { return m_appearances[m_campaign - 1][sex][m_profession]; }
    void SetAppearanceField(CharAppearance field, u32 option);
    u32  GetSex() const { return m_sex; }
    void SetSex(u32 sex);
    u32  GetCampaignMask() const;                 // those that the account may choose
    u32  GetCampaign() const { return m_campaign; }               // 1 to 3
    void SetCampaign(u32 campaign);
    bool IsProfessionAllowed(u32 profession) const;
    u32  GetProfession() const { return m_profession; }           // as the server has confirmed it
    void RequestProfession(u32 profession);

    static u32 GetEquipSlot(u32 slot);
    static u32 GetSlotItem(u32 slot);             // 0: none, or it is hidden
    u32  GetSlotColor(u32 slot) const { return m_slots[slot].color; }
    void SetSlotColor(u32 slot, u32 color);
    bool IsSlotBusy(u32 slot) const { return m_slots[slot].isDue || m_slots[slot].isSent; }
    bool ShowsHelm() const { return m_showsHelm; }
    void ShowHelm(bool show);

    void SetNameEntered(bool isValid);
    bool IsReady() const;                         // there is a name, and the server knows everything
    void SetBusy() { m_isBusy = true; }           // the character is made: nothing is sent any more

    void Tick();
    void OnProfession(u32 profession);
    void OnItemAdded(u32 item);
    void OnItemRemoved(u32 item);

private:
    bool MaySend() const { return !m_isBusy && !m_awaitsAnswer; }
    void SendProfession(u32 profession);
    void SendColor(u32 slot);
    void SetItem(u32 slot, u32 item);
    void SetAwaiting(bool awaits);
    void TellReady();
    void PlayMusic() const;

    u32  m_step = CR_STEP_CAMPAIGN;
    u32  m_campaign = 1, m_sex, m_profession = 1;
    u32  m_appearances[CR_CAMPAIGNS][2][PROFESSION_COUNT];
    struct Slot {
        u32  item = 0, color = 0;
        bool isDue = false, isSent = false;       // its colour
    } m_slots[CR_SLOTS];
    bool m_showsHelm = false, m_hasName = false;

    std::optional<u32> m_dueProfession;
    u32  m_professionMs, m_colorMs;               // when one was last sent or put off
    bool m_awaitsAnswer = false, m_isBusy = false, m_wasReady = false;
};
