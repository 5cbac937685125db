/*
 * Shows the skills of one profession and unlocks the selected one for a price that depends on
 * whether it is elite. A profession button clears the list and requests that profession's skills;
 * the reply has the unlocked and the available skills as two separate spans. Both the filter and
 * the unlock are sent as dialog answers with the same base value, and differ in which bits they
 * use. A skill that is unlocked later is only marked in the list.
 */
#include "Game/Client/AcctCli.h"
#include "Game/Client/ChCliPlayer.h"
#include "Game/Client/ChCliRequest.h"
#include "Game/Client/MsCli.h"
#include "Game/Const/ConstSkill.h"
#include "Ui/Game/Item/ItemUi.h"
#include "Ui/Game/Skill/GmCtlSkList.h"
#include "Ui/Game/Skill/GmSkHelpers.h"
#include "Ui/Game/Vendor/VnFilterButton.h"
#include "Ui/Game/Vendor/VnUnlock.h"
#include "Ui/Game/Vendor/VnUnlockPage.h"

namespace {

class SkillPage : public CVnUnlockPage {
public:
    static constexpr auto Messages() {
        return UiMessages{
            On<&SkillPage::OnSkillsReceived>(UI_MSG_VENDOR_SKILLS), On<&SkillPage::OnUnlocked>(UI_MSG_SKILL_UNLOCKED),
            CVnUnlockPage::Messages(),
        };
    }

    void OnCreate(FrameArg) override {
        constexpr u32 textUnlock = 1078, textHelp = 1079;
        // A button's value is sent as the filter, not its position, so 10 can come before 9.
        static constexpr u32 professions[] = {1, 2, 3, 4, 5, 6, 7, 8, 10, 9};          // in the order of the buttons
        static constexpr Settings settings = {.kind = VENDOR_UNLOCK_SKILL,
                                              .acceptText = textUnlock,
                                              .helpText = textHelp,
                                              .filterButton = VnProfessionButtonProc,
                                              .filters = professions,
                                              .gapBelowFilters = 12,
                                              .minListHeight = 250};
        const u32 ownProfession = CharCliGetPlayerDefinition(MsCliGetPlayerNumber()).profession;
        FrameCreate(frame, FRAME_STYLE_RELAYOUT_PARENT, LIST, GmCtlSkListProc);
        Send(LIST, SK_LIST_SET_AGENT, CharCliGetOwnAgentId());
        Send(LIST, SK_LIST_SET_KIND, SK_LIST_UNLOCK);
        SetTitle(ownProfession);
        // Must be last: it ends with UpdatePrice, which reads the selection from the list.
        CreateChildren(settings, ownProfession);
    }
    void OnChildNotify(const FrameNotify& notify) override {
        if (notify.Is(LIST, SK_LIST_NOTIFY_SELECTED))
            UpdatePrice();
        CVnUnlockPage::OnChildNotify(notify);
    }

    void OnSkillsReceived(const VendorListMsg& event) {
        if (event.kind != VENDOR_UNLOCK_SKILL)
            return;
        Send(LIST, SK_LIST_CLEAR);
        AddSkills(event.first, UNLOCKED);
        AddSkills(event.second, 0);
        OnListReceived();
    }
    void OnUnlocked(u32 skill) {
        // Converts the id in the same way as AddSkills, because the list's entries are stored
        // under the variant.
        if (skill < SKILL_COUNT)
            SkListSetFlags(Child(LIST), GmSkGetVariant(skill), UNLOCKED);
        UpdatePrice();
    }

private:
    // The dim flag also decides the price: GetSelectedPrice returns none for a dimmed entry.
    static constexpr u32 UNLOCKED = SK_ENTRY_DIM | SK_ENTRY_UNLOCKED;

    void AddSkills(std::span<const u32> skills, u32 flags) {
        // Skips the id 0 and ids outside the skill table.
        for (u32 skill : skills)
            if (skill && skill < SKILL_COUNT)
                SkListAdd(Child(LIST), {GmSkGetVariant(skill), flags});
    }
    void SetTitle(u32 profession) {
        constexpr u32 textSkillsOf = 58902;
        Send(LIST, SK_LIST_SET_TITLE, ItemFormatText(textSkillsOf, GmSkProfessionText(profession)));
    }
    u32 GetSelected() const override { return SkListGetSelected(Child(LIST)).skill; }
    VnUnlockPrice GetSelectedPrice() const override {
        constexpr VnUnlockPrice normalPrice = {VN_UNLOCK_SKILL, 1000}, elitePrice = {VN_UNLOCK_ELITE, 3000};
        const auto [skill, flags] = SkListGetSelected(Child(LIST));
        // Nothing selected, or a skill that is already unlocked, gives an empty price. Otherwise
        // an elite skill costs 3000 and any other 1000.
        if (!skill || flags & SK_ENTRY_DIM)
            return {};
        return ConstSkillGet(skill).flags & SKILL_ELITE ? elitePrice : normalPrice;
    }
    void ApplyFilter(u32 profession) override {
        Send(LIST, SK_LIST_CLEAR);
        SetTitle(profession);
        // The shift is done before the OR, so profession 3 is sent as 0x10030000. A skill in
        // Unlock uses the low 16 bits instead: skill 5 is 0x10000005.
        CharCliSendDialogAnswer(VN_ANSWER_SKILLS | profession << 16);
    }
    bool Unlock() override {
        // The list holds variants, so the id is converted back to the base skill for the request.
        return CharCliSendDialogAnswer(VN_ANSWER_SKILLS | GmSkGetBase(GetSelected()));
    }
};

}  // namespace

intptr_t VnUnlockSkillProc(const FrameMsg& msg, FrameArg a, FrameArg b) { return UiCtlInstance<SkillPage>(msg, a, b); }
