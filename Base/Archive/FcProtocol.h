#pragma once
#include "Base/rtl/Types.h"

// What is said to a file server, over a plain connection. Every message begins with a header; its numbers, like all
// that follow, have their low byte first.
//
// The client numbers its messages with one byte, which it counts on now and then, and the server's messages carry the
// number of the newest one that it has seen. So the client learns how long a message takes to the server and back.

enum FcMessage : u8 {
    FC_HELLO = 0,           // client: u32 1, 0, 0
    FC_VERSIONS = 2,        // server: FcVersionsMessage
    FC_REQUEST = 3,         // client: up to 16 times the version wanted and the one it may be a patch of, 0 for none
    FC_FILE = 5,            // server: FcFileMessage; its bytes follow
    FC_DATA = 6,            // server: the next bytes of the file
    FC_ACKNOWLEDGE = 7,     // client: u32 bytes received since the last one
    FC_KEEP_ALIVE = 8,      // client
    FC_FLUSH = 15,          // client: forget what was requested; server: u32 the file that is still under way, or 0
    FC_WINDOW = 16,         // client: u32 4, u32 bytes that may be under way before they are acknowledged
};

struct FcHeader {
    u8  sequence;
    FcMessage type;
    u16 size;               // of the whole message
};
static_assert(sizeof(FcHeader) == 4);

constexpr u8  FcPreamble[5] = {1, 0, 0, 0, 0};      // before the first message; it tells the server whom it has there
constexpr u8  FcFirstSequence = 241;
constexpr u32 FcMaxMessageSize = 32'772;
constexpr u32 FcMaxFileSize = 63 << 20;
constexpr u32 FcFilesPerRequest = 16;

struct FcVersionsMessage {
    FcHeader header;
    u32 third;              // kept, not used
    u32 list;               // the version of the dependency list
    u32 buildOfOld;         // counts when the last word is 0
    u32 unused[3];
    u32 build;              // the newest program's number, and the version of the file that holds it
};
static_assert(sizeof(FcVersionsMessage) == 32);

struct FcFileMessage {
    FcHeader header;
    u32 version;
    u32 size;
    u32 storedSize;         // what is sent: packed, or as long as the file when it is not
    u32 checksum;           // CRC-32 of the file and, behind it, its version
};
static_assert(sizeof(FcFileMessage) == 20);
