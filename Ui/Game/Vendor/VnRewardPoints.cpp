#include "Ui/Game/Vendor/VnRewardPoints.h"
#include "Engine/Controls/CtlTextMl.h"
#include "Game/Client/AcctCli.h"
#include "Game/Client/ChCliCounter.h"
#include "Game/Client/ChCliEvent.h"
#include "Ui/Game/Item/ItemUi.h"
#include "Ui/Game/Skill/GmSkHelpers.h"
#include "Ui/UiAccountFeature.h"
#include "Ui/UiPage.h"

namespace {

u32 Balance() { return CharCliGetCounter(COUNTER_REWARD); }

// The kind of feature that has a use left for the unlock: its own, or for items the one that serves them all.
u32 PayingFeature(VnUnlockType type) {
    constexpr u32 anyItem = 1, own[VN_UNLOCK_NONE] = {0, 2, 3, 4};
    if (type == VN_UNLOCK_NONE)
        return UI_FEATURE_KIND_NONE;
    if (UiAccountFeatureGetCount(own[type]))
        return own[type];
    return type <= VN_UNLOCK_UPGRADE && UiAccountFeatureGetCount(anyItem) ? anyItem : UI_FEATURE_KIND_NONE;
}
const char16_t* UsesText(u32 text, u32 uses, u32 feature) {
    return TextEncodeIdArgs(text, {{TextNum1, uses}, {TextCoded1, TextEncodeId(UiAccountFeatureGetNameId(feature))}});
}

// One text that follows the price and what the player has.
class Pane : public CUiPage {
public:
    virtual void Show() = 0;
    void SetPrice(FrameArg a) {
        m_price = a.Ref<VnUnlockPrice>();
        Show();
    }
    static constexpr UiMessage<Pane> MESSAGES[] = {
        {VN_REWARD_SET_PRICE, &Pane::SetPrice}, UI_MSG_COUNTER_CHANGED, {UI_MSG_ACCOUNT_FEATURE_CHANGED, &Pane::Show}};

protected:
    enum : u32 { TEXT };

    void Start(FrameProc text) {
        FrameCreate(frame, SIZES, TEXT, text);
        Show();
    }
    void Arrange(UiPlacer& placer) override { placer.Place(Child(TEXT), UiPlacer::STACK); }

    VnUnlockPrice m_price;
};

class Points : public Pane {
public:
    void OnCreate(FrameArg) override {
        Start(CtlTextProc);
        if (HasStyle(VN_REWARD_BALANCE) && !HasStyle(VN_REWARD_WARNS))
            Send(TEXT, CTL_TEXT_SET_COLOR, &UI_COLOR_LABEL);
    }

private:
    const char16_t* Text() const {
        enum : u32 { BALANCE = 1070, ITEM_FREE = 1074, ITEM_POINTS, SKILL_FREE = 1080, SKILL_POINTS };
        const bool isItem = m_price.type <= VN_UNLOCK_UPGRADE;
        if (HasStyle(VN_REWARD_BALANCE))
            return TextEncodeIdArgs(BALANCE, {{TextNum1, Balance()}});
        if (m_price.type == VN_UNLOCK_NONE)
            return TextEncodeId(UI_TEXT_EMPTY);
        if (const u32 feature = PayingFeature(m_price.type); feature != UI_FEATURE_KIND_NONE)
            return UsesText(isItem ? ITEM_FREE : SKILL_FREE, 1, feature);
        return TextEncodeIdArgs(isItem ? ITEM_POINTS : SKILL_POINTS, {{TextNum1, m_price.points}});
    }
    void Show() override {
        CtlTextSetText(Child(TEXT), Text());
        if (!HasStyle(VN_REWARD_WARNS))
            return;
        const bool isEnough = HasStyle(VN_REWARD_BALANCE) ? Balance() > 0 : VnUnlockCanPay(m_price);
        Send(TEXT, CTL_TEXT_SET_COLOR, isEnough ? &UI_COLOR_LABEL : &UI_COLOR_WARNING);
    }
};

class FreeUses : public Pane {
public:
    void OnCreate(FrameArg) override { Start(CtlTextMlProc); }

private:
    void Show() override {
        enum : u32 { USES = 1065, SENTENCE, ONLY_TWO, ONE_MORE, LAST_TWO };
        std::vector<const char16_t*> texts;         // from the end of the sentence
        for (u32 feature = 0; feature < UI_FEATURE_KINDS; ++feature) {
            if (const u32 uses = UiAccountFeatureGetCount(feature)) {
                const char16_t* text = UsesText(USES, uses, feature);
                texts.push_back(feature == PayingFeature(m_price.type) ? GmSkColorText(u"@Quest", text) : text);
            }
        }
        const char16_t* list = texts.empty() ? TextEncodeId(UI_TEXT_EMPTY) : texts[0];
        for (size_t i = 1; i < texts.size(); ++i) {
            const u32 joint = texts.size() == 2 ? ONLY_TWO : i == 1 ? LAST_TWO : ONE_MORE;
            list = TextEncodeIdArgs(joint, {{TextCoded1, texts[i]}, {TextCoded2, list}});
        }
        CtlTextMlSetText(Child(TEXT), ItemTextWith(SENTENCE, list));
    }
};

}  // namespace

bool VnUnlockCanPay(const VnUnlockPrice& price) {
    return price.type != VN_UNLOCK_NONE &&
           (PayingFeature(price.type) != UI_FEATURE_KIND_NONE || Balance() >= price.points);
}

bool VnHasFreeUnlocks() {
    for (u32 feature = 0; feature < UI_FEATURE_KINDS; ++feature)
        if (UiAccountFeatureGetCount(feature))
            return true;
    return false;
}

intptr_t VnRewardPointsProc(const FrameMsg& msg, FrameArg a, FrameArg b) { return UiCtlInstance<Points>(msg, a, b); }
intptr_t VnAccountFeaturesSummaryProc(const FrameMsg& msg, FrameArg a, FrameArg b) {
    return UiCtlInstance<FreeUses>(msg, a, b);
}
