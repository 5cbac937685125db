#include "Ui/Pregame/ActPage.h"
#include "Base/rtl/File.h"
#include "Base/rtl/Str.h"
#include "Engine/Controls/CtlDropList.h"
#include "Engine/Controls/CtlEdit.h"
#include "Engine/Graphics/GrTex.h"
#include "Game/Client/GmName.h"
#include "Net/Conn/GcEvent.h"
#include "Ui/Controls/UiNameCreator.h"
#include "Ui/Controls/UiPlaceList.h"
#include "Ui/Pregame/ActAccount.h"
#include "Ui/Pregame/ActCtlLogin.h"
#include "Ui/UiArt.h"
#include "Ui/UiCtl.h"
#include "Ui/UiMesh.h"

namespace {

// Draws the image behind a page. Its colours depend on the flags.
intptr_t BannerProc(const FrameMsg& msg, FrameArg a, FrameArg b) {
    if (msg.message == FRAME_MSG_CONTENT_BUILT && UiIsBuilding(a.Ref<FrameContentMsg>(), 1)) {
        constexpr u32 changeable = 0x70;
        constexpr f32 height = 380, margin = 4;
        const bool isSecond = msg.procFlags & ACT_BANNER_SECOND, isMuted = msg.procFlags & ACT_BANNER_MUTED;
        f32 hue = 0;
        if (msg.procFlags & ACT_BANNER_COOL)
            hue = -3;
        else if (isMuted)
            hue = isSecond ? -2.5f : -1.6f;
        const HandlePtr<HGrTexture> texture(
            GrTextureCreateFromFile(FileIdToName(isSecond ? ACT_FILE_BANNER_SECOND : ACT_FILE_BANNER), changeable));
        GrTextureAdjust(texture.get(), 0, 1, hue, isMuted && !isSecond ? 0.46f : 1, 1);
        const FrameRect& client = a.Ref<FrameContentMsg>().client;
        FrameAddImageQuad(msg.frame,
                          {margin, std::max(client.top - height, margin), client.right - margin, client.top - margin},
                          UiMaterialFromTexture(texture.get()).get(), {1, 1}, {0, 0}, 1);
    }
    return FrameDefaultProc(msg, a, b);
}

// A page with input fields. They have even child ids, and each field's label has the next id. Below them are the rules
// that the input must follow, with their own ids from FIRST_RULE. A click on a rule focuses its field.
class CInputPage : public CUiPage {
public:
    void OnEnable(bool enabled) override { EnableChildren(enabled); }
    void OnChildNotify(const FrameNotify& notify) override {
        if (notify.childId >= FIRST_RULE && notify.childId < FIRST_EXPLANATION &&
            notify.code == FRAME_NOTIFY_MOUSE_DOWN)
            FrameSetFocus(Child(2 * (notify.childId - FIRST_RULE)));
        else if (notify.childId < FIRST_RULE && notify.childId % 2 == 0 && notify.code == CTL_EDIT_NOTIFY_CHANGED)
            FrameNotifyParent(frame, CheckRules() ? ACT_PAGE_NOTIFY_COMPLETE : ACT_PAGE_NOTIFY_INCOMPLETE);
    }
    void OnShow(bool shown) override {
        if (shown)
            FrameSetFocus(Child(0));
    }

protected:
    static constexpr u32 FIRST_RULE = 20, FIRST_EXPLANATION = 30;
    ~CInputPage() = default;
    virtual bool CheckRules() = 0;

    void AddField(u32 id, u32 label, const std::u16string& name, u32 capacity, u32 style = 0) {
        AddText(id + 1, TextEncodeId(label), CTL_TEXT_MIDDLE | CTL_TEXT_RIGHT, (name + u"Text").c_str());
        AddEdit(id, capacity, style, (name + u"Edit").c_str());
    }
    bool HasText(u32 id) const { return Send(id, CTL_EDIT_GET_LENGTH); }
};

class CEmailPage : public CInputPage {
public:
    void OnCreate(FrameArg) override {
        enum : u32 {
            TEXT_POLICY = 54, TEXT_EMAIL, TEXT_EMAIL_AGAIN, TEXT_PASSWORD_AGAIN, TEXT_PASSWORD = 172,
            TEXT_EXPLANATION = 31429,
        };
        ActAddBanner(frame, ACT_BANNER_COOL);
        FrameSetFont(AddText(FIRST_EXPLANATION, TextEncodeId(TEXT_POLICY), 0, u"EmailPolicyText"), UI_FONT_HEADING);
        AddText(FIRST_EXPLANATION + 1, TextEncodeId(TEXT_EXPLANATION), 0, u"EmailExplain");
        AddField(EMAIL, TEXT_EMAIL, u"Email", GcAccountNameSize);
        AddField(EMAIL_AGAIN, TEXT_EMAIL_AGAIN, u"EmailVerify", GcAccountNameSize);
        AddField(PASSWORD, TEXT_PASSWORD, u"Password", PASSWORD_CAPACITY, CTL_EDIT_MASKED);
        AddField(PASSWORD_AGAIN, TEXT_PASSWORD_AGAIN, u"PasswordVerify", PASSWORD_CAPACITY, CTL_EDIT_MASKED);
        u32 id = FIRST_RULE;
        for (const char16_t* name : {u"ErrorEmail", u"ErrorEmailVerify", u"ErrorPassword", u"ErrorPasswordVerify"})
            FrameCreate(frame, 0, id++, UiConditionProc, {}, name);
        FrameApplyForm(frame, u"ActCrEmail");
        CheckRules();
    }
    void Get(FrameArg a) { ReadFields(EMAIL, PASSWORD, a.Ref<LoginCredentials>()); }
    static constexpr UiMessage<CEmailPage> MESSAGES[] = {{ACT_PAGE_GET, &CEmailPage::Get}};

private:
    enum : u32 { EMAIL = 0, EMAIL_AGAIN = 2, PASSWORD = 4, PASSWORD_AGAIN = 6 };
    static constexpr u32 PASSWORD_CAPACITY = sizeof(LoginCredentials::password) / sizeof(char16_t);

    void ReadFields(u32 emailId, u32 passwordId, LoginCredentials& credentials) const {
        std::u16string address = CtlEditGetText(Child(emailId));
        std::erase(address, u' ');                // pasted text may contain spaces, but no address does
        StrCopyW(credentials.account, address.c_str(), std::size(credentials.account));
        CtlEditGetText(Child(passwordId), PASSWORD_CAPACITY, credentials.password);
    }
    // Shows for each rule whether the input follows it. Returns true if the page is complete.
    bool CheckRules() override {
        constexpr u32 minPasswordLength = 7, ruleTexts[] = {52, 129, 297, 53};
        LoginCredentials credentials, repeated;
        ReadFields(EMAIL, PASSWORD, credentials);
        ReadFields(EMAIL_AGAIN, PASSWORD_AGAIN, repeated);
        char16_t markedEmail[GcAccountNameSize];
        const bool isEmailValid = !GmNameValidateEmail(markedEmail, credentials.account, GcAccountNameSize, 0);
        const bool isEmailRepeated = isEmailValid && !StrCompareNW(credentials.account, repeated.account);
        const bool isPasswordLong = StrLenW(credentials.password) >= minPasswordLength;
        const bool isPasswordRepeated = isPasswordLong && !StrCompareNW(credentials.password, repeated.password);
        const bool isRuleMet[] = {isEmailValid, isEmailRepeated, isPasswordLong, isPasswordRepeated};
        for (u32 i = 0; i < std::size(isRuleMet); ++i)
            UiConditionSet(Child(FIRST_RULE + i), isRuleMet[i],
                           TextEncodeIdArgs(ruleTexts[i], {{TextNum1, minPasswordLength}}));
        return isEmailRepeated && isPasswordRepeated;
    }
};

class CAddressPage : public CInputPage {
public:
    void OnCreate(FrameArg) override {
        constexpr u32 explanationText = 44, countryText = 51;
        ActAddBanner(frame, ACT_BANNER_COOL | ACT_BANNER_SECOND);
        FrameSetFont(AddText(FIRST_EXPLANATION, TextEncodeId(explanationText), 0, u"AddressExplainText"),
                     UI_FONT_HEADING);
        GcDetails details;
        for (u32 id = 0; const Field& field : GetFields(details)) {
            AddField(id, field.label, field.name, u32(field.text.size()), CTL_EDIT_INPUT_METHODS);
            id += 2;
        }
        UiCountryListCreate(frame, 0, COUNTRY, u"CountryDroplist");
        AddText(COUNTRY + 1, TextEncodeId(countryText), CTL_TEXT_MIDDLE | CTL_TEXT_RIGHT, u"CountryText");
        FrameCreate(frame, 0, FIRST_RULE, UiConditionProc, {}, u"ErrorAddress");
        FrameApplyForm(frame, u"ActCrAddress");
        CheckRules();
    }

    void Get(FrameArg a) {
        GcDetails& details = a.Ref<GcDetails>();
        for (u32 id = 0; const Field& field : GetFields(details)) {
            CtlEditGetText(Child(id), u32(field.text.size()), field.text.data());
            id += 2;
        }
        StrCopyW(details.country, UiPlaceListGetName(Child(COUNTRY)).c_str(), std::size(details.country));
    }
    // Fills in the fields and selects the country.
    intptr_t Set(FrameArg a, FrameArg) {
        GcDetails details = a.Ref<const GcDetails>();
        for (u32 id = 0; const Field& field : GetFields(details)) {
            CtlEditSetText(Child(id), field.text.data());
            id += 2;
        }
        TArray<char16_t> countryName;
        for (s32 i = 0; i < Send(COUNTRY, CTL_DROP_LIST_GET_COUNT); ++i) {
            CtlDropListGetItemText(Child(COUNTRY), i, countryName);
            if (!StrCompareNIW(&countryName[0], details.country))
                Send(COUNTRY, CTL_DROP_LIST_SELECT, i);
        }
        return FrameNotifyParent(frame, CheckRules() ? ACT_PAGE_NOTIFY_COMPLETE : ACT_PAGE_NOTIFY_INCOMPLETE);
    }
    static constexpr UiMessage<CAddressPage> MESSAGES[] = {{ACT_PAGE_GET, &CAddressPage::Get},
                                                           {ACT_PAGE_SET, &CAddressPage::Set}};

private:
    enum : u32 { FIRST_NAME = 0, LAST_NAME = 2, CITY = 8, POSTAL_CODE = 10, COUNTRY = 12 };
    struct Field { u32 label; const char16_t* name; std::span<char16_t> text; };

    static std::array<Field, 6> GetFields(GcDetails& details) {
        return {{{45, u"NameFirst", details.firstName}, {46, u"NameLast", details.lastName},
                 {47, u"Address1", details.address1}, {48, u"Address2", details.address2},
                 {49, u"City", details.city}, {50, u"Postal", details.postalCode}}};
    }
    bool CheckRules() override {
        constexpr u32 ruleText = 43;
        const bool isComplete = HasText(FIRST_NAME) && HasText(LAST_NAME) && HasText(CITY) && HasText(POSTAL_CODE) &&
                                UiPlaceListGetCode(Child(COUNTRY)) != UI_PLACE_NONE;
        UiConditionSet(Child(FIRST_RULE), isComplete, TextEncodeId(ruleText));
        return isComplete;
    }
};

}  // namespace

void CActWindow::SetTitle(u32 childId, u32 text) {
    if (!Child(childId))
        FrameCreate(frame, CTL_TEXT_CENTRE | CTL_TEXT_MIDDLE, childId, UiTitleTextProc, {}, u"TopBarText");
    CtlTextSetText(Child(childId), TextEncodeId(text));
}

void CActWindow::Leave() {
    FrameEnable(frame, false);
    FrameAnimateAlpha(frame, FRAME_FADE_DESTROY, 1, 0, 0.25f);
    FrameNotifyParent(frame, ACT_NOTIFY_DONE);
}

void ActAddBanner(HFrame page, u32 flags) {
    FrameAddProc(page, UiArtPanelProc);
    FrameAddProc(page, BannerProc, flags);
}

intptr_t ActCrEmailProc(const FrameMsg& msg, FrameArg a, FrameArg b) { return UiDialog<CEmailPage>(msg, a, b); }
intptr_t ActCrAddressProc(const FrameMsg& msg, FrameArg a, FrameArg b) { return UiDialog<CAddressPage>(msg, a, b); }
