#include "Host/HostWindow.h"
#include "Ui/Alert.h"
#include "Base/Patcher/DnDialog.h"
#include "Base/Patcher/DnPatcher.h"
#include "Base/Platform/OsUrl.h"
#include "Base/rtl/Str.h"
#include "Engine/Graphics/GrDev.h"
#include "Host/HostDialog.h"

// A dialog about failures of the graphics device. It works without the renderer, and without the strings in the content
// archive.

namespace {

constexpr u32 ALERT_WIDTH = 600, ALERT_HEIGHT = 200;
enum : u32 { TEXT_TITLE = 52, TEXT_YES = 53, TEXT_NO = 54, TEXT_OK = 55 };
enum : u32 { LINK = 1, FIRST_BUTTON = 2, NO_BUTTON = 3 };
constexpr DnColor BACKGROUND = {216, 233, 236}, LINK_COLOR = {153, 51, 0}, LINK_HOVER = {0, 51, 255};

class Alert final : public DnDialog {
public:
    // With a `caption`, the dialog is a question with the buttons Yes and No. Otherwise, it only has an OK button.
    Alert(const char* message, const char* caption, u32 urlId)
        : DnDialog(DnGetText(TEXT_TITLE).c_str(), ALERT_WIDTH, ALERT_HEIGHT), m_url(urlId) {
        char address[260] = "";
        OsUrlFormat(urlId, sizeof address, address);
        const bool isQuestion = caption != nullptr;
        std::vector<DnControl> controls = {
            {DnControl::Fill, {0, 0, ALERT_WIDTH, ALERT_HEIGHT}, BACKGROUND},
            {DnControl::Text, {16, 16, 584, isQuestion ? 96 : 128}, DN_BLACK, DnToWide(message), DN_TEXT_WRAP},
        };
        if (isQuestion) {
            controls.push_back({DnControl::Text, {16, 128, 584, 144}, DN_BLACK, DnToWide(caption)});
            controls.push_back({DnControl::Button, {220, 167, 296, 190}, BACKGROUND, DnGetText(TEXT_YES), 0,
                                FIRST_BUTTON, DN_BLACK, 0, DN_DEFAULT});
            controls.push_back({DnControl::Button, {304, 167, 380, 190}, BACKGROUND, DnGetText(TEXT_NO), 0, NO_BUTTON});
        } else {
            controls.push_back({DnControl::Button, {262, 167, 338, 190}, BACKGROUND, DnGetText(TEXT_OK), 0,
                                FIRST_BUTTON, DN_BLACK, 0, DN_DEFAULT});
        }
        // The dialog gives its first control the focus. That should be a button, so the link is added last.
        controls.push_back({DnControl::Link, isQuestion ? HostRect{16, 96, 584, 128} : HostRect{16, 128, 584, 144},
                            LINK_COLOR, StrFromUtf8(address), 0, LINK, LINK_HOVER});
        AddControls(std::move(controls));
    }

    bool Run() {
        DnSplashClose();                // it could cover this dialog
        RunModal(m_isDone);
        return m_answer;
    }
    // Called when a button or the link is clicked.
    void Activate(u32 id) override {
        if (id == LINK) {
            if (GrDevExists())
                HostWindowShow(GrDevGetWindow(nullptr), HostShow::Minimise);
            OsUrlOpen(m_url);
            return;
        }
        m_answer = id == FIRST_BUTTON;
        m_isDone = true;
    }

private:
    const u32 m_url;
    bool m_isDone = false, m_answer = false;    // m_answer: Yes or OK was clicked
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
