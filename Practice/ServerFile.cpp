#include "Practice/ServerLink.h"
#include "Practice/ServerWorld.h"

#include <cstring>

// The file server. Everything that the client needs lies in its archive already, so it only tells which versions are
// the newest. A message begins with a sequence number, its type and its whole length.

namespace {

enum Type : u8 { HELLO = 0, VERSIONS = 2, FLUSH = 15 };
constexpr u32 BUILD = 379662;                   // the client's own: there is no newer one
constexpr u32 LIST_VERSION = 0x01000001;        // of the dependency list

struct Header {
    u8  sequence;
    Type type;
    u16 size;
};

}  // namespace

void ServerFileAnswer(ServerLink& link, std::string& received) {
    Header header;
    while (received.size() >= sizeof header) {
        std::memcpy(&header, received.data(), sizeof header);
        if (header.size < sizeof header)
            return link.Close();
        if (received.size() < header.size)
            return;
        received.erase(0, header.size);
        if (header.type == HELLO) {
            const struct { Header header; u32 words[7]; } answer = {
                {header.sequence, VERSIONS, sizeof answer}, {0, LIST_VERSION, BUILD, 0, 0, 0, BUILD}};
            link.SendRaw(&answer, sizeof answer);
        } else if (header.type == FLUSH) {
            const struct { Header header; u32 word; } answer = {{header.sequence, FLUSH, sizeof answer}, 0};
            link.SendRaw(&answer, sizeof answer);
        }
    }
}
