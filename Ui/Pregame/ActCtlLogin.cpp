/*
 * Provides the login form, with boxes for the account name, the password and a character, and a
 * function that shows login errors. Other windows reach the form through messages that are mapped
 * to methods, and hear of edits through a notification that says whether name and password are
 * filled in. The name box wraps the edit box: it shows a regional ending after names without an at
 * sign, and adds it when the name is read. That ending has to be worked out again whenever the
 * text, the language or the operator changes.
 */
#include "Ui/Pregame/ActCtlLogin.h"
#include "Base/Platform/Pr.h"
#include "Base/rtl/Str.h"
#include "Engine/Controls/CtlBtn.h"
#include "Engine/Controls/CtlEdit.h"
#include "Engine/Controls/CtlText.h"
#include "Engine/Controls/CtlTextMl.h"
#include "Engine/Text/Text.h"
#include "Game/Client/GmName.h"
#include "Game/Client/Lang.h"
#include "Net/Conn/GcAccount.h"
#include "Net/Conn/GcAuth.h"
#include "Ui/UiApi.h"
#include "Ui/UiCtl.h"
#include "Ui/UiError.h"
#include "Ui/UiPage.h"

namespace {

// The edit box for the account's name. If the name has no at sign, the box shows the ending for the player's region
// after it, such as "@ombrix".
class CAccountField : public CUiCtl {
public:
    static constexpr UiBase BASE = {UiEditBoxClass};
    void OnCreate(FrameArg) override {
        FrameSendMessage(frame, CTL_EDIT_SET_MAX_LENGTH, std::size(LoginCredentials().account));
        UpdateRegionEnding();
    }
    void OnLanguageChanged(const FrameLanguageMsg&) override { UpdateRegionEnding(); }
    void OnNotifyPreRoute(const FrameNotify& notify, intptr_t&) override {
        if (notify.code == CTL_EDIT_NOTIFY_CHANGED) {
            MarkInvalidCharacters();
            UpdateRegionEnding();
        }
    }
    // Puts the ending 4 units after the typed text. In a box 200 wide, text of 150 gives the
    // ending a left edge of 154 and a width of 46; text of 210 would make the width negative, so
    // it is held at 0.
    void OnLayoutChildren(const FrameClientSizeMsg& client) override {
        constexpr f32 gap = 4;
        if (HFrame ending = FrameGetChild(frame, CHILD_ENDING)) {
            const f32 left = CtlTextWidth(frame, CtlEditGetText(frame)) + gap;
            FrameSetRect(ending, {left, 0}, {std::max(client.width - left, 0.f), client.height});
        }
    }

    // Gets the name with its ending.
    void Get(char16_t (&fullName)[64]) {
        std::u16string typed = CtlEditGetText(frame);
        std::erase(typed, u' ');                      // pasted text may contain spaces, but no name does
        StrCopyW(fullName, typed.c_str(), std::size(fullName));
        // If the ending is @ombrix, a typed my name becomes myname@ombrix. The ending is the one
        // that UpdateRegionEnding found last, so that method has to run after every change of the
        // text.
        if (m_regionEnding)
            StrAppendW(fullName, m_regionEnding, std::size(fullName));
    }
    void SetOperator(ActOperator newOperator) {
        ASSERT(newOperator <= ACT_OPERATOR_TWO);
        m_operator = newOperator;
        UpdateRegionEnding();
    }
    // Shows the ending after the typed name, unless the name is complete or the region has none.
    void UpdateRegionEnding() {
        // Get appends whatever this member holds, so it must be null as soon as the text has an at
        // sign; otherwise a complete name would get a second ending.
        m_regionEnding = CtlEditGetText(frame).find(u'@') == std::u16string::npos ? FindRegionEnding() : nullptr;
        HFrame ending = FrameGetChild(frame, CHILD_ENDING);
        if (!m_regionEnding) {
            if (ending)
                FrameDestroy(ending);
            return;
        }
        if (!ending) {
            constexpr GrColor translucentWhite = 0x60FFFFFF;
            ending = FrameCreate(frame, CTL_TEXT_MIDDLE, CHILD_ENDING, CtlTextProc);
            CtlTextSetColor(ending, translucentWhite);
        }
        CtlTextSetLiteral(ending, m_regionEnding);
        // Needed even if the ending is the same as before, because its position depends on the
        // width of the typed text.
        FrameInvalidateLayout(frame);
    }

private:
    static constexpr u32 CHILD_ENDING = 0;

    // Returns the ending for names without an at sign, or null. The operator, the language or the territory decides.
    const char16_t* FindRegionEnding() const {
        constexpr const char16_t *korea = u"@ombrix", *taiwan = u"@ombrixtaiwan", *japan = u"@ombrixjapan";
        // The first match wins: an operator overrides the language, and the language overrides the
        // territory. Korean text in REGION_JAPAN gives @ombrix; a language other than the three
        // listed leaves the choice to the territory.
        if (m_operator != ACT_OPERATOR_NONE)
            return m_operator == ACT_OPERATOR_ONE ? u"@lirun-one" : u"@lirun-two";
        switch (TextGetLanguage()) {
        case TextKorean: return korea;
        case TextChineseTraditional: return taiwan;
        case TextJapanese: return japan;
        }
        s32 territory;
        GcGetAuthHello(&territory);
        switch (territory) {
        case REGION_KOREA: return korea;
        case REGION_TAIWAN: return taiwan;
        case REGION_JAPAN: return japan;
        default: return nullptr;
        }
    }

    void MarkInvalidCharacters() {
        const std::u16string text = CtlEditGetText(frame);
        // Holds one entry per character, 1 where it is not allowed in an account name: three
        // characters with a bad one in the middle give 0, 1, 0. The characters are marked, not
        // removed.
        std::vector<u32> isInvalid;
        for (char16_t character : text)
            isInvalid.push_back(!GmNameCharAllowed(character, GM_NAME_ACCOUNT));
        const CtlEditMarks marks = {u32(isInvalid.size()), isInvalid.data()};
        FrameSendMessage(frame, CTL_EDIT_SET_MARKS, &marks);
    }

    ActOperator m_operator = ACT_OPERATOR_NONE;
    const char16_t* m_regionEnding = nullptr;
};

intptr_t AccountFieldProc(const FrameMsg& msg, FrameArg a, FrameArg b) {
    // The message is handled first so that UpdateRegionEnding sees the new text. This covers the
    // prefilled name and Clear, both of which set the text from code.
    const intptr_t result = UiCtlInstance<CAccountField>(msg, a, b);
    if (msg.message == CTL_EDIT_SET_TEXT)         // the edit box only notifies about changes by the player
        UiCall(msg.frame, &CAccountField::UpdateRegionEnding);
    return result;
}

class CLoginFields : public CUiPage {
public:
    static constexpr auto Messages() {
        return UiMessages{
            On<&CLoginFields::Get>(ACT_LOGIN_GET), On<&CLoginFields::Clear>(ACT_LOGIN_CLEAR),
            On<&CLoginFields::ClearPassword>(ACT_LOGIN_CLEAR_PASSWORD),
            On<&CLoginFields::IsComplete>(ACT_LOGIN_IS_COMPLETE),
            On<&CLoginFields::FocusAccount>(ACT_LOGIN_FOCUS_ACCOUNT),
            On<&CLoginFields::FocusFirstEmpty>(ACT_LOGIN_FOCUS), On<&CLoginFields::SetOperator>(ACT_LOGIN_SET_OPERATOR),
        };
    }

    void OnCreate(FrameArg param) override {
        ASSERT(param);
        const auto& prefill = param.Ref<const ActLoginPrefill>();
        enum : u32 {
            TEXT_ACCOUNT = 171, TEXT_PASSWORD = 172, TEXT_CHARACTER = 89049, TEXT_CHARACTER_HINT = 89050,
            TEXT_REMEMBER = 89051,
        };

        CreateLabel(CHILD_ACCOUNT_LABEL, TEXT_ACCOUNT, u"TxtAccount");
        FrameCreate(frame, 0, CHILD_ACCOUNT, AccountFieldProc, {}, u"EditAccount");
        CtlEditSetText(Child(CHILD_ACCOUNT), prefill.account);
        if (!FrameTestStyle(frame, ACT_LOGIN_NO_REMEMBER)) {
            HFrame checkBox = FrameCreate(frame, CTL_BTN_CHECK, CHILD_REMEMBER, UiCtlBtnProc,
                                          TextEncodeId(TEXT_REMEMBER), u"BtnRemember");
            FrameSendMessage(checkBox, CTL_BTN_SET_CHECKED, PrGetFlag(PrFlagEmailAddress));
        }
        CreateLabel(CHILD_PASSWORD_LABEL, TEXT_PASSWORD, u"TxtPassword");
        HFrame password = FrameCreate(frame, CTL_EDIT_MASKED, CHILD_PASSWORD, UiEditBoxClass, {}, u"EditPassword");
        FrameSendMessage(password, CTL_EDIT_SET_MAX_LENGTH, PASSWORD_CAPACITY);
        CreateLabel(CHILD_CHARACTER_LABEL, TEXT_CHARACTER, u"TxtSecurityTitle");
        FrameCreate(frame, CTL_TEXT_MIDDLE, CHILD_CHARACTER_HINT, CtlTextMlProc, TextEncodeId(TEXT_CHARACTER_HINT),
                    u"TxtSecurityDesc");
        HFrame character = FrameCreate(frame, CTL_EDIT_INPUT_METHODS | CTL_EDIT_SELECT_ON_FOCUS, CHILD_CHARACTER,
                                       UiEditBoxClass, {}, u"EditSecurity");
        FrameSendMessage(character, CTL_EDIT_SET_MAX_LENGTH, std::size(LoginCredentials().character));
        CtlEditSetText(character, prefill.character);

        // EnableFields has to come before FocusFirstEmpty, which looks at whether the account box
        // is enabled. With a fixed account, the focus then goes to the password even if the name
        // is empty.
        EnableFields(true);
        UiIgnoreMouse(frame);
        FrameApplyForm(frame, u"ActCtlLogin");
        FocusFirstEmpty();
    }

    void OnEnable(bool enabled) override {
        EnableFields(enabled);
        if (enabled)
            FocusFirstEmpty();
    }

    void OnChildNotify(const FrameNotify& notify) override {
        switch (notify.childId) {
        case CHILD_ACCOUNT:
        case CHILD_PASSWORD:
            if (notify.code == CTL_EDIT_NOTIFY_CHANGED)
                NotifyChanged();
            break;
        case CHILD_REMEMBER:
            if (notify.code == CTL_BTN_NOTIFY_CHECKED || notify.code == CTL_BTN_NOTIFY_UNCHECKED)
                PrSetFlag(PrFlagEmailAddress, notify.code == CTL_BTN_NOTIFY_CHECKED);
            break;
        case CHILD_CHARACTER_HINT: {
            constexpr u32 explanationUrl = 15;
            if (notify.code == CTL_TEXT_ML_NOTIFY_CLICK)
                UiApiOpenUrl(explanationUrl);
            break;
        }
        }
    }

    void Get(LoginCredentials& credentials) {
        UiCall(Child(CHILD_ACCOUNT), &CAccountField::Get, credentials.account);
        char16_t password[PASSWORD_CAPACITY];
        CtlEditGetText(Child(CHILD_PASSWORD), PASSWORD_CAPACITY, password);
        // Reports the length of the password as typed, before StrCopyW fits it into
        // credentials.password. After 300 typed characters, 300 is reported even if fewer are
        // sent. The larger local copy is wiped afterwards.
        GcSetPasswordLength(u32(StrLenW(password)));
        StrCopyW(credentials.password, password, std::size(credentials.password));
        explicit_bzero(password, sizeof password);
        CtlEditGetText(Child(CHILD_CHARACTER), std::size(credentials.character), credentials.character);
    }
    // The account goes first, so that the one notification, sent by ClearPassword, already reports
    // both boxes as empty. The character stays as it is.
    void Clear() {
        CtlEditSetText(Child(CHILD_ACCOUNT), u"");
        FrameSetFocus(Child(CHILD_ACCOUNT));
        ClearPassword();
    }
    // Text set from code causes no change notification by the edit box, so the parent has to be
    // told here.
    void ClearPassword() {
        CtlEditSetText(Child(CHILD_PASSWORD), u"");
        NotifyChanged();
    }
    // Serves the message, where b is handed to CtlAnswer, and also NotifyChanged, which passes
    // empty arguments and uses the returned value. The character is not required.
    intptr_t IsComplete(FrameArg, FrameArg b) {
        return CtlAnswer(b, HasText(CHILD_ACCOUNT) && HasText(CHILD_PASSWORD));
    }
    void FocusAccount() { FrameSetFocus(Child(CHILD_ACCOUNT)); }
    // If both boxes have text, the focus goes to the password; the character box is never chosen.
    void FocusFirstEmpty() {
        const bool skipsAccount = HasText(CHILD_ACCOUNT) || !FrameIsEnabled(Child(CHILD_ACCOUNT));
        FrameSetFocus(Child(skipsAccount ? CHILD_PASSWORD : CHILD_ACCOUNT));
    }
    void SetOperator(ActOperator newOperator) {
        UiCall(Child(CHILD_ACCOUNT), &CAccountField::SetOperator, newOperator);
    }

private:
    enum : u32 {
        CHILD_ACCOUNT_LABEL, CHILD_ACCOUNT, CHILD_REMEMBER, CHILD_PASSWORD_LABEL, CHILD_PASSWORD, CHILD_CHARACTER_LABEL,
        CHILD_CHARACTER_HINT, CHILD_CHARACTER,
    };
    static constexpr u32 PASSWORD_CAPACITY = 404;    // more can be typed than is sent

    bool HasText(u32 id) const { return Send(id, CTL_EDIT_GET_LENGTH) != 0; }
    void NotifyChanged() { FrameNotifyParent(frame, ACT_LOGIN_NOTIFY_CHANGED, IsComplete({}, {})); }
    void CreateLabel(u32 id, u32 text, const char16_t* name) {
        constexpr u32 headerFont = 8;
        FrameSetFont(AddText(id, TextEncodeId(text), CTL_TEXT_MIDDLE, name), headerFont);
    }
    // The fixed styles win over the parameter: a fixed account or character stays disabled when
    // the form is enabled again.
    void EnableFields(bool enable) {
        Enable(CHILD_ACCOUNT, enable && !FrameTestStyle(frame, ACT_LOGIN_FIXED_ACCOUNT));
        Enable(CHILD_PASSWORD, enable);
        Enable(CHILD_CHARACTER, enable && !FrameTestStyle(frame, ACT_LOGIN_FIXED_CHARACTER));
    }
};

}  // namespace

intptr_t ActCtlLoginProc(const FrameMsg& msg, FrameArg a, FrameArg b) {
    // If the player can edit the account name, this is the login screen. Escape has nothing to cancel there, so the
    // field keeps the focus.
    if (msg.message == FRAME_MSG_CHILD_NOTIFY && a.Ref<const FrameNotify>().code == CTL_EDIT_NOTIFY_ESCAPE &&
        !FrameTestStyle(msg.frame, ACT_LOGIN_FIXED_ACCOUNT))
        return 1;
    return UiCtlInstance<CLoginFields>(msg, a, b);
}

// Some errors need an explanation that differs from the usual one: the player has to use the website.
void ActLoginShowError(HFrame dialog, u32 childId, GcLoginResult login, bool needsWebsite) {
    constexpr u32 regionIsBlocked = 8, cannotLogInHere = 3039, logInOnWebsite = 247;
    // The blocked region is tested before the result can be replaced: result 8 with needsWebsite
    // set resets the account and is then shown as 247.
    if (login.result == regionIsBlocked)
        GcResetAccount();
    // The parameter is a copy, so the caller keeps the original result.
    if (needsWebsite || login.result == cannotLogInHere)
        login.result = logInOnWebsite;
    UiErrorSetText(dialog, childId, GcEventLogin, login);
}
