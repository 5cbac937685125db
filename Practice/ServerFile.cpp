/*
 * Received bytes are cut into complete messages, logged, offered to an optional hook and then
 * dispatched by type. Requests go into a queue on the link, which is emptied one file at a time,
 * so that a new file starts only while nothing else is being sent. A file travels as one message
 * with its sizes and checksum, followed by its compressed data in chunks. If the client's old
 * version is known here, it serves as the base for the compression. Queue and sequence number live
 * in the link, so the functions keep no state of their own.
 */
#include "Base/Archive/FcProtocol.h"
#include "Base/compress/CmpApi.h"
#include "Base/rtl/Crc.h"
#include "Base/rtl/Format.h"
#include "Practice/ServerLink.h"
#include "Practice/ServerText.h"
#include "Practice/ServerWorld.h"

#include <algorithm>
#include <cstring>

// The file server: announces the newest versions, and sends the files that clients request.

namespace {

const char* GetMessageName(u8 type) {
    switch (type) {
    case FC_HELLO: return "hello";
    case FC_VERSIONS: return "versions";
    case FC_REQUEST: return "request";
    case FC_FILE: return "file";
    case FC_DATA: return "data";
    case FC_ACKNOWLEDGE: return "acknowledge";
    case FC_KEEP_ALIVE: return "heartbeat";
    case FC_FLUSH: return "flush";
    case FC_WINDOW: return "window";
    }
    // An unknown type gets an empty name, but the log still receives its number.
    return "";
}

// Describes the fields of a message for the log. All of them are numbers of the type u32, except in file data.
std::string DescribeFields(const FcHeader* message) {
    // The size includes the header, so it must be at least that large, or the subtraction wraps
    // around. ServerFileHandleMessages rejects smaller messages before they are logged.
    const u32 size = message->size - u32(sizeof *message);
    // This must come before any field is read: ServerFileSend logs a data message with only its
    // header in memory.
    if (message->type == FC_DATA)
        return StrFormat("<%u bytes>", size);
    std::string fields;
    const u8* position = reinterpret_cast<const u8*>(message + 1);
    // Bytes at the end that don't fill a whole number are left out: 10 bytes after the header give
    // two numbers.
    for (u32 i = 0; i < size / sizeof(u32); ++i) {
        u32 value;
        std::memcpy(&value, position, sizeof value);
        position += sizeof value;
        fields += StrFormat(i ? ", %u" : "%u", value);
    }
    return fields;
}

void Log(const ServerLink& link, char direction, const FcHeader* message) {
    // Leaving here also saves the work of formatting the fields when nobody listens.
    if (!link.Options().log)
        return;
    const char* name = GetMessageName(message->type);
    link.Options().log(ServerDescribe("file", direction, message->type, name, DescribeFields(message)));
}

// T must begin with its header and hold its fields directly, because its bytes are sent as they
// lie in memory.
template <typename T>
void Send(ServerLink& link, const T& message) {
    Log(link, '>', &message.header);
    link.SendRaw(&message, sizeof message);
}

// Sends the list of files, or a file. `baseId` is the version that the client already has. If the server has it too, it
// only sends the changes.
void SendVersion(ServerLink& link, u8 sequence, u32 versionId, u32 baseId) {
    constexpr u32 sendAll = ~0u;
    const ServerOptions& options = link.Options();
    // The list isn't among the files. It is built anew for each request, and always sent whole,
    // whatever `baseId` says.
    if (versionId == options.listVersion) {
        const std::vector<u8> list = ServerFileList(options.files);
        return ServerFileSend(link, sequence, versionId, list, ServerFileChecksum(versionId, list));
    }
    const auto file = std::ranges::find(options.files, versionId, &ServerFile::versionId);
    if (file == options.files.end())
        return link.Close();                                // the protocol can't report a missing file
    std::span<const u8> oldBytes;
    const auto base = std::ranges::find(options.oldFiles, baseId, &ServerFile::versionId);
    // With an unknown `baseId`, the base stays empty and the file is compressed on its own.
    if (base != options.oldFiles.end())
        oldBytes = base->bytes;
    const u32 checksum = ServerFileChecksum(versionId, file->bytes);
    ServerFileSend(link, sequence, versionId, file->bytes, checksum, sendAll, oldBytes);
}

void SendNewestVersions(ServerLink& link, u8 sequence) {
    const ServerOptions& options = link.Options();
    Send(link, FcVersionsMessage{.header = {sequence, FC_VERSIONS, sizeof(FcVersionsMessage)},
                                 .third = 0,
                                 .list = options.listVersion,
                                 .fallbackBuild = options.build,
                                 .unused = {},
                                 .build = options.build});
}

// Adds the files that the message requests to those that the server still has to send.
void AddRequestedFiles(ServerLink& link, const FcHeader* message) {
    const u8* bytes = reinterpret_cast<const u8*>(message);
    ServerRequestedFile file;
    // An incomplete entry at the end of the message is ignored.
    for (size_t offset = sizeof *message; offset + sizeof file <= message->size; offset += sizeof file) {
        std::memcpy(&file, bytes + offset, sizeof file);
        link.requestedFiles.push_back(file);
    }
}

void CancelRequests(ServerLink& link, u8 sequence) {
    constexpr u32 noVersion = 0;                            // no file is still being sent
    link.requestedFiles.clear();
    const struct { FcHeader header; u32 versionBeingSent; } answer = {{sequence, FC_FLUSH, sizeof answer}, noVersion};
    Send(link, answer);
}

void HandleMessage(ServerLink& link, const FcHeader* message) {
    switch (message->type) {
    case FC_HELLO:
        return SendNewestVersions(link, message->sequence);
    case FC_REQUEST:
        AddRequestedFiles(link, message);
        // If a file is still being sent, this does nothing and the new requests wait in the queue.
        return ServerFileSendNext(link);
    case FC_FLUSH:
        return CancelRequests(link, message->sequence);
    default:
        return;
    }
}

}  // namespace

void ServerFileSendNext(ServerLink& link) {
    if (link.IsSending() || link.requestedFiles.empty())
        return;
    // This has to be a copy, since pop_front destroys the entry.
    const ServerRequestedFile file = link.requestedFiles.front();
    link.requestedFiles.pop_front();
    SendVersion(link, link.fileSequence, file.versionId, file.baseId);
}

// Handles all complete messages, and removes them from the received bytes.
void ServerFileHandleMessages(ServerLink& link, std::string& received) {
    FcHeader header;
    while (received.size() >= sizeof header) {
        std::memcpy(&header, received.data(), sizeof header);
        // A size of 0 would otherwise remove nothing from the received bytes, and the loop would
        // never end.
        if (header.size < sizeof header)
            return link.Close();
        if (received.size() < header.size)
            return;
        // The copy keeps the message valid after its bytes are erased from `received`.
        const std::vector<u8> bytes(received.begin(), received.begin() + header.size);
        received.erase(0, header.size);
        const auto* message = reinterpret_cast<const FcHeader*>(bytes.data());
        Log(link, '<', message);
        // Set this before the message is handled, because a request can start a file at once, and
        // ServerFileSendNext uses this number.
        link.fileSequence = message->sequence;
        // If the hook returns true, the message counts as answered and the usual handling is
        // skipped.
        if (!link.Options().answerFile || !link.Options().answerFile(link, message))
            HandleMessage(link, message);
    }
}

// The second call continues the first checksum over the version, so equal bytes under two versions
// have different checksums. The bytes are the uncompressed ones.
u32 ServerFileChecksum(u32 versionId, std::span<const u8> bytes) {
    return Crc32(Crc32(0, bytes.data(), bytes.size()), &versionId, sizeof versionId);
}

// Derives the version from the contents, so unchanged bytes keep their version. Results range from
// 0x02000000 to 0x7EFFFFFF: a checksum of 0x80000000 leaves the remainder 0x03000000 and gives
// 0x05000000.
u32 ServerFileVersion(std::span<const u8> bytes) {
    constexpr u32 firstVersion = 0x0200'0000, versionCount = 0x7D00'0000;
    return firstVersion + Crc32(0, bytes.data(), bytes.size()) % versionCount;
}

// Returns the dependency list in the format that Base/Archive/FcDep.h describes.
std::vector<u8> ServerFileList(std::span<const ServerFile> files) {
    // A 0 starts the list and another one ends each file's entry. Version 7 of file 5 with the
    // dependency 3 becomes 0, 7, 5, 3, 0, and without files a single 0 remains.
    std::vector<u32> values = {0};
    for (const ServerFile& file : files) {
        values.insert(values.end(), {file.versionId, file.fileId});
        values.insert(values.end(), file.dependencies.begin(), file.dependencies.end());
        values.push_back(0);
    }
    const auto* bytes = reinterpret_cast<const u8*>(values.data());
    return {bytes, bytes + values.size() * 4};
}

// `sentBytes` limits only the data, not the announced size: with 1000 compressed bytes and a limit
// of 300, the client is told 1000 but receives 300.
void ServerFileSend(ServerLink& link, u8 sequence, u32 versionId, std::span<const u8> bytes, u32 checksum,
                    u32 sentBytes, std::span<const u8> base) {
    std::vector<u8> compressed(bytes.size());
    u32 compressedSize;
    CmpCompress(compressed.data(), &compressedSize, bytes.data(), u32(bytes.size()), base.data(), u32(base.size()), 0);
    const FcHeader fileHeader = {sequence, FC_FILE, sizeof(FcFileMessage)};
    Send(link, FcFileMessage{fileHeader, versionId, u32(bytes.size()), compressedSize, checksum});
    constexpr u32 maxChunkSize = FcMaxMessageSize - sizeof(FcHeader);
    for (u32 offset = 0, end = std::min(compressedSize, sentBytes); offset < end;) {
        const u32 chunkSize = std::min(maxChunkSize, end - offset);
        // The size counts header and chunk together, which is why `maxChunkSize` leaves room for
        // the header.
        const FcHeader header = {sequence, FC_DATA, u16(sizeof header + chunkSize)};
        Log(link, '>', &header);
        link.SendRaw(&header, sizeof header);
        link.SendRaw(compressed.data() + offset, chunkSize);
        offset += chunkSize;
    }
}
