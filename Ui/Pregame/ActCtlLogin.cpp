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

enum : u32 { ACCOUNT_GET = 1080, ACCOUNT_SET_OPERATOR, ACCOUNT_CHANGED };      // to the account field

// The account's name. Names without an at sign belong to a region, whose ending is shown behind what is typed.
class CAccountField : public CUiCtl {
public:
    void OnCreate(FrameArg) override {
        FrameSendMessage(frame, CTL_EDIT_SET_MAX_LENGTH, std::size(LoginCredentials().account));
        UpdateEnding();
    }
    void OnLanguageChanged(const FrameLanguageMsg&) override { UpdateEnding(); }
    void OnNotifyPreRoute(const FrameNotify& notify, intptr_t&) override {
        if (notify.code == CTL_EDIT_NOTIFY_CHANGED) {
            MarkCharacters();
            UpdateEnding();
        }
    }
    void OnLayoutChildren(const FrameClientSizeMsg& client) override {
        constexpr f32 gap = 4;
        if (HFrame ending = FrameGetChild(frame, CHILD_ENDING)) {
            const f32 x = CtlTextWidth(frame, CtlEditGetText(frame)) + gap;
            FrameSetRect(ending, {x, 0}, {std::max(client.width - x, 0.f), client.height});
        }
    }

    intptr_t Get(FrameArg a, FrameArg) {
        char16_t(&out)[64] = a.Ref<char16_t[64]>();
        std::u16string name = CtlEditGetText(frame);
        std::erase(name, u' ');                       // no name has any, but what is pasted
        StrCopyW(out, name.c_str(), std::size(out));
        if (m_ending)
            StrAppendW(out, m_ending, std::size(out));
        return 0;
    }
    intptr_t SetOperator(FrameArg a, FrameArg) {
        m_operator = ActOperator(a.U32());
        ASSERT(m_operator <= ACT_OPERATOR_TWO);
        UpdateEnding();
        return 0;
    }
    intptr_t OnChanged(FrameArg, FrameArg) {
        UpdateEnding();
        return 0;
    }
    static constexpr UiMessage<CAccountField> MESSAGES[] = {{ACCOUNT_GET, &CAccountField::Get},
                                                            {ACCOUNT_SET_OPERATOR, &CAccountField::SetOperator},
                                                            {ACCOUNT_CHANGED, &CAccountField::OnChanged}};

private:
    static constexpr u32 CHILD_ENDING = 0;

    void UpdateEnding() {
        m_ending = CtlEditGetText(frame).find(u'@') == std::u16string::npos ? FindEnding() : nullptr;
        HFrame ending = FrameGetChild(frame, CHILD_ENDING);
        if (!m_ending) {
            if (ending)
                FrameDestroy(ending);
            return;
        }
        if (!ending) {
            constexpr GrColor faint = 0x60FFFFFF;
            ending = FrameCreate(frame, CTL_TEXT_MIDDLE, CHILD_ENDING, CtlTextProc);
            FrameSendMessage(ending, CTL_TEXT_SET_COLOR, &faint);
        }
        CtlTextSetLiteral(ending, m_ending);
        FrameInvalidateLayout(frame);
    }

    const char16_t* FindEnding() const {
        constexpr const char16_t *korea = u"@ombrix", *taiwan = u"@ombrixtaiwan", *japan = u"@ombrixjapan";
        if (m_operator != ACT_OPERATOR_NONE)
            return m_operator == ACT_OPERATOR_ONE ? u"@lirun-one" : u"@lirun-two";
        switch (TextGetLanguage()) {
        case TextKorean: return korea;
        case TextChineseTraditional: return taiwan;
        case TextJapanese: return japan;
        }
        s32 territory;
        GcGetAuthHello(&territory);
        return territory == REGION_KOREA    ? korea
               : territory == REGION_TAIWAN ? taiwan
               : territory == REGION_JAPAN  ? japan
                                            : nullptr;
    }

    void MarkCharacters() {
        const std::u16string text = CtlEditGetText(frame);
        std::vector<u32> marks;
        for (char16_t c : text)
            marks.push_back(!GmNameCharAllowed(c, GM_NAME_ACCOUNT));
        const CtlEditMarks list = {u32(marks.size()), marks.data()};
        FrameSendMessage(frame, CTL_EDIT_SET_MARKS, &list);
    }

    ActOperator m_operator = ACT_OPERATOR_NONE;
    const char16_t* m_ending = nullptr;
};

intptr_t AccountFieldProc(const FrameMsg& msg, FrameArg a, FrameArg b) {
    if (msg.message == FRAME_MSG_QUERY_BASE) {
        a.Ref<FrameProcQuery>().baseProc = UiEditBoxClass;
        return 0;
    }
    const intptr_t result = UiCtlInstance<CAccountField>(msg, a, b);
    if (msg.message == CTL_EDIT_SET_TEXT)
        FrameSendMessage(msg.frame, ACCOUNT_CHANGED);
    return result;
}

class CLogin : public CUiPage {
public:
    void OnCreate(FrameArg param) override {
        ASSERT(param);
        const auto& prefill = param.Ref<const ActLoginPrefill>();
        enum : u32 { ACCOUNT = 171, PASSWORD = 172, CHARACTER = 89049, CHARACTER_HINT = 89050, REMEMBER = 89051 };

        CreateLabel(CHILD_ACCOUNT_LABEL, ACCOUNT, u"TxtAccount");
        FrameCreate(frame, 0, CHILD_ACCOUNT, AccountFieldProc, {}, u"EditAccount");
        CtlEditSetText(Child(CHILD_ACCOUNT), prefill.account);
        if (!FrameTestStyle(frame, ACT_LOGIN_NO_REMEMBER)) {
            HFrame box = FrameCreate(frame, CTL_BTN_CHECK, CHILD_REMEMBER, UiCtlBtnProc, TextEncodeId(REMEMBER),
                                     u"BtnRemember");
            FrameSendMessage(box, CTL_BTN_SET_CHECKED, PrGetFlag(PrFlagEmailAddress));
        }
        CreateLabel(CHILD_PASSWORD_LABEL, PASSWORD, u"TxtPassword");
        HFrame password = FrameCreate(frame, CTL_EDIT_MASKED, CHILD_PASSWORD, UiEditBoxClass, {}, u"EditPassword");
        FrameSendMessage(password, CTL_EDIT_SET_MAX_LENGTH, PASSWORD_SIZE);
        CreateLabel(CHILD_CHARACTER_LABEL, CHARACTER, u"TxtSecurityTitle");
        FrameCreate(frame, CTL_TEXT_MIDDLE, CHILD_CHARACTER_HINT, CtlTextMlProc, TextEncodeId(CHARACTER_HINT),
                    u"TxtSecurityDesc");
        HFrame character = FrameCreate(frame, CTL_EDIT_INPUT_METHODS | CTL_EDIT_SELECT_ON_FOCUS, CHILD_CHARACTER,
                                       UiEditBoxClass, {}, u"EditSecurity");
        FrameSendMessage(character, CTL_EDIT_SET_MAX_LENGTH, std::size(LoginCredentials().character));
        CtlEditSetText(character, prefill.character);

        EnableFields(true);
        UiIgnoreMouse(frame);
        FrameApplyForm(frame, u"ActCtlLogin");
        Focus({}, {});
    }

    void OnEnable(bool enabled) override {
        EnableFields(enabled);
        if (enabled)
            Focus({}, {});
    }

    void OnChildNotify(const FrameNotify& notify) override {
        switch (notify.childId) {
        case CHILD_ACCOUNT:
        case CHILD_PASSWORD:
            if (notify.code == CTL_EDIT_NOTIFY_CHANGED)
                NotifyComplete();
            break;
        case CHILD_REMEMBER:
            if (notify.code == CTL_BTN_NOTIFY_CHECKED || notify.code == CTL_BTN_NOTIFY_UNCHECKED)
                PrSetFlag(PrFlagEmailAddress, notify.code == CTL_BTN_NOTIFY_CHECKED);
            break;
        case CHILD_CHARACTER_HINT: {
            constexpr u32 whatItIsFor = 15;
            if (notify.code == CTL_TEXT_ML_NOTIFY_CLICK)
                UiApiOpenUrl(whatItIsFor);
            break;
        }
        }
    }

    void Get(FrameArg a) {
        auto& out = a.Ref<LoginCredentials>();
        Send(CHILD_ACCOUNT, ACCOUNT_GET, &out.account);
        char16_t password[PASSWORD_SIZE];
        CtlEditGetText(Child(CHILD_PASSWORD), PASSWORD_SIZE, password);
        GcSetPasswordLength(u32(StrLenW(password)));
        StrCopyW(out.password, password, std::size(out.password));
        explicit_bzero(password, sizeof password);
        CtlEditGetText(Child(CHILD_CHARACTER), std::size(out.character), out.character);
    }
    void Clear() {
        CtlEditSetText(Child(CHILD_ACCOUNT), u"");
        FrameSetFocus(Child(CHILD_ACCOUNT));
        ClearPassword();
    }
    void ClearPassword() {
        CtlEditSetText(Child(CHILD_PASSWORD), u"");
        NotifyComplete();
    }
    intptr_t IsComplete(FrameArg, FrameArg b) {
        return CtlAnswer(b, HasText(CHILD_ACCOUNT) && HasText(CHILD_PASSWORD));
    }
    intptr_t FocusAccount(FrameArg, FrameArg) { return FrameSetFocus(Child(CHILD_ACCOUNT)); }
    intptr_t Focus(FrameArg, FrameArg) {
        const bool wantsPassword = HasText(CHILD_ACCOUNT) || !FrameIsEnabled(Child(CHILD_ACCOUNT));
        return FrameSetFocus(Child(wantsPassword ? CHILD_PASSWORD : CHILD_ACCOUNT));
    }
    intptr_t SetOperator(FrameArg a, FrameArg) {
        return Send(CHILD_ACCOUNT, ACCOUNT_SET_OPERATOR, a);
    }

    static constexpr UiMessage<CLogin> MESSAGES[] = {
        {ACT_LOGIN_GET, &CLogin::Get},
        {ACT_LOGIN_CLEAR, &CLogin::Clear},
        {ACT_LOGIN_CLEAR_PASSWORD, &CLogin::ClearPassword},
        {ACT_LOGIN_IS_COMPLETE, &CLogin::IsComplete},
        {ACT_LOGIN_FOCUS_ACCOUNT, &CLogin::FocusAccount},
        {ACT_LOGIN_FOCUS, &CLogin::Focus},
        {ACT_LOGIN_SET_OPERATOR, &CLogin::SetOperator},
    };

private:
    enum : u32 {
        CHILD_ACCOUNT_LABEL, CHILD_ACCOUNT, CHILD_REMEMBER, CHILD_PASSWORD_LABEL, CHILD_PASSWORD, CHILD_CHARACTER_LABEL,
        CHILD_CHARACTER_HINT, CHILD_CHARACTER,
    };
    static constexpr u32 PASSWORD_SIZE = 404;     // more can be typed than is used

    bool HasText(u32 id) const { return Send(id, CTL_EDIT_GET_LENGTH) != 0; }
    void NotifyComplete() { FrameNotifyParent(frame, ACT_LOGIN_NOTIFY_COMPLETE, IsComplete({}, {})); }
    void CreateLabel(u32 id, u32 text, const char16_t* name) {
        constexpr u32 header = 8;
        FrameSetFont(AddText(id, TextEncodeId(text), CTL_TEXT_MIDDLE, name), header);
    }
    void EnableFields(bool enable) {
        Enable(CHILD_ACCOUNT, enable && !FrameTestStyle(frame, ACT_LOGIN_FIXED_ACCOUNT));
        Enable(CHILD_PASSWORD, enable);
        Enable(CHILD_CHARACTER, enable && !FrameTestStyle(frame, ACT_LOGIN_FIXED_CHARACTER));
    }
};

}  // namespace

intptr_t ActCtlLoginProc(const FrameMsg& msg, FrameArg a, FrameArg b) {
    // Where an Escape leads nowhere, he goes on typing.
    if (msg.message == FRAME_MSG_CHILD_NOTIFY && a.Ref<const FrameNotify>().code == CTL_EDIT_NOTIFY_ESCAPE &&
        !FrameTestStyle(msg.frame, ACT_LOGIN_FIXED_ACCOUNT))
        return 1;
    return UiCtlInstance<CLogin>(msg, a, b);
}

void ActLoginShowError(HFrame dialog, u32 childId, GcLoginResult login, bool usesWebsite) {
    constexpr u32 blockedRegion = 8, needsAnotherWay = 3039, useTheWebsite = 247;
    if (login.result == blockedRegion)
        GcResetAccount();
    if (usesWebsite || login.result == needsAnotherWay)
        login.result = useTheWebsite;
    UiErrorSetText(dialog, childId, GcEventLogin, &login);
}
