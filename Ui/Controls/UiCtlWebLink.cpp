/*
 * Wraps a text button whose target can be changed by messages. Each message that sets a target
 * ends in SetUrl, which stores an address number and an optional wiki page and refreshes the
 * tooltip. The address itself isn't kept: GetAddress builds it anew for a click and for the
 * tooltip. The visible text is independent of the target and is set by its own message.
 */
#include "Ui/Controls/UiCtlWebLink.h"
#include "Base/Platform/OsUrl.h"
#include "Base/rtl/Str.h"
#include "Engine/Controls/CtlBtn.h"
#include "Engine/Controls/CtlText.h"
#include "Engine/Controls/Margins.h"
#include "Game/Const/ConstMission.h"
#include "Ui/Controls/UiTip.h"
#include "Ui/UiApi.h"
#include "Ui/UiCtlInstance.h"

#include <algorithm>

namespace {

constexpr u32 URL_HOME = 4, URL_WIKI = 20;
constexpr u32 MAP_TYPE_EXPLORABLE = 2;

class CWebLink : public CUiCtl {
public:
    static constexpr auto Messages() {
        return UiMessages{
            On<&CWebLink::SetAddress>(UI_WEB_LINK_SET_ADDRESS), On<&CWebLink::SetQuest>(UI_WEB_LINK_SET_QUEST),
            On<&CWebLink::SetGuild>(UI_WEB_LINK_SET_GUILD), On<&CWebLink::SetMap>(UI_WEB_LINK_SET_MAP),
            On<&CWebLink::SetSkill>(UI_WEB_LINK_SET_SKILL), On<&CWebLink::SetProfession>(UI_WEB_LINK_SET_PROFESSION),
            On<&CWebLink::GetText>(UI_WEB_LINK_GET_TEXT), On<&CWebLink::IsValid>(UI_WEB_LINK_IS_VALID),
            On<&CWebLink::SetText>(UI_WEB_LINK_SET_TEXT),
        };
    }

    void OnCreate(FrameArg) override {
        constexpr u32 unknown = 3;
        // The button is child 0, which Button() relies on. Its first text is a placeholder until
        // UI_WEB_LINK_SET_TEXT arrives.
        FrameCreate(frame, u32(FRAME_STYLE_RELAYOUT_PARENT | FRAME_STYLE_RESIZE_PARENT) | CTL_TEXT_MIDDLE, 0,
                    CtlTextBtnProc, TextEncodeId(unknown));
        UpdateTip();
    }
    void OnLanguageChanged(const FrameLanguageMsg&) override { UpdateTip(); }
    void OnChildNotify(const FrameNotify& notify) override {
        if (notify.code == CTL_TEXT_BTN_NOTIFY_DECODED)
            FrameNotifyParent(frame, UI_WEB_LINK_NOTIFY_DECODED, notify.a);
        else if (notify.code == CTL_TEXT_BTN_NOTIFY_CLICK)
            if (const std::string address = GetAddress(); !address.empty())
                UiApiOpenUrlText(address.c_str());
    }
    void OnLayoutChildren(const FrameClientSizeMsg& client) override {
        FrameRect remaining = {0, 0, client.width, client.height};
        MarginsPlaceFrame(Button(), MARGINS_LEFT | MARGINS_FULL_HEIGHT, remaining);
    }
    void OnMeasure(const FrameMeasureMsg& measure) override {
        *measure.size = FrameGetDesiredSize(Button(), measure.Available());
        // The layout gives the button the full height, so the extra units enlarge the button, too.
        if (FrameTestStyle(frame, UI_WEB_LINK_TALL))
            measure.size->height += 8;
    }

    // The empty page clears one set earlier; otherwise GetAddress would go on using it.
    void SetAddress(u32 urlId) { SetUrl(urlId, ""); }
    void SetQuest(u32 quest) { SetPage("Game_link:Quest_%u", quest); }
    void SetSkill(u32 skill) { SetPage("Game_link:Skill_%u", skill); }
    void SetProfession(u32 profession) { SetPage("Game_link:Skills_for_profession_%u", profession); }
    void SetMap(const UiWebLinkMap& link) {
        // Map 5 gives Game_link:Outpost_5 unless the link is to the inside; only then does the
        // kind of map matter.
        const char* page = "Game_link:Outpost_%u";
        if (link.isInside)
            page = ConstMissionGet(link.map).kind == MAP_TYPE_EXPLORABLE ? "Game_link:Explorable_%u"
                                                                         : "Game_link:Mission_%u";
        SetPage(page, link.map);
    }
    void SetGuild(const char16_t* guild) {
        std::string name = StrToUtf8(guild);
        // Blanks become underscores before escaping, so that "My Guild" ends up as Guild:My_Guild.
        std::ranges::replace(name, ' ', '_');
        // Escaping can turn one byte into three, such as %C3, and a null follows: 10 bytes need up
        // to 31.
        std::string escaped(3 * name.size() + 1, 0);
        OsUrlEscape(escaped.data(), name.c_str(), u32(escaped.size()));
        SetUrl(URL_WIKI, std::string("Guild:") + escaped.c_str());
    }
    void GetText(TArray<char16_t>& text) { FrameSendMessage(Button(), CTL_TEXT_BTN_GET_TEXT, &text); }
    intptr_t IsValid(FrameArg a) {
        if (a)
            a.Ref<u32>() = true;
        return true;
    }
    void SetText(const char16_t* text) { CtlTextBtnSetText(Button(), text); }

private:
    HFrame Button() const { return FrameGetChild(frame, 0); }

    void SetPage(const char* format, u32 number) { SetUrl(URL_WIKI, StrFormat(format, number)); }
    void SetUrl(u32 urlIndex, std::string page) {
        m_urlIndex = urlIndex;
        m_page = std::move(page);
        UpdateTip();
    }

    std::string GetAddress() const {
        std::string address(256 + m_page.size(), 0);
        if (m_page.empty())
            OsUrlFormat(m_urlIndex, u32(address.size()), address.data());
        else
            OsUrlFormatEx(m_urlIndex, m_page.c_str(), u32(address.size()), address.data());
        // Only the part before the first null is returned, not the whole buffer.
        return address.c_str();
    }

    // The tooltip shows the address without "https://" and, for pages of the wiki, only the host.
    void UpdateTip() {
        std::string displayed = GetAddress();
        // This needs the whole address, so it comes before the scheme is cut off.
        const bool isWiki = UiApiIsWikiUrl(displayed.c_str());
        // In an address with https, the separator is at index 5, so 8 characters go.
        if (size_t scheme = displayed.find("://"); scheme != displayed.npos)
            displayed.erase(0, scheme + 3);
        // The scheme must be gone by now, or the first slash would be one of its own. Without a
        // slash, find returns npos and substr keeps everything.
        if (isWiki)
            displayed = displayed.substr(0, displayed.find('/'));
        UiTipSetText(Button(), TextEncodePlain(StrFromUtf8(displayed.c_str()).c_str()),
                     UI_TIP_WIDE);
    }

    u32 m_urlIndex = URL_HOME;
    std::string m_page;                           // of the wiki; can be empty
};

}  // namespace

intptr_t UiCtlWebLinkProc(const FrameMsg& msg, FrameArg a, FrameArg b) { return UiCtlInstance<CWebLink>(msg, a, b); }
