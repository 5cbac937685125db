#pragma once
#include "Host/HostNet.h"

#include <mutex>
#include <string>

// Sends a crash report by mail, through the publisher's relay.

struct EdMail {
    std::string report;
    std::string sender;             // only in the text; the envelope always has the program's own address
    std::string subject;
    std::string notes;              // written by the player, in UTF-8; may be empty
};

extern const char EdMailSenderAddress[];

class EdMailer {
public:
    // `relay` is a host name, optionally with a colon and a port. Blocks. Returns true if the relay accepted the mail.
    bool Send(const char* relay, const EdMail& mail);
    void Stop();                    // ends the connection; may be called from any thread

private:
    bool Connect(const char* relay);
    bool WaitForReply(const char* pattern);
    bool SendText(const std::string& text);
    bool SendCommand(const std::string& text, const char* expectedReply);
    bool SendRecipients(const char* expectedReply);
    bool Transfer(const EdMail& mail);

    std::mutex m_lock;              // guards m_socket
    HostSocket* m_socket = nullptr;
    bool m_isStopped = false;
    std::string m_received;
};
