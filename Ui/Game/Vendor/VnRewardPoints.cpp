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

u32 GetBalance() { return CharCliGetCounter(COUNTER_REWARD); }

// Returns the account feature that pays for this type of unlock. For runes and other upgrades, there is also a feature
// that pays for both. Returns UI_FEATURE_KIND_NONE if no suitable feature has a use left.
u32 FindPayingFeature(VnUnlockType type) {
    constexpr u32 anyItem = 1, byType[VN_UNLOCK_NONE] = {0, 2, 3, 4};
    if (type == VN_UNLOCK_NONE)
        return UI_FEATURE_KIND_NONE;
    if (UiAccountFeatureGetCount(byType[type]))
        return byType[type];
    return type <= VN_UNLOCK_UPGRADE && UiAccountFeatureGetCount(anyItem) ? anyItem : UI_FEATURE_KIND_NONE;
}
const char16_t* GetUsesText(u32 text, u32 uses, u32 feature) {
    return TextEncodeIdArgs(text, {{TextNum1, uses}, {TextEncoded1, TextEncodeId(UiAccountFeatureGetNameId(feature))}});
}

// Text that depends on the price and on what the player can pay with.
class TextPane : public CUiPage {
public:
    static constexpr auto Messages() {
        return UiMessages{
            On<&TextPane::SetPrice>(VN_REWARD_SET_PRICE),
            On<&TextPane::UpdateText>(UI_MSG_COUNTER_CHANGED, UI_MSG_ACCOUNT_FEATURE_CHANGED),
        };
    }

    virtual void UpdateText() = 0;
    void SetPrice(const VnUnlockPrice& price) {
        m_price = price;
        UpdateText();
    }

protected:
    enum : u32 { TEXT };

    void CreateText(FrameProc text) {
        FrameCreate(frame, SIZES, TEXT, text);
        UpdateText();
    }
    void Arrange(UiPlacer& placer) override { placer.Place(Child(TEXT), UiPlacer::STACK); }

    VnUnlockPrice m_price;
};

class PointsPane : public TextPane {
public:
    void OnCreate(FrameArg) override {
        CreateText(CtlTextProc);
        if (HasStyle(VN_REWARD_BALANCE) && !HasStyle(VN_REWARD_WARNS))
            CtlTextSetColor(Child(TEXT), UI_COLOR_LABEL);
    }

private:
    const char16_t* GetText() const {
        enum : u32 { BALANCE = 1070, ITEM_FREE = 1074, ITEM_POINTS, SKILL_FREE = 1080, SKILL_POINTS };
        constexpr u32 neededUses = 1;
        const bool isItem = m_price.type <= VN_UNLOCK_UPGRADE;
        if (HasStyle(VN_REWARD_BALANCE))
            return TextEncodeIdArgs(BALANCE, {{TextNum1, GetBalance()}});
        if (m_price.type == VN_UNLOCK_NONE)
            return TextEncodeId(UI_TEXT_EMPTY);
        if (const u32 feature = FindPayingFeature(m_price.type); feature != UI_FEATURE_KIND_NONE)
            return GetUsesText(isItem ? ITEM_FREE : SKILL_FREE, neededUses, feature);
        return TextEncodeIdArgs(isItem ? ITEM_POINTS : SKILL_POINTS, {{TextNum1, m_price.points}});
    }
    void UpdateText() override {
        CtlTextSetText(Child(TEXT), GetText());
        if (!HasStyle(VN_REWARD_WARNS))
            return;
        const bool isEnough = HasStyle(VN_REWARD_BALANCE) ? GetBalance() > 0 : VnUnlockCanPay(m_price);
        CtlTextSetColor(Child(TEXT), isEnough ? UI_COLOR_LABEL : UI_COLOR_WARNING);
    }
};

class FreeUsesPane : public TextPane {
public:
    void OnCreate(FrameArg) override { CreateText(CtlTextMlProc); }

private:
    enum : u32 { USES = 1065, SENTENCE, ONLY_TWO, ONE_MORE, LAST_TWO };        // strings

    // Lists the features that the account has, and how often each can be used.
    void UpdateText() override {
        std::vector<const char16_t*> texts;         // from the end of the sentence to its start
        for (u32 feature = 0; feature < UI_FEATURE_KIND_COUNT; ++feature) {
            if (const u32 uses = UiAccountFeatureGetCount(feature)) {
                const char16_t* text = GetUsesText(USES, uses, feature);
                texts.push_back(feature == FindPayingFeature(m_price.type) ? GmSkColorText(u"@Quest", text) : text);
            }
        }
        CtlTextMlSetText(Child(TEXT), ItemFormatText(SENTENCE, JoinTexts(texts)));
    }
    // Joins the strings into a list such as "a, b and c", starting from its end: the last two are joined first, and
    // then the others are added one by one. `texts` begins with the last one.
    static const char16_t* JoinTexts(std::span<const char16_t* const> texts) {
        const char16_t* list = texts.empty() ? TextEncodeId(UI_TEXT_EMPTY) : texts[0];
        for (size_t i = 1; i < texts.size(); ++i) {
            u32 joint = i == 1 ? LAST_TWO : ONE_MORE;
            if (texts.size() == 2)
                joint = ONLY_TWO;
            list = TextEncodeIdArgs(joint, {{TextEncoded1, texts[i]}, {TextEncoded2, list}});
        }
        return list;
    }
};

}  // namespace

bool VnUnlockCanPay(const VnUnlockPrice& price) {
    return price.type != VN_UNLOCK_NONE &&
           (FindPayingFeature(price.type) != UI_FEATURE_KIND_NONE || GetBalance() >= price.points);
}

bool VnHasFreeUnlocks() {
    for (u32 feature = 0; feature < UI_FEATURE_KIND_COUNT; ++feature)
        if (UiAccountFeatureGetCount(feature))
            return true;
    return false;
}

intptr_t VnRewardPointsProc(const FrameMsg& msg, FrameArg a, FrameArg b) {
    return UiCtlInstance<PointsPane>(msg, a, b);
}
intptr_t VnAccountFeaturesSummaryProc(const FrameMsg& msg, FrameArg a, FrameArg b) {
    return UiCtlInstance<FreeUsesPane>(msg, a, b);
}
