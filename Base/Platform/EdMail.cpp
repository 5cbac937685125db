#include "Base/Platform/EdMail.h"
#include "Base/rtl/Str.h"

const char EdMailOwnAddress[] = "client@tolvane.example";

namespace {

constexpr char DOMAIN_NAME[] = "tolvane.example";
constexpr char RECIPIENTS[] = "errors@tolvane.example";     // several are separated by semicolons
constexpr u16 MAIL_PORT = 25;
constexpr char RELAY_MARK = 0x08;       // tells the relay on its own port that a mail follows
constexpr size_t REPLY_ROOM = 1460;

// As the protocol wants a text: every line ends in CR LF, and none is a single dot, which would end the mail.
std::string MailLines(const std::string& text) {
    std::string lines;
    bool begins = true;
    for (size_t i = 0; i < text.size(); ++i) {
        if (begins && text[i] == '.')
            lines += '.';
        begins = text[i] == '\n' || (text[i] == '\r' && text[i + 1] != '\n');
        if (text[i] == '\r' || (text[i] == '\n' && (i == 0 || text[i - 1] != '\r')))
            lines += "\r\n";
        else if (text[i] != '\n')
            lines += text[i];
    }
    return begins || text.empty() ? lines : lines + "\r\n";
}

u16 NetworkOrder(u32 port) {
    return u16(port << 8 | (port >> 8 & 0xFF));
}

} // namespace

void EdMailer::Stop() {
    const std::lock_guard guard(m_lock);
    m_stopped = true;
    if (m_socket)
        HostSocketShutdown(m_socket);
}

bool EdMailer::Connect(const char* relay) {
    const std::string text = relay;
    const size_t colon = text.find(':');
    const u32 port = colon == text.npos ? MAIL_PORT : StrParseUint(text.c_str() + colon + 1);
    u32 ips[16];
    const u32 count = HostLookupSync(text.substr(0, colon).c_str(), ips, u32(std::size(ips)));
    for (u32 i = 0; i < count; ++i) {
        {
            const std::lock_guard guard(m_lock);
            HostSocketClose(m_socket);
            m_socket = m_stopped ? nullptr : HostSocketCreate(0, 0, true);
        }
        if (!m_socket)
            return false;
        if (HostSocketConnect(m_socket, {2, NetworkOrder(port), ips[i], {}}) == 0)
            return port == MAIL_PORT || Say(std::string(1, RELAY_MARK));
    }
    return false;
}

bool EdMailer::Say(const std::string& text) {
    return HostSocketSend(m_socket, text.data(), u32(text.size())) == s32(text.size());
}

// Waits for a line that begins so; a question mark stands for any character. Of a reply with several lines only the
// last has a blank behind its number.
bool EdMailer::Await(const char* pattern) {
    for (;;) {
        const size_t size = StrLen(pattern);
        bool matches = m_received.size() >= size;
        for (size_t i = 0; matches && i < size; ++i)
            matches = pattern[i] == '?' || pattern[i] == m_received[i];
        if (matches) {
            m_received.erase(0, size);
            return true;
        }
        if (const size_t end = m_received.find('\n'); end != m_received.npos) {
            m_received.erase(0, end + 1);
            continue;
        }
        char part[REPLY_ROOM];
        const s32 count =
            m_received.size() < REPLY_ROOM ? HostSocketReceive(m_socket, part, u32(REPLY_ROOM - m_received.size())) : 0;
        if (count <= 0)
            return false;
        m_received.append(part, size_t(count));
    }
}

bool EdMailer::Talk(const EdMail& mail) {
    constexpr char OK[] = "2?? ";
    if (!Await(OK) || !Say(StrFormat("helo %s\r\n", DOMAIN_NAME)) || !Await(OK) ||
        !Say(StrFormat("mail from:<%s>\r\n", EdMailOwnAddress)))
        return false;
    for (const char* at = RECIPIENTS; *at;) {
        at += std::strspn(at, " ");
        const size_t size = std::strcspn(at, ";");
        if (!Await(OK) || !Say("rcpt to:<" + std::string(at, size) + ">\r\n"))
            return false;
        at += size + (at[size] == ';');
    }
    if (!Await(OK) || !Say("data\r\n") || !Await("354 "))
        return false;
    std::string text =
        StrFormat("From: %s <%s>\r\nTo: %s\r\nSubject: %s\r\nContent-Type: text/plain; charset=\"utf-8\"\r\n\r\n",
                  EdMailOwnAddress, EdMailOwnAddress, RECIPIENTS, mail.subject);
    text += MailLines(mail.report) + MailLines(StrFormat("\r\n*--> Email from <--*\r\n%s\r\n\r\n", mail.sender));
    if (!mail.notes.empty())
        text += MailLines("User notes:\r\n" + mail.notes + "\r\n");
    return Say(text + ".\r\n") && Await(OK) && Say("quit\r\n");
}

bool EdMailer::Send(const char* relay, const EdMail& mail) {
    const bool sent = Connect(relay) && Talk(mail);
    const std::lock_guard guard(m_lock);
    HostSocketClose(m_socket);
    m_socket = nullptr;
    return sent;
}
