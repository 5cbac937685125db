#include "Host/HostWindow.h"
#include "Ui/Alert.h"
#include "Base/Patcher/DnDialog.h"
#include "Base/Patcher/DnPatcher.h"
#include "Base/Platform/OsUrl.h"
#include "Base/rtl/Str.h"
#include "Engine/Graphics/GrDev.h"
#include "Host/HostDialog.h"

// A window for failures around the graphics device, which needs neither the renderer nor the archive's texts.

namespace {

constexpr u32 ALERT_WIDTH = 600, ALERT_HEIGHT = 200;
enum : u32 { TEXT_TITLE = 52, TEXT_YES = 53, TEXT_NO = 54, TEXT_OK = 55 };
enum : u32 { LINK = 1, FIRST_BUTTON = 2, NO_BUTTON = 3 };
constexpr DnColor GROUND = {216, 233, 236}, LINK_COLOR = {153, 51, 0}, LINK_HOVER = {0, 51, 255};

class Alert final : public DnDialog {
public:
    Alert(const char* message, const char* caption, u32 urlId)
        : DnDialog(DnGetText(TEXT_TITLE).c_str(), ALERT_WIDTH, ALERT_HEIGHT), m_url(urlId) {
        char address[260] = "";
        OsUrlFormat(urlId, sizeof address, address);
        const bool asks = caption != nullptr;
        std::vector<DnControl> list = {
            {DnControl::Fill, {0, 0, ALERT_WIDTH, ALERT_HEIGHT}, GROUND},
            {DnControl::Text, {16, 16, 584, asks ? 96 : 128}, DN_BLACK, DnToWide(message), DN_TEXT_WRAP},
        };
        if (asks) {
            list.push_back({DnControl::Text, {16, 128, 584, 144}, DN_BLACK, DnToWide(caption)});
            list.push_back({DnControl::Button, {220, 167, 296, 190}, GROUND, DnGetText(TEXT_YES), 0, FIRST_BUTTON, DN_BLACK, 0, DN_DEFAULT});
            list.push_back({DnControl::Button, {304, 167, 380, 190}, GROUND, DnGetText(TEXT_NO), 0, NO_BUTTON});
        } else {
            list.push_back({DnControl::Button, {262, 167, 338, 190}, GROUND, DnGetText(TEXT_OK), 0, FIRST_BUTTON, DN_BLACK, 0, DN_DEFAULT});
        }
        // Behind the buttons, of which the first has the keyboard.
        list.push_back({DnControl::Link, asks ? HostRect{16, 96, 584, 128} : HostRect{16, 128, 584, 144}, LINK_COLOR,
                        StrFromUtf8(address), 0, LINK, LINK_HOVER});
        AddControls(std::move(list));
    }

    bool Run() {
        DnSplashClose();                // it could cover this one, and seem to wait for something
        RunModal(m_done);
        return m_answer;
    }
    void Activate(u32 id) override {
        if (id == LINK) {
            if (GrDevExists())
                HostWindowShow(GrDevGetWindow(nullptr), HostShow::Minimise);
            OsUrlOpen(m_url);
            return;
        }
        m_answer = id == FIRST_BUTTON;
        m_done = true;
    }

private:
    const u32 m_url;
    bool m_done = false, m_answer = false;
};

}  // namespace

void AlertShow(const char* message, u32 urlId) {
    if (HostDialogMayShow())
        Alert(message, nullptr, urlId).Run();
    else
        HostMessageBox(DnToWide(message).c_str(), DnGetText(TEXT_TITLE).c_str(), true, false);
}

bool AlertAsk(const char* message, const char* caption, u32 urlId) {
    return !HostDialogMayShow() || Alert(message, caption, urlId).Run();
}
