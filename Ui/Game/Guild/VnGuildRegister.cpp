#include "Engine/Controls/CtlView.h"
#include "Game/Client/ChCliRequest.h"
#include "Game/Client/GmName.h"
#include "Game/Client/GuCli.h"
#include "Item/ItCli.h"
#include "Item/ItCliEvent.h"
#include "Ui/Controls/UiNameCreator.h"
#include "Ui/Game/Guild/VnGuild.h"
#include "Ui/Game/Item/GmGold.h"
#include "Ui/Game/Vendor/VnFrame.h"
#include "Ui/UiCtl.h"
#include "Ui/UiPage.h"

namespace {

enum Field : u32 { NAME, TAG, NAME_LABEL, TAG_LABEL };

// It hands on UI_NAME_NOTIFY_CHANGED.
class CForm : public CUiPage {
public:
    void OnCreate(FrameArg) override {
        FrameSetFocus(Add(NAME, UiNameCreatorProc, 0, u32(GM_NAME_GUILD)));
        Add(TAG, UiNameCreatorProc, 0, u32(GM_NAME_GUILD_TAG));
        UiStyleText(AddLine(NAME_LABEL, TextEncodeId(1025)), UI_FONT_LABEL, UI_COLOR_LABEL);
        UiStyleText(AddLine(TAG_LABEL, TextEncodeId(1026)), UI_FONT_LABEL, UI_COLOR_LABEL);
    }
    void OnChildNotify(const FrameNotify& notify) override {
        if (notify.childId <= TAG && notify.code == UI_NAME_NOTIFY_CHANGED)
            FrameNotifyParent(frame, UI_NAME_NOTIFY_CHANGED);
    }

private:
    void Arrange(UiPlacer& placer) override {
        for (u32 id : {NAME_LABEL, NAME, TAG_LABEL, TAG}) {
            placer.Place(Child(id), UiPlacer::STACK_WIDE);
            placer.AddGap(MARGINS_TOP, id == NAME ? 2 * FontHeight() : FontHeight() / 2);
        }
    }
};
intptr_t FormProc(const FrameMsg& msg, FrameArg a, FrameArg b) { return UiCtlInstance<CForm>(msg, a, b); }

class CRegistrar : public CUiPage {
public:
    void OnCreate(FrameArg param) override {
        m_price = param.Ref<const VendorOffer>().price;
        m_request.Listen(frame, VENDOR_GUILD_REGISTER, NOTICE, 0);
        Build();
    }
    void OnMeasure(const FrameMeasureMsg&) override {}

    void OnMessage(u32 event, FrameArg a, FrameArg) {
        if ((event == UI_MSG_GUILD_JOINED && Child(FORM)) ||
            (event == UI_MSG_VENDOR_DONE && m_request.OnDone(a.Ref<const VendorMsg>())))
            return void(FrameNotifyParent(frame, VENDOR_PAGE_NOTIFY_EXIT));
        if (event == UI_MSG_GUILD_LEFT && !Child(FORM))
            Build();
        if (event == UI_MSG_VENDOR_RESULT && Child(FORM))
            m_request.OnResult(a.Ref<const VendorMsg>(), Typed(NAME).c_str());
        UpdateAccept();
    }
    static constexpr UiMessage<CRegistrar> MESSAGES[] = {
        UI_MSG_VENDOR_DONE, UI_MSG_VENDOR_RESULT, UI_MSG_GUILD_JOINED, UI_MSG_GUILD_LEFT,
        {UI_MSG_GOLD_CHANGED, &CRegistrar::OnMessage},
    };

    void OnChildNotify(const FrameNotify& notify) override {
        if (notify.childId == CANCEL && notify.code == CTL_BTN_NOTIFY_CLICK)
            return void(FrameNotifyParent(frame, VENDOR_PAGE_NOTIFY_EXIT));
        if (notify.childId == ACCEPT && notify.code == CTL_BTN_NOTIFY_CLICK) {
            m_request.Sent(CharCliSendGuildRegister(m_price, Typed(NAME).c_str(), Typed(TAG).c_str()));
            UpdateAccept();
        } else if (notify.childId == FORM && notify.code == UI_NAME_NOTIFY_CHANGED) {
            UpdateAccept();
        }
    }

private:
    enum : u32 { ACCEPT, CANCEL, FORM, HAS_GUILD, PRICE, NOTICE };

    HFrame Entry(Field field) const { return FrameGetChild(CtlViewGetContent(Child(FORM)), field); }
    std::u16string Typed(Field field) const { return UiNameCreatorGetText(Entry(field)); }

    void Build() {
        enum : u32 { TEXT_ACCEPT = 35, TEXT_HAS_GUILD = 1032 };
        FrameDestroyChildren(frame);
        if (GuCliGetOwnGuildIndex()) {
            const char16_t* name = GuCliGetGuildName(0);
            AddText(HAS_GUILD, TextEncodeIdArgs(TEXT_HAS_GUILD, {{TextStr1, name ? name : u""}}), SIZES);
        } else {
            const CtlContent form = {0, FormProc};
            Add(FORM, UiViewProc, CTL_VIEW_VERTICAL, &form);
            FrameSendMessage(Add(PRICE, GmGoldProc, GOLD_PRICE), GOLD_SET, m_price);
            AddButton(ACCEPT, TEXT_ACCEPT, SIZES);
        }
        AddButton(CANCEL, VENDOR_TEXT_EXIT, SIZES);
        UpdateAccept();
    }

    void UpdateAccept() const {
        Enable(ACCEPT, Child(FORM) && !m_request.IsPending() && ItCliGetGoldCharacter() >= m_price &&
                           FrameSendMessage(Entry(NAME), UI_NAME_IS_VALID) &&
                           FrameSendMessage(Entry(TAG), UI_NAME_IS_VALID));
    }

    void Arrange(UiPlacer& placer) override {
        placer.Place(Child(HAS_GUILD), UiPlacer::STACK_WIDE);
        placer.PlaceButtons({Child(CANCEL), Child(ACCEPT)}, VENDOR_BUTTON_WIDTH);
        placer.AddGap(MARGINS_BOTTOM, 4);
        placer.Place(Child(PRICE), MARGINS_BOTTOM | MARGINS_RIGHT | MARGINS_TAKE_HEIGHT);
        placer.Place(Child(FORM), FILL);
    }

    u32 m_price = 0;
    VnRequest m_request;
};

}  // namespace

intptr_t VnGuildRegisterProc(const FrameMsg& msg, FrameArg a, FrameArg b) { return UiDialog<CRegistrar>(msg, a, b); }
