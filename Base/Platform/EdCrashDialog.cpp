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

enum Text : u32 { SEND, CANCEL, EXPLAIN, EXPLAIN_MORE, NOTES_LABEL, INCLUDE_ADDRESS, SENT, NOT_SENT, CANCEL_SENDING, DETAILS };
enum Control : u32 {
    ID_SEND = 1, ID_CANCEL = 2, ID_EXPLAIN = 1000, ID_EXPLAIN_MORE, ID_NOTES_LABEL, ID_DETAILS, ID_NOTES,
    ID_INCLUDE_ADDRESS, ID_SHOW_DETAILS,
};

constexpr u32 MAIL_MS = 60000, TICK_MS = 50;
constexpr u32 NOTES_MAX = 512;

const char* g_texts[EdErrorDialogTexts] = {
    "&Send report to Quillmark",
    "Don't send",
    "A serious error has occurred that prevents the program from continuing to run; however, your help can help prevent "
    "this error from occurring in the future by reporting the error to Quillmark. Please press the send button to report "
    "this error.",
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
bool g_isDialog = false;                // this process is the dialog of one that crashed

// What the crashed process hands to the one that shows the dialog; the report follows.
struct CrashData {
    char kind[32], file[128], replyAddress[128];
    char log[780];                      // where the report lies, as the player's desktop writes paths
    s32  line;
    char texts[EdErrorDialogTexts][640];
};

class CrashDialog {
public:
    CrashDialog(const CrashData& data, std::string report) : m_data(data), m_report(std::move(report)) {
        for (u32 i = 0; i < EdErrorDialogTexts; ++i) {
            char16_t text[640];
            OsStrToWide(text, data.texts[i], u32(std::size(text)));
            m_texts[i] = text;
        }
    }

    void Run() {
        const std::u16string report = StrFromUtf8(m_report.c_str());
        if (!m_canMail) {
            m_texts[EXPLAIN] =
                StrFormatW(u"Tolvane had to close because of an error. There is a report in\n%s", m_data.log);
            m_texts[CANCEL] = u"OK";
        }
        const s32 end = m_canMail ? 121 : 69;           // what belongs to the mail is left out
        using Kind = HostControlKind;
        const HostControl controls[] = {
            {Kind::Text, ID_EXPLAIN, 10, 3, 399, 24, m_texts[EXPLAIN].c_str(), false},
            {Kind::Text, ID_EXPLAIN_MORE, 10, 30, 399, 16, m_texts[EXPLAIN_MORE].c_str(), !m_canMail},
            {Kind::Button, ID_SHOW_DETAILS, 10, 49, 66, 14, m_texts[DETAILS].c_str(), false},
            {Kind::DefaultButton, ID_SEND, 212, 49, 120, 14, m_texts[SEND].c_str(), !m_canMail},
            {Kind::Button, ID_CANCEL, 339, 49, 70, 14, m_texts[CANCEL].c_str(), false},
            {Kind::CheckBox, ID_INCLUDE_ADDRESS, 212, 64, 185, 10, m_texts[INCLUDE_ADDRESS].c_str(), !m_canMail},
            {Kind::Text, ID_NOTES_LABEL, 10, 73, 399, 8, m_texts[NOTES_LABEL].c_str(), !m_canMail},
            {Kind::EditLines, ID_NOTES, 10, 84, 399, 33, u"", !m_canMail},
            {Kind::ReadLines, ID_DETAILS, 10, end, 399, 126, report.c_str(), true},
        };
        m_font = HostFontCreate("Courier New", 12, false, false);
        HostDialogRun(
            {ProductGetShortName(), 420, end + 1, 8, true, controls, u32(std::size(controls)), OnEvent, this});
        HostFontDestroy(m_font);
        if (m_thread) {
            m_mailer.Stop();
            if (HostWait(&m_thread, 1, 1000) != 0)
                HostProcessExit(1);                  // it is still looking for the relay, with what lies in this object
            HostWaitableClose(m_thread);
        }
    }

private:
    static void OnEvent(HostDialog* dialog, HostDialogEvent event, u32 a, u32, void* user) {
        static_cast<CrashDialog*>(user)->Handle(dialog, event, a);
    }

    void Handle(HostDialog* dialog, HostDialogEvent event, u32 control) {
        switch (event) {
        case HostDialogEvent::Open:
            HostDialogSetFont(dialog, ID_DETAILS, m_font);
            HostDialogSetLimit(dialog, ID_NOTES, NOTES_MAX);
            HostDialogSetTicked(dialog, ID_INCLUDE_ADDRESS, true);
            HostDialogSetFocus(dialog, m_canMail ? ID_NOTES : ID_CANCEL);
            break;
        case HostDialogEvent::Command:
            if (control == ID_SHOW_DETAILS) {
                // Half of the details box above, half below; its height in pixels at 8 points.
                HostDialogGrow(dialog, (247 * 13 / 8 - 117 * 13 / 8) / 2);
                HostDialogSetState(dialog, ID_SHOW_DETAILS, false, false);
                HostDialogSetState(dialog, ID_DETAILS, true, true);
            } else if (control == ID_SEND && !m_thread) {
                StartMail(dialog);
            } else if (control == ID_SEND || control == ID_CANCEL) {
                HostDialogEnd(dialog, 0);
            }
            break;
        case HostDialogEvent::Close:
            HostDialogEnd(dialog, 0);
            break;
        case HostDialogEvent::Timer:
            WatchMail(dialog);
            break;
        default:
            break;
        }
    }

    void StartMail(HostDialog* dialog) {
        char16_t notes[NOTES_MAX + 1];
        HostDialogGetText(dialog, ID_NOTES, notes, u32(std::size(notes)));
        m_mail.report = m_report;
        m_mail.notes = StrToUtf8(notes);
        m_mail.sender = HostDialogGetTicked(dialog, ID_INCLUDE_ADDRESS) && m_data.replyAddress[0] ? m_data.replyAddress
                                                                                                  : EdMailOwnAddress;
        m_mail.subject = StrFormat("Error:%s %S (%s:%u)%s", m_data.kind, ProductGetShortName(), m_data.file,
                                   m_data.line, m_mail.notes.empty() ? "" : " (notes)");
        HostDialogSetState(dialog, ID_INCLUDE_ADDRESS, false, false);
        HostDialogSetState(dialog, ID_CANCEL, false, false);
        HostDialogSetState(dialog, ID_NOTES, true, false);
        m_thread = HostThreadCreate([](void* self) -> u32 {
            CrashDialog& mine = *static_cast<CrashDialog*>(self);
            return mine.m_mailer.Send(StrToUtf8(DeployGet(Deploy::MailRelay)).c_str(), mine.m_mail) ? 0 : 1;
        }, this, u"Mail");
        if (!m_thread)
            return Finish(dialog, NOT_SENT);
        HostThreadStart(m_thread);
        m_deadline = HostClockMs() + MAIL_MS;
        HostDialogSetTimer(dialog, TICK_MS);
        WatchMail(dialog);
    }

    void WatchMail(HostDialog* dialog) {
        if (m_finished)
            return;
        const s32 left = s32(m_deadline - HostClockMs());
        u32 code = 0;
        const bool ended = HostThreadExitCode(m_thread, code);
        if (ended && code == 0) {
            Finish(dialog, SENT);
            HostDialogEnd(dialog, 0);
        } else if (ended || left <= 0) {
            Finish(dialog, NOT_SENT);
        } else if (const u32 seconds = u32(left) / 1000; seconds != m_shownSeconds) {
            m_shownSeconds = seconds;
            HostDialogSetText(dialog, ID_SEND, StrFormatW(m_texts[CANCEL_SENDING].c_str(), seconds).c_str());
        }
    }

    void Finish(HostDialog* dialog, Text text) {
        m_finished = true;
        HostDialogSetTimer(dialog, 0);
        HostDialogSetState(dialog, ID_SEND, false, false);
        HostDialogSetState(dialog, ID_CANCEL, true, true);
        HostMessageBox(m_texts[text].c_str(), ProductGetShortName(), text == NOT_SENT, false);
    }

    const CrashData& m_data;
    const std::string m_report;
    const bool m_canMail = *DeployGet(Deploy::MailRelay);
    std::u16string m_texts[EdErrorDialogTexts];
    HostFont* m_font = nullptr;
    EdMail m_mail;
    EdMailer m_mailer;
    HostWaitable* m_thread = nullptr;
    u32  m_deadline = 0, m_shownSeconds = ~0u;
    bool m_finished = false;
};

} // namespace

void EdErrorSetDialogText(u32 index, const char* text) {
    if (index < EdErrorDialogTexts)
        g_texts[index] = text;
}

void EdErrorSetReplyAddress(const char16_t* address) {
    OsStrToAnsi(g_replyAddress, address, sizeof g_replyAddress);
}

void* EdCrashDialogPack(const char* kind, const char* file, s32 line, const char* report, u32 size, u32& packed) {
    packed = u32(sizeof(CrashData)) + size;
    u8* pages = static_cast<u8*>(HostPagesAlloc(packed));
    if (!pages)
        return nullptr;
    CrashData& data = *reinterpret_cast<CrashData*>(pages);
    StrCopy(data.kind, kind, sizeof data.kind);
    StrCopy(data.file, file, sizeof data.file);
    StrCopy(data.replyAddress, g_replyAddress, sizeof data.replyAddress);
    char16_t folder[260];
    ExeGetDataFolder(folder, u32(std::size(folder)));
    StrPrintf(data.log, sizeof data.log, "%S/Quillmark.log", folder);
    std::replace(std::begin(data.log), std::end(data.log), '\\', '/');
    data.line = line;
    for (u32 i = 0; i < EdErrorDialogTexts; ++i)
        StrCopy(data.texts[i], g_texts[i], sizeof data.texts[i]);
    std::memcpy(pages + sizeof data, report, size);
    return pages;
}

void EdCrashDialogRun(const char* kind, const char* file, s32 line, const char* report, u32 size) {
    u32 packed;
    // A dialog that crashes would do so again, without end.
    const void* data = g_isDialog ? nullptr : EdCrashDialogPack(kind, file, line, report, size, packed);
    if (!data)
        HostProcessExit(1);
    HostTaskReplace("CrashDialog", data, packed);
}

u32 EdCrashDialogTask(const void* data, u32 size) {
    g_isDialog = true;
    if (size < sizeof(CrashData))
        return 1;
    CrashData copy;
    std::memcpy(&copy, data, sizeof copy);
    CrashDialog(copy, std::string(static_cast<const char*>(data) + sizeof copy, size - sizeof copy)).Run();
    return 1;                           // the program did crash
}
