#pragma once
#include "Host/HostNet.h"

#include <mutex>
#include <string>

// Mails a crash report through the maker's relay.

struct EdMail {
    std::string report;
    std::string sender;             // shown in the text; the envelope always names the program's own address
    std::string subject;
    std::string notes;              // the player's, in UTF-8; may be empty
};

extern const char EdMailOwnAddress[];

class EdMailer {
public:
    // A relay is a host name with an optional colon and port. Blocks; true when the relay took the mail.
    bool Send(const char* relay, const EdMail& mail);
    void Stop();                    // any thread: ends the conversation

private:
    bool Connect(const char* relay);
    bool Await(const char* pattern);
    bool Say(const std::string& text);
    bool Talk(const EdMail& mail);

    std::mutex m_lock;              // of the socket's life
    HostSocket* m_socket = nullptr;
    bool m_stopped = false;
    std::string m_received;
};
