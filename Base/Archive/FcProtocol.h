#pragma once
#include "Base/rtl/Types.h"

// The protocol of the file servers, on an unencrypted connection. Every message begins with a header. All numbers are
// little-endian.
//
// Each message of the client has a sequence number. The client may increase this number once the server has received
// the current one. The server's messages contain the newest number that the server has received, so the client can
// measure the round-trip time.

enum FcMessage : u8 {
    FC_HELLO = 0,           // client: u32 1, 0, 0
    FC_IGNORED_1 = 1,       // server: has no effect; at least 8 bytes with the header
    FC_VERSIONS = 2,        // server: FcVersionsMessage
    FC_REQUEST = 3,         // client: up to 16 pairs: a version, and the one that it may be sent as a patch of, or 0
    FC_FILE = 5,            // server: FcFileMessage, announces a file; its bytes follow in FC_DATA messages
    FC_DATA = 6,            // server: the next bytes of the file
    FC_ACKNOWLEDGE = 7,     // client: u32 bytes received since the last acknowledgement
    FC_KEEP_ALIVE = 8,      // client
    FC_IGNORED_9 = 9,       // server: has no effect
    FC_FLUSH = 15,          // client: cancel all requests; server: u32 the version still being sent, or 0
    FC_WINDOW = 16,         // client: u32 4, u32 bytes that may be in transit before they are acknowledged
};

struct FcHeader {
    u8  sequence;
    FcMessage type;
    u16 size;               // of the whole message, in bytes
};
static_assert(sizeof(FcHeader) == 4);

constexpr u8  FcPreamble[5] = {1, 0, 0, 0, 0};      // sent before the first message; identifies the client
constexpr u8  FcFirstSequence = 241;
constexpr u32 FcMaxMessageSize = 32'772;
constexpr u32 FcMaxFileSize = 63 << 20;
constexpr u32 FcFilesPerRequest = 16;

struct FcVersionsMessage {
    FcHeader header;
    u32 third;              // stored, not used
    u32 list;               // the version of the dependency list
    u32 fallbackBuild;      // used if `build` is 0
    u32 unused[3];
    u32 build;              // number of the newest program, which is also the version of its file
};
static_assert(sizeof(FcVersionsMessage) == 32);

struct FcFileMessage {
    FcHeader header;
    u32 version;
    u32 size;
    u32 storedSize;         // bytes that are sent: the compressed size, or `size` if the file isn't compressed
    u32 checksum;           // CRC-32 of the file followed by its version
};
static_assert(sizeof(FcFileMessage) == 20);
