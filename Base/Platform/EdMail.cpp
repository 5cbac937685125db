#include "Base/Platform/EdMail.h"
#include "Base/rtl/Str.h"

const char EdMailSenderAddress[] = "client@tolvane.example";

namespace {

constexpr char DOMAIN_NAME[] = "tolvane.example";
constexpr char RECIPIENTS[] = "errors@tolvane.example";     // several are separated by semicolons
constexpr u16 MAIL_PORT = 25;
constexpr u16 ADDRESS_FAMILY = 2;       // IPv4
constexpr char RELAY_MARK = 0x08;       // a relay on a port other than MAIL_PORT expects this byte before the mail
constexpr size_t REPLY_CAPACITY = 1460;

// Converts text for the mail protocol: every line ends in CR LF, and a dot at the start of a line is doubled, because a
// line with a single dot would end the mail.
std::string ToMailLines(const std::string& text) {
    std::string lines;
    bool isLineStart = true;
    for (size_t i = 0; i < text.size(); ++i) {
        const char c = text[i];
        if (c == '\r' || c == '\n') {
            lines += "\r\n";
            isLineStart = true;
            if (c == '\r' && text[i + 1] == '\n')
                ++i;
            continue;
        }
        if (isLineStart && c == '.')
            lines += '.';
        lines += c;
        isLineStart = false;
    }
    return isLineStart ? lines : lines + "\r\n";
}

u16 ToNetworkOrder(u32 port) {
    return u16(port << 8 | (port >> 8 & 0xFF));
}

} // namespace

void EdMailer::Stop() {
    const std::lock_guard guard(m_lock);
    m_isStopped = true;
    if (m_socket)
        HostSocketShutdown(m_socket);
}

// Connects to the first address of the relay that accepts a connection, and sends RELAY_MARK if the relay expects it.
// Returns false if no address accepts a connection, or if Stop was called.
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
            m_socket = m_isStopped ? nullptr : HostSocketCreate(0, 0, true);
        }
        if (!m_socket)
            return false;
        if (HostSocketConnect(m_socket, {ADDRESS_FAMILY, ToNetworkOrder(port), ips[i], {}}) != 0)
            continue;
        const bool isPublishersRelay = port != MAIL_PORT;       // only this relay uses another port
        return !isPublishersRelay || SendText(std::string(1, RELAY_MARK));      // it expects the mark first
    }
    return false;
}

bool EdMailer::SendText(const std::string& text) {
    return HostSocketSend(m_socket, text.data(), u32(text.size())) == s32(text.size());
}

// Returns true if the text begins with the pattern, in which a question mark matches any character.
static bool StartsWithPattern(const std::string& text, const char* pattern) {
    for (size_t i = 0; pattern[i]; ++i) {
        if (i == text.size() || (pattern[i] != '?' && pattern[i] != text[i]))
            return false;
    }
    return true;
}

// Skips lines until one begins with the pattern. If a reply has several lines, only the last one has a space after its
// number.
bool EdMailer::WaitForReply(const char* pattern) {
    for (;;) {
        if (StartsWithPattern(m_received, pattern)) {
            m_received.erase(0, StrLen(pattern));
            return true;
        }
        if (const size_t lineEnd = m_received.find('\n'); lineEnd != m_received.npos) {
            m_received.erase(0, lineEnd + 1);
            continue;
        }
        if (m_received.size() >= REPLY_CAPACITY)
            return false;
        char part[REPLY_CAPACITY];
        const s32 count = HostSocketReceive(m_socket, part, u32(REPLY_CAPACITY - m_received.size()));
        if (count <= 0)
            return false;
        m_received.append(part, size_t(count));
    }
}

bool EdMailer::SendCommand(const std::string& text, const char* expectedReply) {
    return SendText(text + "\r\n") && WaitForReply(expectedReply);
}

bool EdMailer::SendRecipients(const char* expectedReply) {
    for (const char* recipient = RECIPIENTS; *recipient;) {
        recipient += std::strspn(recipient, " ");
        const size_t length = std::strcspn(recipient, ";");
        if (!SendCommand("rcpt to:<" + std::string(recipient, length) + ">", expectedReply))
            return false;
        recipient += length;
        if (*recipient == ';')
            ++recipient;
    }
    return true;
}

// Sends an email. The relay first sends a greeting, and then a reply to each command.
bool EdMailer::Transfer(const EdMail& mail) {
    constexpr char OK[] = "2?? ", SEND_CONTENT[] = "354 ";
    if (!WaitForReply(OK))
        return false;
    if (!SendCommand(StrFormat("helo %s", DOMAIN_NAME), OK))
        return false;
    if (!SendCommand(StrFormat("mail from:<%s>", EdMailSenderAddress), OK))
        return false;
    if (!SendRecipients(OK))
        return false;
    if (!SendCommand("data", SEND_CONTENT))
        return false;
    std::string text =
        StrFormat("From: %s <%s>\r\nTo: %s\r\nSubject: %s\r\nContent-Type: text/plain; charset=\"utf-8\"\r\n\r\n",
                  EdMailSenderAddress, EdMailSenderAddress, RECIPIENTS, mail.subject);
    text += ToMailLines(mail.report) + ToMailLines(StrFormat("\r\n*--> Email from <--*\r\n%s\r\n\r\n", mail.sender));
    if (!mail.notes.empty())
        text += ToMailLines("User notes:\r\n" + mail.notes + "\r\n");
    return SendCommand(text + ".", OK) && SendText("quit\r\n");      // a single dot ends the mail
}

bool EdMailer::Send(const char* relay, const EdMail& mail) {
    const bool sent = Connect(relay) && Transfer(mail);
    const std::lock_guard guard(m_lock);
    HostSocketClose(m_socket);
    m_socket = nullptr;
    return sent;
}
