/*
 * Builds the two input pages for creating an account, the banner behind them, and the title and
 * exit of the account windows. Both pages share a base class that works by child ids: a change in
 * a field runs the page's CheckRules, which updates the displayed rules and whose result goes to
 * the parent as complete or incomplete. The parent fetches the input with ACT_PAGE_GET, which
 * copies the fields as they are without testing the rules. The address page can also be filled
 * from outside with ACT_PAGE_SET. The banner is a second procedure on the page's frame and gets
 * its look from flags.
 */
#include "Ui/Pregame/ActPage.h"
#include "Base/rtl/File.h"
#include "Base/rtl/Str.h"
#include "Engine/Controls/CtlDropList.h"
#include "Engine/Controls/CtlEdit.h"
#include "Engine/Graphics/GrTex.h"
#include "Game/Client/GmName.h"
#include "Game/Const/ConstColor.h"
#include "Net/Conn/GcEvent.h"
#include "Ui/Controls/UiNameCreator.h"
#include "Ui/Controls/UiPlaceList.h"
#include "Ui/Pregame/ActAccount.h"
#include "Ui/Pregame/ActCtlLogin.h"
#include "Ui/UiArt.h"
#include "Ui/UiCtl.h"
#include "Ui/UiMesh.h"

namespace {

// Returns the colours for a cool or a muted look. The two banner images have different colours, so each needs values of
// its own to look muted.
ColorTransform GetBannerColors(u32 flags) {
    const bool isSecond = flags & ACT_BANNER_SECOND, isMuted = flags & ACT_BANNER_MUTED;
    ColorTransform colors;
    // The cool hue wins if both flags are set, but the muted saturation below still applies.
    // ACT_BANNER_COOL | ACT_BANNER_MUTED on the first image thus gives a hue of -3 and a
    // saturation of 0.46, while the second image would only get the hue.
    if (flags & ACT_BANNER_COOL)
        colors.hue = -3;
    else if (isMuted)
        colors.hue = isSecond ? -2.5f : -1.6f;
    if (isMuted && !isSecond)
        colors.saturation = 0.46f;
    return colors;
}

// The tint is applied to the texture itself, so it must happen before the material is made from it
// and drawn. `msg.procFlags` contains the flags that ActAddBanner attached to this procedure.
void DrawBanner(const FrameMsg& msg, const FrameRect& client, u32 layer) {
    constexpr u32 fixedDetail = 0x10, singleLevel = 0x20, dynamic = 0x40;
    constexpr f32 height = 380, margin = 4;
    const u32 file = msg.procFlags & ACT_BANNER_SECOND ? ACT_FILE_BANNER_SECOND : ACT_FILE_BANNER;
    const HandlePtr<HGrTexture> texture(
        GrTextureCreateFromFile(FileIdToName(file), fixedDetail | singleLevel | dynamic));
    const ColorTransform colors = GetBannerColors(msg.procFlags);
    GrTextureAdjust(texture.get(), colors.brightness, colors.contrast, colors.hue, colors.saturation, colors.lightness);
    // The band hangs from the top edge and is cut at the bottom margin on a low page. With a
    // client top of 600 it reaches from 220 to 596. With a top of 300, 300 - 380 would be -80, so
    // it starts at 4 instead.
    const FrameRect rect = {margin, std::max(client.top - height, margin), client.right - margin, client.top - margin};
    FrameAddImageQuad(msg.frame, rect, UiMaterialFromTexture(texture.get()).get(), {1, 1}, {0, 0}, layer);
}

// Draws the image behind a page. Its colours depend on the flags.
intptr_t BannerProc(const FrameMsg& msg, FrameArg a, FrameArg b) {
    constexpr u32 layer = 1;
    // The page builds its content in layers, and the banner belongs to this one alone. The message
    // goes on to the default procedure in either case.
    if (msg.message == FRAME_MSG_CONTENT_BUILT && UiIsBuilding(a.Ref<FrameContentMsg>(), layer))
        DrawBanner(msg, a.Ref<FrameContentMsg>().client, layer);
    return FrameDefaultProc(msg, a, b);
}

// A page with input fields. They have even child ids, and each field's label has the next id. Below them are the rules
// that the input must follow, with their own ids from FIRST_RULE. A click on a rule focuses its field.
class CInputPage : public CUiPage {
public:
    void OnEnable(bool enabled) override { EnableChildren(enabled); }
    void OnChildNotify(const FrameNotify& notify) override {
        const bool isRule = notify.childId >= FIRST_RULE && notify.childId < FIRST_EXPLANATION;
        // Labels have odd ids, so this test leaves them out, and the upper limit leaves out the
        // rules and explanations.
        const bool isField = notify.childId < FIRST_RULE && notify.childId % 2 == 0;
        if (isRule && notify.code == FRAME_NOTIFY_MOUSE_DOWN)
            FrameSetFocus(Child(2 * (notify.childId - FIRST_RULE)));
        else if (isField && notify.code == CTL_EDIT_NOTIFY_CHANGED)
            FrameNotifyParent(frame, CheckRules() ? ACT_PAGE_NOTIFY_COMPLETE : ACT_PAGE_NOTIFY_INCOMPLETE);
    }
    void OnShow(bool shown) override {
        if (shown)
            FrameSetFocus(Child(0));
    }

protected:
    // Field and label ids must stay below 20, and a page can have at most ten rules, or
    // OnChildNotify would confuse the groups.
    static constexpr u32 FIRST_RULE = 20, FIRST_EXPLANATION = 30;
    ~CInputPage() = default;
    // Updates the displayed rules as well as returning whether the page is complete, so it must
    // run after the fields and rules have been created.
    virtual bool CheckRules() = 0;

    // `capacity` is the size of the array into which the text will later be copied. The label
    // takes the id after the field, so `id` must be even.
    void AddField(u32 id, u32 label, const std::u16string& name, u32 capacity, u32 style = 0) {
        AddText(id + 1, TextEncodeId(label), CTL_TEXT_MIDDLE | CTL_TEXT_RIGHT, (name + u"Text").c_str());
        AddEdit(id, capacity, style, (name + u"Edit").c_str());
    }
    bool HasText(u32 id) const { return Send(id, CTL_EDIT_GET_LENGTH); }
};

class CEmailPage : public CInputPage {
public:
    static constexpr UiBase BASE = UI_DIALOG;
    static constexpr auto Messages() { return UiMessages{On<&CEmailPage::Get>(ACT_PAGE_GET)}; }

    void OnCreate(FrameArg) override {
        enum : u32 {
            // The numbers count on from 54, so the e-mail labels are 55 and 56 and the label for
            // the repeated password is 57. The password label breaks the sequence.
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
        // The order of these names must match the fields' order and the arrays in CheckRules,
        // since the three are connected only by index.
        u32 id = FIRST_RULE;
        for (const char16_t* name : {u"ErrorEmail", u"ErrorEmailVerify", u"ErrorPassword", u"ErrorPasswordVerify"})
            FrameCreate(frame, 0, id++, UiConditionProc, {}, name);
        FrameApplyForm(frame, u"ActCrEmail");
        // Gives the rules their first text and state. The result is dropped, so the parent hears
        // nothing until the first change.
        CheckRules();
    }
    void Get(LoginCredentials& credentials) { ReadFields(EMAIL, PASSWORD, credentials); }

private:
    enum : u32 { EMAIL = 0, EMAIL_AGAIN = 2, PASSWORD = 4, PASSWORD_AGAIN = 6 };
    static constexpr u32 PASSWORD_CAPACITY = sizeof(LoginCredentials::password) / sizeof(char16_t);

    // Both the first and the repeated input are read through here, so a space in just one of the
    // addresses doesn't make them differ. Spaces in a password are kept.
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
        // The validation returns zero for a valid address. It needs a buffer for its other result,
        // which isn't used here.
        const bool isEmailValid = !GmNameValidateEmail(markedEmail, credentials.account, GcAccountNameSize, 0);
        // A repetition counts only if the first input is valid. Otherwise two empty fields would
        // match and show a fulfilled rule. Likewise, "abc" entered twice as the password fails
        // both password rules, because 3 is less than 7.
        const bool isEmailRepeated = isEmailValid && !StrCompareNW(credentials.account, repeated.account);
        const bool isPasswordLong = StrLenW(credentials.password) >= minPasswordLength;
        const bool isPasswordRepeated = isPasswordLong && !StrCompareNW(credentials.password, repeated.password);
        const bool isRuleMet[] = {isEmailValid, isEmailRepeated, isPasswordLong, isPasswordRepeated};
        for (u32 i = 0; i < std::size(isRuleMet); ++i)
            UiConditionSet(Child(FIRST_RULE + i), isRuleMet[i],
                           TextEncodeIdArgs(ruleTexts[i], {{TextNum1, minPasswordLength}}));
        // These two include the other two conditions, so together they stand for all four rules.
        return isEmailRepeated && isPasswordRepeated;
    }
};

class CAddressPage : public CInputPage {
public:
    static constexpr UiBase BASE = UI_DIALOG;
    static constexpr auto Messages() {
        return UiMessages{
            On<&CAddressPage::Get>(ACT_PAGE_GET), On<&CAddressPage::Set>(ACT_PAGE_SET),
        };
    }

    void OnCreate(FrameArg) override {
        constexpr u32 explanationText = 44, countryText = 51;
        ActAddBanner(frame, ACT_BANNER_COOL | ACT_BANNER_SECOND);
        FrameSetFont(AddText(FIRST_EXPLANATION, TextEncodeId(explanationText), 0, u"AddressExplainText"),
                     UI_FONT_HEADING);
        GcDetails details;                            // only for the sizes of the fields
        // The spans have the sizes of the arrays in GcDetails, so the limit of an edit field
        // follows the array that receives its text.
        for (const Field& field : GetFields(details))
            AddField(field.id, field.label, field.name, u32(field.text.size()), CTL_EDIT_INPUT_METHODS);
        UiCountryListCreate(frame, 0, COUNTRY, u"CountryDroplist");
        AddText(COUNTRY + 1, TextEncodeId(countryText), CTL_TEXT_MIDDLE | CTL_TEXT_RIGHT, u"CountryText");
        FrameCreate(frame, 0, FIRST_RULE, UiConditionProc, {}, u"ErrorAddress");
        FrameApplyForm(frame, u"ActCrAddress");
        CheckRules();
    }

    // The spans point into the caller's structure, so the edit fields write straight into it. The
    // country is stored by its name, which is also what Set looks for.
    void Get(GcDetails& details) {
        for (const Field& field : GetFields(details))
            CtlEditGetText(Child(field.id), u32(field.text.size()), field.text.data());
        StrCopyW(details.country, UiPlaceListGetName(Child(COUNTRY)).c_str(), std::size(details.country));
    }
    // Fills in the fields and selects the country.
    void Set(const GcDetails& newDetails) {
        // GetFields hands out writable spans and can't take a const object, hence the copy.
        GcDetails details = newDetails;
        for (const Field& field : GetFields(details))
            CtlEditSetText(Child(field.id), field.text.data());
        SelectCountry(details.country);
        // Reports once after the last field and the country are set, so that the parent gets the
        // state of the whole page.
        FrameNotifyParent(frame, CheckRules() ? ACT_PAGE_NOTIFY_COMPLETE : ACT_PAGE_NOTIFY_INCOMPLETE);
    }

private:
    enum : u32 {
        FIRST_NAME = 0, LAST_NAME = 2, ADDRESS_1 = 4, ADDRESS_2 = 6, CITY = 8, POSTAL_CODE = 10, COUNTRY = 12,
    };
    struct Field {
        u32 id, label;
        const char16_t* name;
        std::span<char16_t> text;                 // in the caller's GcDetails
    };

    // Creating, reading and filling the page all go through this table, so a text field added here
    // takes part in all three. The result must not outlive `details`.
    static std::array<Field, 6> GetFields(GcDetails& details) {
        return {{{FIRST_NAME, 45, u"NameFirst", details.firstName}, {LAST_NAME, 46, u"NameLast", details.lastName},
                 {ADDRESS_1, 47, u"Address1", details.address1}, {ADDRESS_2, 48, u"Address2", details.address2},
                 {CITY, 49, u"City", details.city}, {POSTAL_CODE, 50, u"Postal", details.postalCode}}};
    }
    // If no item has this name, the selection stays as it was.
    void SelectCountry(const char16_t* name) {
        TArray<char16_t> itemText;
        for (s32 i = 0; i < Send(COUNTRY, CTL_DROP_LIST_GET_COUNT); ++i) {
            CtlDropListGetItemText(Child(COUNTRY), i, itemText);
            if (!StrCompareNIW(&itemText[0], name))
                Send(COUNTRY, CTL_DROP_LIST_SELECT, i);
        }
    }
    bool CheckRules() override {
        constexpr u32 ruleText = 43;
        // The two address lines aren't required, so a page with both of them empty can be
        // complete. The country list must have a real selection.
        const bool isComplete = HasText(FIRST_NAME) && HasText(LAST_NAME) && HasText(CITY) && HasText(POSTAL_CODE) &&
                                UiPlaceListGetCode(Child(COUNTRY)) != UI_PLACE_NONE;
        UiConditionSet(Child(FIRST_RULE), isComplete, TextEncodeId(ruleText));
        return isComplete;
    }
};

}  // namespace

// The title is created on the first call. Later calls with the same id just replace its text.
void CActWindow::SetTitle(u32 childId, u32 text) {
    if (!Child(childId))
        FrameCreate(frame, CTL_TEXT_CENTRE | CTL_TEXT_MIDDLE, childId, UiTitleTextProc, {}, u"TopBarText");
    CtlTextSetText(Child(childId), TextEncodeId(text));
}

void CActWindow::Leave() {
    // Disabled first, so that the player can't press a button again while the window fades. The
    // parent is notified as soon as the fade has been started, not at its end.
    FrameEnable(frame, false);
    FrameAnimateAlpha(frame, FRAME_FADE_DESTROY, 1, 0, 0.25f);
    FrameNotifyParent(frame, ACT_NOTIFY_DONE);
}

void ActAddBanner(HFrame page, u32 flags) {
    FrameAddProc(page, UiArtPanelProc);
    // BannerProc finds these flags in `msg.procFlags` whenever it draws.
    FrameAddProc(page, BannerProc, flags);
}

intptr_t ActCrEmailProc(const FrameMsg& msg, FrameArg a, FrameArg b) { return UiCtlInstance<CEmailPage>(msg, a, b); }
intptr_t ActCrAddressProc(const FrameMsg& msg, FrameArg a, FrameArg b) {
    return UiCtlInstance<CAddressPage>(msg, a, b);
}
