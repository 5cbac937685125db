/*
 * Carries a crash report from the failed process into a new one and shows it there.
 * EdCrashDialogPack gathers the report, the texts and the reply address into one flat block,
 * EdCrashDialogRun hands that block over, and EdCrashDialogTask unpacks it and runs a CrashDialog.
 * The texts and the address are globals of the failed process, so they must be set before the
 * crash. Mail goes out on a second thread, while a timer in the dialog polls that thread and shows
 * the time left.
 */
#include "Base/Platform/EdCrashDialog.h"
#include "Base/Platform/Deploy.h"
#include "Base/Platform/EdMail.h"
#include "Base/Platform/ExeIo.h"
#include "Base/Platform/OsStr.h"
#include "Base/rtl/Str.h"
#include "Host/HostClock.h"
#include "Host/HostDialog.h"
#include "Host/HostMemory.h"
#include "Host/HostProcess.h"

namespace {

// Indexes of g_texts, CrashData::texts and m_texts, so the order must match that of the strings
// below.
enum Text : u32 {
    SEND, CANCEL, EXPLAIN, EXPLAIN_MORE, NOTES_LABEL, INCLUDE_ADDRESS, SENT, NOT_SENT, CANCEL_SENDING, DETAILS,
};
enum Control : u32 {
    ID_SEND = 1, ID_CANCEL = 2, ID_EXPLAIN = 1000, ID_EXPLAIN_MORE, ID_NOTES_LABEL, ID_DETAILS, ID_NOTES,
    ID_INCLUDE_ADDRESS, ID_SHOW_DETAILS,
};

// The timer is much finer than the countdown, so that the dialog reacts soon after the mail is
// sent.
constexpr u32 MAIL_TIMEOUT_MS = 60000, TIMER_MS = 50;
constexpr u32 MAX_NOTES_LENGTH = 512;

// The entry for CANCEL_SENDING is a format that receives the remaining seconds, so a replacement
// must take one unsigned number.
const char* g_texts[EdErrorDialogTextCount] = {
    "&Send report to Quillmark",
    "Don't send",
    "A serious error has occurred that prevents the program from continuing to run; however, your help can help "
    "prevent this error from occurring in the future by reporting the error to Quillmark. Please press the send button "
    "to report this error.",
    "Your assistance in tracking this error is greatly appreciated, and your email address will not be used for any "
    "purpose other than in relation to this error report.",
    "&Please enter any notes you think might be helpful to solving this problem.",
    "&Include email reply address",
    "Your error log has been sent to Quillmark. Your help is appreciated!",
    "An error prevented your email from being sent to Quillmark!",
    "Cancel send:%u",
    "Sho&w details >>",
};
char g_replyAddress[128] = "";
// Set by EdCrashDialogTask and tested by EdCrashDialogRun to break a chain of crashing dialogs.
bool g_isDialog = false;                // this process shows the dialog for one that crashed

// The input of the process that shows the dialog. The text of the report follows this struct.
struct CrashData {
    // Arrays instead of pointers, because an address from the crashed process means nothing in the
    // new one.
    char kind[32], file[128], replyAddress[128];
    char log[780];                      // the path of the crash log, written as on the player's desktop
    s32  line;
    char texts[EdErrorDialogTextCount][640];
};

// Except for the lambda in StartSending, the methods run on the dialog's thread. That lambda uses
// m_mail and m_mailer, so this object must not be destroyed while the mail thread is running.
class CrashDialog {
public:
    CrashDialog(const CrashData& data, std::string report) : m_data(data), m_report(std::move(report)) {
        for (u32 i = 0; i < EdErrorDialogTextCount; ++i) {
            char16_t text[640];
            OsStrToWide(text, data.texts[i], u32(std::size(text)));
            m_texts[i] = text;
        }
    }

    void Run() {
        Show();
        // The handle stays set after the mail has succeeded or failed, so this also closes the
        // handle of a finished thread.
        if (m_sendThread)
            StopSending();
    }

private:
    static void Hide(HostDialog* dialog, Control control) { HostDialogSetState(dialog, control, false, false); }
    static void Disable(HostDialog* dialog, Control control) { HostDialogSetState(dialog, control, true, false); }
    static void ShowEnabled(HostDialog* dialog, Control control) { HostDialogSetState(dialog, control, true, true); }

    void Show() {
        // The controls point into this string and into m_texts, so neither may change or go away
        // before HostDialogRun returns.
        const std::u16string report = StrFromUtf8(m_report.c_str());
        if (!m_canMail) {
            m_texts[EXPLAIN] =
                StrFormatW(u"Tolvane had to close because of an error. There is a report in\n%s", m_data.log);
            m_texts[CANCEL] = u"OK";
        }
        // If no mail server is configured for reports, the controls for the mail are hidden, and the details are shown
        // in their place.
        const bool isMailHidden = !m_canMail;
        // The details are 126 units high, so they end at 247 with the mail controls and at 195
        // without them. The dialog starts at a height of 122 or 70, and both layouts need the same
        // growth in ShowDetails.
        const s32 detailsTop = m_canMail ? 121 : 69;
        using Kind = HostControlKind;
        const HostControl controls[] = {        // left, top, width, height; text; hidden
            {Kind::Text, ID_EXPLAIN, 10, 3, 399, 24, m_texts[EXPLAIN].c_str(), false},
            {Kind::Text, ID_EXPLAIN_MORE, 10, 30, 399, 16, m_texts[EXPLAIN_MORE].c_str(), isMailHidden},
            {Kind::Button, ID_SHOW_DETAILS, 10, 49, 66, 14, m_texts[DETAILS].c_str(), false},
            {Kind::DefaultButton, ID_SEND, 212, 49, 120, 14, m_texts[SEND].c_str(), isMailHidden},
            {Kind::Button, ID_CANCEL, 339, 49, 70, 14, m_texts[CANCEL].c_str(), false},
            {Kind::CheckBox, ID_INCLUDE_ADDRESS, 212, 64, 185, 10, m_texts[INCLUDE_ADDRESS].c_str(), isMailHidden},
            {Kind::Text, ID_NOTES_LABEL, 10, 73, 399, 8, m_texts[NOTES_LABEL].c_str(), isMailHidden},
            {Kind::EditLines, ID_NOTES, 10, 84, 399, 33, u"", isMailHidden},
            {Kind::ReadLines, ID_DETAILS, 10, detailsTop, 399, 126, report.c_str(), true},
        };
        // Handle assigns the font when the dialog opens, so it must exist before the dialog and
        // outlast it.
        m_font = HostFontCreate("Courier New", 12, false, false);
        HostDialogRun({.title = ProductGetShortName(),
                       .width = 420,
                       .height = detailsTop + 1,        // the details are below the edge until ShowDetails
                       .points = 8,
                       .isOnTop = true,
                       .controls = controls,
                       .count = u32(std::size(controls)),
                       .proc = OnEvent,
                       .user = this});
        HostFontDestroy(m_font);
    }

    // Gives the mailer one second to give up. If it doesn't, the process ends here, with the same
    // exit code that EdCrashDialogTask returns.
    void StopSending() {
        m_mailer.Stop();
        if (HostWait(&m_sendThread, 1, 1000) != 0)
            HostProcessExit(1);                  // the thread is still looking up the relay, and uses this object
        HostWaitableClose(m_sendThread);
    }

    static void OnEvent(HostDialog* dialog, HostDialogEvent event, u32 control, u32, void* user) {
        static_cast<CrashDialog*>(user)->Handle(dialog, event, control);
    }

    // Makes the dialog taller to reveal the details.
    void ShowDetails(HostDialog* dialog) {
        // The dialog grows by equal amounts at the top and the bottom. 8 dialog units are 13 pixels high.
        constexpr s32 fullHeight = 247, shortHeight = 117;      // lower edges of the details and the notes
        // In whole pixels, 247 units are 401 and 117 units are 190. Half of the difference of 211
        // is 105 for each side.
        HostDialogGrow(dialog, (fullHeight * 13 / 8 - shortHeight * 13 / 8) / 2);
        // With the button gone, the dialog can't grow a second time.
        Hide(dialog, ID_SHOW_DETAILS);
        ShowEnabled(dialog, ID_DETAILS);
    }

    void Handle(HostDialog* dialog, HostDialogEvent event, u32 control) {
        switch (event) {
        case HostDialogEvent::Open:
            HostDialogSetFont(dialog, ID_DETAILS, m_font);
            HostDialogSetLimit(dialog, ID_NOTES, MAX_NOTES_LENGTH);
            HostDialogSetTicked(dialog, ID_INCLUDE_ADDRESS, true);
            // Without mail, the notes are hidden and can't take the focus.
            HostDialogSetFocus(dialog, m_canMail ? ID_NOTES : ID_CANCEL);
            break;
        case HostDialogEvent::Command:
            // The first click on "Send" starts the mail. From then on m_sendThread is set, so
            // another click falls through to the branch that ends the dialog, and Run stops the
            // mail.
            if (control == ID_SHOW_DETAILS) {
                ShowDetails(dialog);
            } else if (control == ID_SEND && !m_sendThread) {
                StartSending(dialog);
            } else if (control == ID_SEND || control == ID_CANCEL) {
                HostDialogEnd(dialog, 0);
            }
            break;
        case HostDialogEvent::Close:
            HostDialogEnd(dialog, 0);
            break;
        case HostDialogEvent::Timer:
            UpdateSending(dialog);
            break;
        default:
            break;
        }
    }

    // Sends the mail on another thread. Meanwhile, the "Send" button shows a countdown, and clicking it closes the
    // dialog, which cancels the mail.
    void StartSending(HostDialog* dialog) {
        char16_t notes[MAX_NOTES_LENGTH + 1];
        HostDialogGetText(dialog, ID_NOTES, notes, u32(std::size(notes)));
        // The mail must be complete before the thread starts, since the thread reads it without a
        // lock.
        m_mail.report = m_report;
        m_mail.notes = StrToUtf8(notes);
        // A ticked box with no known address falls back to the default sender.
        const bool hasReplyAddress = HostDialogGetTicked(dialog, ID_INCLUDE_ADDRESS) && m_data.replyAddress[0];
        m_mail.sender = hasReplyAddress ? m_data.replyAddress : EdMailSenderAddress;
        m_mail.subject = StrFormat("Error:%s %S (%s:%u)%s", m_data.kind, ProductGetShortName(), m_data.file,
                                   m_data.line, m_mail.notes.empty() ? "" : " (notes)");
        Hide(dialog, ID_INCLUDE_ADDRESS);
        Hide(dialog, ID_CANCEL);
        Disable(dialog, ID_NOTES);
        // The exit code carries the result to UpdateSending: 0 if the mail was sent, 1 if not.
        m_sendThread = HostThreadCreate([](void* user) -> u32 {
            CrashDialog& self = *static_cast<CrashDialog*>(user);
            return self.m_mailer.Send(StrToUtf8(DeployGet(Deploy::MailRelay)).c_str(), self.m_mail) ? 0 : 1;
        }, this, u"Mail");
        if (!m_sendThread)
            return EndSending(dialog, NOT_SENT);
        HostThreadStart(m_sendThread);
        m_deadline = HostClockMs() + MAIL_TIMEOUT_MS;
        HostDialogSetTimer(dialog, TIMER_MS);
        // Shows the countdown at once instead of at the first tick.
        UpdateSending(dialog);
    }

    // Called by the timer while the mail is being sent. Updates the countdown, and closes the dialog once the mail is
    // sent.
    void UpdateSending(HostDialog* dialog) {
        // Keeps a late timer event from reporting the result twice.
        if (m_isFinished)
            return;
        // The signed difference stays right when the 32-bit clock wraps: a deadline of 100 at
        // clock 4294967290 leaves 106 ms.
        const s32 remainingMs = s32(m_deadline - HostClockMs());
        u32 code = 0;
        const bool hasEnded = HostThreadExitCode(m_sendThread, code);
        if (hasEnded && code == 0) {
            EndSending(dialog, SENT);
            HostDialogEnd(dialog, 0);
        } else if (hasEnded || remainingMs <= 0) {
            // After a timeout the thread may still be running. The dialog stays open for the user
            // to read, and Run stops the thread when it closes.
            EndSending(dialog, NOT_SENT);
        } else if (const u32 seconds = u32(remainingMs) / 1000; seconds != m_shownSeconds) {
            // Remembering the number avoids setting the same text again at every tick.
            m_shownSeconds = seconds;
            HostDialogSetText(dialog, ID_SEND, StrFormatW(m_texts[CANCEL_SENDING].c_str(), seconds).c_str());
        }
    }

    void EndSending(HostDialog* dialog, Text text) {
        // Comes before the message box, which can let further timer events through while it is
        // open.
        m_isFinished = true;
        HostDialogSetTimer(dialog, 0);
        Hide(dialog, ID_SEND);
        // "Cancel" was hidden during sending. After a failure, it is the button left for closing
        // the dialog.
        ShowEnabled(dialog, ID_CANCEL);
        HostMessageBox(m_texts[text].c_str(), ProductGetShortName(), text == NOT_SENT, false);
    }

    // Refers to the copy in EdCrashDialogTask, which outlives this object.
    const CrashData& m_data;
    const std::string m_report;
    const bool m_canMail = *DeployGet(Deploy::MailRelay);
    std::u16string m_texts[EdErrorDialogTextCount];
    HostFont* m_font = nullptr;
    EdMail m_mail;
    EdMailer m_mailer;
    HostWaitable* m_sendThread = nullptr;
    // m_shownSeconds starts at a number that no countdown reaches, so the first update sets the
    // text.
    u32  m_deadline = 0, m_shownSeconds = ~0u;
    bool m_isFinished = false;
};

} // namespace

// Keeps the pointer, which is read when a crash is packed. An index out of range is ignored.
void EdErrorSetDialogText(u32 index, const char* text) {
    if (index < EdErrorDialogTextCount)
        g_texts[index] = text;
}

void EdErrorSetReplyAddress(const char16_t* address) {
    OsStrToAnsi(g_replyAddress, address, sizeof g_replyAddress);
}

// The caller owns the returned pages. `report` needs no terminator, since `size` gives its length.
void* EdCrashDialogPack(const char* kind, const char* file, s32 line, const char* report, u32 size, u32& packedSize) {
    packedSize = u32(sizeof(CrashData)) + size;
    u8* pages = static_cast<u8*>(HostPagesAlloc(packedSize));
    if (!pages)
        return nullptr;
    CrashData& data = *reinterpret_cast<CrashData*>(pages);
    StrCopy(data.kind, kind, sizeof data.kind);
    StrCopy(data.file, file, sizeof data.file);
    StrCopy(data.replyAddress, g_replyAddress, sizeof data.replyAddress);
    char16_t folder[260];
    ExeGetDataFolder(folder, u32(std::size(folder)));
    StrPrintf(data.log, sizeof data.log, "%S/Quillmark.log", folder);
    // Turns the folder's separators into slashes: "C:\Data" becomes "C:/Data/Quillmark.log".
    std::replace(std::begin(data.log), std::end(data.log), '\\', '/');
    data.line = line;
    for (u32 i = 0; i < EdErrorDialogTextCount; ++i)
        StrCopy(data.texts[i], g_texts[i], sizeof data.texts[i]);
    std::memcpy(pages + sizeof data, report, size);
    return pages;
}

void EdCrashDialogRun(const char* kind, const char* file, s32 line, const char* report, u32 size) {
    u32 packedSize;
    // If the dialog itself crashes, another one would crash in the same way, without end.
    const void* data = g_isDialog ? nullptr : EdCrashDialogPack(kind, file, line, report, size, packedSize);
    // Reached with null in two cases: the dialog itself has crashed, or there was no memory for
    // the block.
    if (!data)
        HostProcessExit(1);
    HostTaskReplace("CrashDialog", data, packedSize);
}

u32 EdCrashDialogTask(const void* data, u32 size) {
    // Must come first, so that a crash anywhere below counts as one of the dialog.
    g_isDialog = true;
    // A shorter block can't hold the struct, and the subtraction below would wrap around.
    if (size < sizeof(CrashData))
        return 1;
    CrashData copy;
    std::memcpy(&copy, data, sizeof copy);
    // Whatever follows the struct is the report. A block of exactly the struct's size gives an
    // empty one.
    CrashDialog(copy, std::string(static_cast<const char*>(data) + sizeof copy, size - sizeof copy)).Run();
    return 1;                           // the program did crash
}
