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

intptr_t BannerProc(const FrameMsg& msg, FrameArg a, FrameArg b) {
    if (msg.message == FRAME_MSG_CONTENT_BUILT && UiIsBuilding(a.Ref<FrameContentMsg>(), 1)) {
        constexpr u32 changeable = 0x70;
        constexpr f32 height = 380, margin = 4;
        const bool isSecond = msg.procFlags & ACT_BANNER_SECOND, isMuted = msg.procFlags & ACT_BANNER_MUTED;
        const f32 hue = msg.procFlags & ACT_BANNER_COOL ? -3 : !isMuted ? 0 : isSecond ? -2.5f : -1.6f;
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

// Fields have even child ids, and their labels the next one.
class CForm : public CUiPage {
public:
    void OnEnable(bool enabled) override { EnableChildren(enabled); }
    void OnChildNotify(const FrameNotify& notify) override {
        if (notify.childId >= FIRST_RULE && notify.childId < FIRST_TEXT && notify.code == FRAME_NOTIFY_MOUSE_DOWN)
            FrameSetFocus(Child(2 * (notify.childId - FIRST_RULE)));
        else if (notify.childId < FIRST_RULE && notify.childId % 2 == 0 && notify.code == CTL_EDIT_NOTIFY_CHANGED)
            FrameNotifyParent(frame, Check() ? ACT_PAGE_NOTIFY_COMPLETE : ACT_PAGE_NOTIFY_INCOMPLETE);
    }
    void OnShow(bool shown) override {
        if (shown)
            FrameSetFocus(Child(0));
    }

protected:
    static constexpr u32 FIRST_RULE = 20, FIRST_TEXT = 30;
    ~CForm() = default;
    virtual bool Check() = 0;

    void AddField(u32 id, u32 label, const std::u16string& name, u32 capacity, u32 style = 0) {
        AddText(id + 1, TextEncodeId(label), CTL_TEXT_MIDDLE | CTL_TEXT_RIGHT, (name + u"Text").c_str());
        AddEdit(id, capacity, style, (name + u"Edit").c_str());
    }
    bool IsFilled(u32 id) const { return Send(id, CTL_EDIT_GET_LENGTH); }
};

class CEmail : public CForm {
public:
    void OnCreate(FrameArg) override {
        enum : u32 {
            POLICY = 54, EMAIL_LABEL, EMAIL_AGAIN_LABEL, PASSWORD_AGAIN_LABEL, PASSWORD_LABEL = 172, WHY = 31429,
        };
        ActAddBanner(frame, ACT_BANNER_COOL);
        FrameSetFont(AddText(FIRST_TEXT, TextEncodeId(POLICY), 0, u"EmailPolicyText"), UI_FONT_HEADING);
        AddText(FIRST_TEXT + 1, TextEncodeId(WHY), 0, u"EmailExplain");
        AddField(EMAIL, EMAIL_LABEL, u"Email", GcAccountNameSize);
        AddField(EMAIL_AGAIN, EMAIL_AGAIN_LABEL, u"EmailVerify", GcAccountNameSize);
        AddField(PASSWORD, PASSWORD_LABEL, u"Password", PASSWORD_SIZE, CTL_EDIT_MASKED);
        AddField(PASSWORD_AGAIN, PASSWORD_AGAIN_LABEL, u"PasswordVerify", PASSWORD_SIZE, CTL_EDIT_MASKED);
        u32 id = FIRST_RULE;
        for (const char16_t* name : {u"ErrorEmail", u"ErrorEmailVerify", u"ErrorPassword", u"ErrorPasswordVerify"})
            FrameCreate(frame, 0, id++, UiConditionProc, {}, name);
        FrameApplyForm(frame, u"ActCrEmail");
        Check();
    }
    void Get(FrameArg a) { Read(EMAIL, PASSWORD, a.Ref<LoginCredentials>()); }
    static constexpr UiMessage<CEmail> MESSAGES[] = {{ACT_PAGE_GET, &CEmail::Get}};

private:
    enum : u32 { EMAIL = 0, EMAIL_AGAIN = 2, PASSWORD = 4, PASSWORD_AGAIN = 6 };
    static constexpr u32 PASSWORD_SIZE = sizeof(LoginCredentials::password) / sizeof(char16_t);

    void Read(u32 email, u32 password, LoginCredentials& out) const {
        std::u16string address = CtlEditGetText(Child(email));
        std::erase(address, u' ');                // no address has any, but what is pasted
        StrCopyW(out.account, address.c_str(), std::size(out.account));
        CtlEditGetText(Child(password), PASSWORD_SIZE, out.password);
    }
    bool Check() override {
        constexpr u32 shortest = 7, texts[] = {52, 129, 297, 53};
        LoginCredentials first, again;
        Read(EMAIL, PASSWORD, first);
        Read(EMAIL_AGAIN, PASSWORD_AGAIN, again);
        char16_t marked[GcAccountNameSize];
        const bool isAddress = !GmNameValidateEmail(marked, first.account, GcAccountNameSize, 0);
        const bool isLong = StrLenW(first.password) >= shortest;
        const bool rules[] = {isAddress, isAddress && !StrCompareNW(first.account, again.account), isLong,
                              isLong && !StrCompareNW(first.password, again.password)};
        for (u32 i = 0; i < std::size(rules); ++i)
            UiConditionSet(Child(FIRST_RULE + i), rules[i], TextEncodeIdArgs(texts[i], {{TextNum1, shortest}}));
        return rules[1] && rules[3];
    }
};

class CAddress : public CForm {
public:
    void OnCreate(FrameArg) override {
        constexpr u32 why = 44, country = 51;
        ActAddBanner(frame, ACT_BANNER_COOL | ACT_BANNER_SECOND);
        FrameSetFont(AddText(FIRST_TEXT, TextEncodeId(why), 0, u"AddressExplainText"), UI_FONT_HEADING);
        GcDetails details;
        for (u32 id = 0; const Field& field : Fields(details)) {
            AddField(id, field.label, field.name, u32(field.text.size()), CTL_EDIT_INPUT_METHODS);
            id += 2;
        }
        UiCountryListCreate(frame, 0, COUNTRY, u"CountryDroplist");
        AddText(COUNTRY + 1, TextEncodeId(country), CTL_TEXT_MIDDLE | CTL_TEXT_RIGHT, u"CountryText");
        FrameCreate(frame, 0, FIRST_RULE, UiConditionProc, {}, u"ErrorAddress");
        FrameApplyForm(frame, u"ActCrAddress");
        Check();
    }

    void Get(FrameArg a) {
        GcDetails& details = a.Ref<GcDetails>();
        for (u32 i = 0; const Field& field : Fields(details))
            CtlEditGetText(Child(2 * i++), u32(field.text.size()), field.text.data());
        StrCopyW(details.country, UiPlaceListGetName(Child(COUNTRY)).c_str(), std::size(details.country));
    }
    intptr_t Set(FrameArg a, FrameArg) {
        GcDetails details = a.Ref<const GcDetails>();
        for (u32 i = 0; const Field& field : Fields(details))
            CtlEditSetText(Child(2 * i++), field.text.data());
        TArray<char16_t> name;
        for (s32 i = 0; i < Send(COUNTRY, CTL_DROP_LIST_GET_COUNT); ++i)
            if (CtlDropListGetItemText(Child(COUNTRY), i, name); !StrCompareNIW(&name[0], details.country))
                Send(COUNTRY, CTL_DROP_LIST_SELECT, i);
        return FrameNotifyParent(frame, Check() ? ACT_PAGE_NOTIFY_COMPLETE : ACT_PAGE_NOTIFY_INCOMPLETE);
    }
    static constexpr UiMessage<CAddress> MESSAGES[] = {{ACT_PAGE_GET, &CAddress::Get}, {ACT_PAGE_SET, &CAddress::Set}};

private:
    enum : u32 { FIRST_NAME = 0, LAST_NAME = 2, CITY = 8, POSTAL_CODE = 10, COUNTRY = 12 };
    struct Field { u32 label; const char16_t* name; std::span<char16_t> text; };

    static std::array<Field, 6> Fields(GcDetails& d) {
        return {{{45, u"NameFirst", d.firstName}, {46, u"NameLast", d.lastName}, {47, u"Address1", d.address1},
                 {48, u"Address2", d.address2}, {49, u"City", d.city}, {50, u"Postal", d.postalCode}}};
    }
    bool Check() override {
        constexpr u32 rule = 43;
        const bool isComplete = IsFilled(FIRST_NAME) && IsFilled(LAST_NAME) && IsFilled(CITY) &&
                                IsFilled(POSTAL_CODE) && UiPlaceListGetCode(Child(COUNTRY)) != UI_PLACE_NONE;
        UiConditionSet(Child(FIRST_RULE), isComplete, TextEncodeId(rule));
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

void ActAddBanner(HFrame page, u32 bits) {
    FrameAddProc(page, UiArtPanelProc);
    FrameAddProc(page, BannerProc, bits);
}

intptr_t ActCrEmailProc(const FrameMsg& msg, FrameArg a, FrameArg b) { return UiDialog<CEmail>(msg, a, b); }
intptr_t ActCrAddressProc(const FrameMsg& msg, FrameArg a, FrameArg b) { return UiDialog<CAddress>(msg, a, b); }
