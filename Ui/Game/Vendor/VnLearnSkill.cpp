/*
 * Turns a vendor's offer into a list of skills and sends a request to learn the selected one. The
 * flags of the listed skills are also kept in m_entries, so that when skills are learnt, lost or
 * replaced, the rows whose flags differ can be found and changed. While a request is pending, the
 * button is disabled. Changes of selection, points, gold, known skills and request state end in
 * Update, which works out the button and the cost again from the client's current data.
 */
#include "Engine/Controls/CtlTextMl.h"
#include "Game/Client/ChCliAttrib.h"
#include "Game/Client/ChCliCounter.h"
#include "Game/Client/ChCliPlayer.h"
#include "Game/Client/ChCliRequest.h"
#include "Game/Client/ChCliSkill.h"
#include "Game/Client/CharData.h"
#include "Game/Const/ConstSkill.h"
#include "Ui/Game/Item/ItemUi.h"
#include "Ui/Game/Skill/GmCtlSkList.h"
#include "Ui/Game/Skill/GmSkHelpers.h"
#include "Ui/Game/Vendor/VnUnlock.h"
#include "Ui/Game/Vendor/VnUnlockPage.h"

namespace {

// The page of a trainer, from whom the character learns skills for gold and a skill point.
class Trainer : public CUiPage {
public:
    // A learnt skill has its own handler because it can also complete the pending order. Lost and
    // replaced skills need nothing but new flags.
    static constexpr auto Messages() {
        return UiMessages{
            On<&Trainer::OnProfessionChanged>(UI_MSG_AGENT_PROFESSION_RECORD),
            On<&Trainer::OnSkillLearnt>(UI_MSG_SKILL_LEARNT),
            On<&Trainer::UpdateKnownSkills>(UI_MSG_SKILL_LOST, UI_MSG_SKILLS_REPLACED),
            On<&Trainer::OnResult>(UI_MSG_VENDOR_RESULT),
            On<&Trainer::Update>(UI_MSG_COUNTER_CHANGED, UI_MSG_GOLD_CHANGED),
        };
    }

    void OnCreate(FrameArg offer) override {
        constexpr u32 textLearn = 1039, textTwoProfessions = 58900, textOneProfession = 58901;
        const u32 agent = CharCliGetOwnAgentId(), secondary = CharCliGetSecondaryProfession(agent);
        AddButton(ACCEPT, textLearn, 0, u"BtnAccept");
        AddButton(CANCEL, VENDOR_TEXT_EXIT, 0, u"BtnCancel");
        FrameCreate(frame, 0, COST, CtlTextMlProc, {}, u"TxtCost");
        FrameCreate(frame, 0, LIST, GmCtlSkListProc, {}, u"ListStock");
        FrameApplyForm(frame, u"VnLearnSkill");
        Send(LIST, SK_LIST_SET_AGENT, agent);
        Send(LIST, SK_LIST_SET_KIND, SK_LIST_TRAINER);
        const char16_t* primaryName = GmSkProfessionText(CharCliGetPrimaryProfession(agent));
        Send(LIST, SK_LIST_SET_TITLE,
             TextEncodeIdArgs(secondary ? textTwoProfessions : textOneProfession,
                              {{TextEncoded1, primaryName}, {TextEncoded2, GmSkProfessionText(secondary)}}));
        AddSkills(offer.Ref<VendorOffer>().skills);
        m_request.Listen(frame, VENDOR_LEARN_SKILL, NOTICE, VENDOR_SOUND_BOUGHT);
        // Sets the button and the cost for the first time, before any message or selection has
        // arrived.
        Update();
    }
    void OnChildNotify(const FrameNotify& notify) override {
        if (notify.Is(LIST, SK_LIST_NOTIFY_SELECTED)) {
            Update();
        } else if (notify.Is(ACCEPT, CTL_BTN_NOTIFY_CLICK)) {
            // The row holds the id that GmSkGetShown returned, so it is converted back before it
            // is sent. The same id becomes the subject of the order, which OnSkillLearnt compares
            // with the skill in its message.
            const u32 skill = GmSkGetBase(SkListGetSelected(Child(LIST)).skill);
            m_request.Sent(CharCliSendDialogAnswer(VN_ANSWER_LEARN | skill), skill);
            // If the order is now pending, this disables the button, so a second click can't order
            // again.
            Update();
        } else if (notify.Is(CANCEL, CTL_BTN_NOTIFY_CLICK)) {
            FrameNotifyParent(frame, VENDOR_PAGE_NOTIFY_EXIT);
        }
    }

    // The title is built from the professions in OnCreate and not updated later, so the page
    // closes when the character's own profession changes. Changes to other agents are ignored.
    void OnProfessionChanged(const ProfessionMsg& event) {
        if (event.agent == CharCliGetOwnAgentId())
            FrameNotifyParent(frame, VENDOR_PAGE_NOTIFY_EXIT);
    }
    void OnResult(const VendorMsg& answer) {
        // Answers to orders from an earlier visit are reported, too.
        if (!m_request.OnResult(answer) && answer.kind == VENDOR_LEARN_SKILL)
            VnShowNotice(frame, NOTICE, VnResultTextId(answer.kind, answer.result));
        Update();
    }
    // The arrival of the ordered skill counts as the answer to the order. Other learnt skills
    // leave the order pending but still refresh the list.
    void OnSkillLearnt(const SkillCopyMsg& event) {
        if (m_request.IsPending(event.skill))
            m_request.OnDone({VENDOR_LEARN_SKILL});
        UpdateKnownSkills();
    }
    void UpdateKnownSkills() {
        for (auto& [skill, flags] : m_entries) {
            // The unlocked bit came with the offer and is kept, while the other bits are worked
            // out again. An unlocked entry gains DIM and KNOWN when its skill is learnt, and goes
            // back to just UNLOCKED when it is lost.
            const u32 newFlags = (flags & SK_ENTRY_UNLOCKED) | GetKnownFlags(skill);
            if (flags != newFlags) {
                flags = newFlags;
                SkListSetFlags(Child(LIST), GmSkGetShown(skill), newFlags);
            }
        }
        // Needed even if no flags changed, because OnSkillLearnt relies on it after completing an
        // order.
        Update();
    }

private:
    enum : u32 { ACCEPT, CANCEL, NOTICE, LIST, COST };

    // The list shows the version of a skill that is used on this map. The offered version is stored in m_entries.
    void AddSkills(std::span<const VendorSkill> skills) {
        for (const auto [skill, isUnlocked] : skills) {
            // Skips empty entries and ids outside the skill table before GetKnownFlags looks them
            // up.
            if (!skill || skill >= SKILL_COUNT)
                continue;
            u32 flags = GetKnownFlags(skill);
            if (isUnlocked)
                flags |= SK_ENTRY_UNLOCKED;
            SkListAdd(Child(LIST), {GmSkGetShown(skill), flags});
            m_entries.push_back({skill, flags});
        }
    }
    // A repeatable skill is never marked as known, so it isn't dimmed and can be learnt again.
    static u32 GetKnownFlags(u32 skill) {
        const bool isKnown = !(ConstSkillGet(skill).flags & SKILL_REPEATABLE) && CharCliIsSkillUnlocked(skill);
        return isKnown ? SK_ENTRY_DIM | SK_ENTRY_KNOWN : 0;
    }
    // Updates the button and the cost: a skill point, and an amount of gold that depends on how many points the player
    // has spent.
    void Update() {
        const u32 points = CharCliGetCounter(COUNTER_SKILL_POINTS);
        // The total includes unspent points: with 30 in total and 12 left, 18 are spent, and the
        // price is the one for 18. The subtraction is unsigned and would wrap if the total were
        // the smaller number.
        const u32 spentPoints = CharCliGetCounter(COUNTER_SKILL_POINTS_TOTAL) - points;
        const u32 gold = CharCliGetSkillPrice(spentPoints);
        const bool hasPoint = points > 0, hasGold = ItCliGetGoldCharacter() >= gold;
        const auto [skill, flags] = SkListGetSelected(Child(LIST));
        const bool canLearn = skill && !(flags & SK_ENTRY_DIM);
        // Any pending order blocks the button, whichever skill is selected.
        Enable(ACCEPT, canLearn && !m_request.IsPending() && hasPoint && hasGold);
        // The cost is shown without a selection too, since it depends on the points spent and not
        // on the skill.
        CtlTextMlSetText(Child(COST), FormatCost(gold, hasPoint, hasGold));
    }
    // Parts of the cost that the player can't pay are in a warning colour.
    static const char16_t* FormatCost(u32 gold, bool hasPoint, bool hasGold) {
        constexpr u32 textCost = 1047, textSkillPoints = 2507, textAnd = 9;
        const char16_t* point = TextEncodeIdArgs(textSkillPoints, {{TextNum1, 1u}});
        // Each part is coloured before they are joined, so a missing skill point doesn't colour
        // the gold, or the other way round.
        if (!hasPoint)
            point = GmSkColorText(u"@Warning", point);
        const char16_t* pointAnd = TextConcat(point, TextEncodeId(textAnd));
        const char16_t* goldText = ItCliFormatGold(gold, true);
        if (!hasGold)
            goldText = GmSkColorText(u"@Warning", goldText);
        return ItemFormatText(textCost, TextConcat(pointAnd, goldText));
    }

    VnRequest m_request;
    std::vector<SkListEntryRecord> m_entries;       // as listed
};

}  // namespace

intptr_t VnLearnSkillProc(const FrameMsg& msg, FrameArg a, FrameArg b) { return UiCtlInstance<Trainer>(msg, a, b); }
