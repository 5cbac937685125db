/*
 * Stores delivered events as a compact byte stream and plays such a stream back into a context.
 * EvtRecorderAppend gathers records in memory, and they leave as a whole file or in pieces through
 * a stream writer. For playback, EvtFile loads a file, checks its header and posts as many records
 * as the context accepts. EvtReplayFrame then takes them one by one and stops after a draw event,
 * or at an event whose time or signal hasn't come; that one stays queued for a later run.
 */
#include "Base/rtl/File.h"
#include "Base/rtl/Log.h"
#include "Base/rtl/Str.h"
#include "Engine/Frame/EvtInternal.h"

namespace {

constexpr u32 MAGIC = 0x65767472;       // "rtve"
constexpr u32 HEADER_BYTES = 8;
constexpr u8 LIVE_BIT = 0x80;

// Payload sizes by type of event
constexpr u32 VARIABLE_SIZE = 0xFFFFFFFF, V = VARIABLE_SIZE;
// Indexed by the type of event, so the order must match the enum. The assertion below checks just
// the number of entries; with two sizes swapped, EvtRecordParse would lose its place in the
// stream.
constexpr u32 PAYLOAD_SIZES[] = {4,  4,  4, 12, V,  4, 0,  16, 0,  0, V, 0, V, 12, 12, V, 0, 12, V,
                                 4, 12, 12, 0,  24, 24, 0, 24, 24, 24, 8, V, 0, 8, 0,  8, 4, 8};
static_assert(std::size(PAYLOAD_SIZES) == EvtTypeCount, "one size for each type of event");

// The header of a payload of variable size says how much data follows. Returns false if the payload doesn't have
// exactly that size, because handlers would read past the end.
bool IsPayloadComplete(u32 type, const u8* payload, u32 size) {
    auto matchesSize = [&](u32 headerSize, u32 sizeOffset) {
        u32 dataSize;
        // Comes first because `size - headerSize` would wrap for a payload shorter than its
        // header. With a header of 8 bytes and a payload of 20, dataSize has to be 12.
        if (size < headerSize)
            return false;
        // Records have no padding, so the payload may be unaligned and has to be copied.
        std::memcpy(&dataSize, payload + sizeOffset, sizeof dataSize);
        return dataSize == size - headerSize;
    };
    switch (type) {
    case EvtTypeStart: return matchesSize(sizeof(EvtStart), offsetof(EvtStart, size));
    case EvtTypePosted: return matchesSize(sizeof(EvtPosted), offsetof(EvtPosted, size));
    case EvtTypeImeReading: return matchesSize(sizeof(EvtImeReading), offsetof(EvtImeReading, size));
    case EvtTypeImeListChanged:
    case EvtTypeImeListOpened: return matchesSize(sizeof(EvtImeList), offsetof(EvtImeList, size));
    case EvtTypeImeComposition: {
        if (!matchesSize(sizeof(EvtImeComposition), offsetof(EvtImeComposition, size)))
            return false;
        EvtImeComposition head;
        std::memcpy(&head, payload, sizeof head);
        // Added in 64 bits, because in 32 bits a textSize of 0xFFFFFFFF and a secondSize of 5
        // would wrap and pass as 4.
        return u64(head.textSize) + head.secondSize == head.size;
    }
    }
    return true;
}

void AppendHeader(std::vector<u8>& target) {
    u32 header[2] = {MAGIC, ProductGetBuildId()};
    auto* bytes = reinterpret_cast<const u8*>(header);
    target.insert(target.end(), bytes, bytes + sizeof header);
}

}  // namespace

bool EvtRecorderAppend(EvtRecorder& recorder, u32 type, u32 size, const void* data, bool live) {
    ASSERT(type < EvtTypeCount && (PAYLOAD_SIZES[type] == VARIABLE_SIZE || PAYLOAD_SIZES[type] == size));
    bool hasVariableSize = PAYLOAD_SIZES[type] == VARIABLE_SIZE;
    // One byte for type and live bit, and two for the length if it varies: a fixed payload of 12
    // bytes takes 13, a variable one of 300 takes 303.
    u32 recordSize = 1 + (hasVariableSize ? 2 : 0) + size;
    // Checked before the first push_back, so a refused event leaves no partial record behind. The
    // length field has 16 bits, hence 0xFFFF.
    if (size > 0xFFFF || recorder.bytes.size() + recordSize > recorder.sizeLimit)
        return false;
    recorder.bytes.push_back(u8(type) | (live ? LIVE_BIT : 0));
    if (hasVariableSize) {
        recorder.bytes.push_back(u8(size));
        recorder.bytes.push_back(u8(size >> 8));
    }
    auto* bytes = static_cast<const u8*>(data);
    recorder.bytes.insert(recorder.bytes.end(), bytes, bytes + size);
    return true;
}

void EvtRecorderClear(EvtRecorder& recorder) { recorder.bytes = {}; }

bool EvtRecorderWriteFile(const EvtRecorder& recorder, const char16_t* path) {
    ASSERT(path && path[0]);
    std::vector<u8> content;
    content.reserve(HEADER_BYTES + recorder.bytes.size());
    AppendHeader(content);
    content.insert(content.end(), recorder.bytes.begin(), recorder.bytes.end());
    HandlePtr<HFile> file(FileOpen(path, ExeFileWrite));
    if (!file)
        return false;
    FileWrite(file.get(), content.data(), u32(content.size()));
    return true;
}

// The header goes out once per recorder, before the first records. The bytes are cleared
// afterwards, so sizeLimit applies to what has gathered since the last flush, not to the whole
// stream.
void EvtRecorderFlush(EvtRecorder& recorder, EvtStreamWriter& writer) {
    if (!recorder.isHeaderWritten) {
        std::vector<u8> header;
        AppendHeader(header);
        writer.Write(u32(header.size()), header.data());
        recorder.isHeaderWritten = true;
    }
    if (!recorder.bytes.empty())
        writer.Write(u32(recorder.bytes.size()), recorder.bytes.data());
    recorder.bytes.clear();
}

bool EvtRecordParseHeader(const u8*& cursor, const u8* end, u32& build) {
    u32 header[2];
    if (end - cursor < HEADER_BYTES)
        return false;
    std::memcpy(header, cursor, sizeof header);
    cursor += sizeof header;
    build = header[1];
    return header[0] == MAGIC && build == ProductGetBuildId();
}

// The cursor moves only past a complete record. On null it still points to the start of the
// record, so the caller can retry when more bytes are there; `type`, `size` and `live` may have
// been overwritten by then.
const void* EvtRecordParse(const u8*& cursor, const u8* end, u32& type, u32& size, bool& live) {
    if (cursor == end)
        return nullptr;
    const u8* data = cursor;
    type = *data & ~LIVE_BIT;
    live = *data & LIVE_BIT;
    ++data;
    if (type >= EvtTypeCount) {
        LogPrintfW(LOG_ERROR, u"Event log file invalid");
        return nullptr;
    }
    size = PAYLOAD_SIZES[type];
    if (size == VARIABLE_SIZE) {
        if (end - data < 2)
            return nullptr;
        // Low byte first: the bytes 2C 01 give 0x012C, which is 300.
        size = data[0] | data[1] << 8;
        data += 2;
    }
    if (size_t(end - data) < size)
        return nullptr;
    if (!IsPayloadComplete(type, data, size)) {
        LogPrintfW(LOG_ERROR, u"Event log file invalid");
        return nullptr;
    }
    cursor = data + size;
    return data;
}

struct EvtFile::Data {
    HFile file = nullptr;
    void* loaded = nullptr;
    const u8* cursor = nullptr;
    const u8* end = nullptr;
};

EvtFile::EvtFile(const char16_t* path) : m_data(std::make_unique<Data>()) {
    ASSERT(path);
    StrCopyW(m_path, path, std::size(m_path));
}

EvtFile::~EvtFile() {
    // FileFreeLoaded takes the file handle, so the contents have to go before the handle is
    // closed.
    if (m_data->loaded)
        FileFreeLoaded(m_data->file, m_data->loaded);
    HandleCloseSafe(m_data->file);
}

// Ends the program with a message that says what is wrong: the file isn't a recording, or is from another build.
[[noreturn]] static void ReportInvalidHeader(const char16_t* path, const u8* bytes, u32 size, u32 build) {
    // A file shorter than the header leaves this at 0 and is reported as invalid, not as one from
    // another build.
    u32 magic = 0;
    if (size >= HEADER_BYTES)
        std::memcpy(&magic, bytes, sizeof magic);
    if (magic != MAGIC)
        FATAL(StrFormat("Invalid playback file '%S'", path).c_str());
    FATAL(StrFormat("Incorrect build id for playback file '%S': found %u, expected %u", path, build,
                    ProductGetBuildId()).c_str());
}

void EvtFile::Attach(EvtContext* context) {
    ASSERT(context && !m_context && !m_data->file);
    m_context = context;
    Data& data = *m_data;
    data.file = FileOpen(m_path, ExeFileLoad);
    if (!data.file)
        FATAL(StrFormat("Failed to open playback file '%S'", m_path).c_str());
    u32 size = 0;
    data.loaded = FileLoad(data.file, &size);
    data.cursor = static_cast<const u8*>(data.loaded);
    data.end = data.cursor + size;
    u32 build = 0;
    const u8* begin = data.cursor;
    if (!EvtRecordParseHeader(data.cursor, data.end, build))
        ReportInvalidHeader(m_path, begin, size, build);
    EvtSetFastReplay(*context);
}

bool EvtFile::Refill(u32) {
    ASSERT(m_context && m_data->file);
    Data& data = *m_data;
    if (data.cursor == data.end)
        return false;
    // The context may take fewer bytes than offered; the next call then continues at the first one
    // it left. The result is false at the end of the file, or if nothing was accepted.
    u32 size = u32(data.end - data.cursor);
    EvtPostRecords(m_context, data.cursor, size);   // `size` receives the number of bytes that were accepted
    data.cursor += size;
    ASSERT(data.cursor <= data.end);
    return size != 0;
}

// Returns how many ms a recorded tick has to wait, so that the replay doesn't run faster than the recording.
static u32 GetRemainingMs(const EvtContext& context, u32 tickMs) {
    // Both values count from the start, so the two clocks needn't agree. With createdMs 1000 and
    // runStartMs 1500, 500 ms have passed. With startClock 5000, clock 5520 and a tick of 30, the
    // recording is at 550, so 50 ms remain.
    const u32 realMs = context.runStartMs - context.createdMs;
    const u32 recordedMs = context.clock + tickMs - context.startClock;
    return TimeBefore(realMs, recordedMs) ? recordedMs - realMs : 0;
}

// Delivers a recorded event, if the replay has reached it. Returns false if the event has to wait for a later run.
static bool ReplayEvent(EvtContext& context, u32 type, u32 size, const void* data, bool live) {
    switch (type) {
    case EvtTypeTick: {
        context.flags &= ~EvtContextReplayWaits;
        const bool isFast = context.flags & EvtContextFastReplay;
        const u32 remainingMs = isFast ? 0 : GetRemainingMs(context, *static_cast<const u32*>(data));
        if (remainingMs > 0) {
            context.maxWaitMs = remainingMs;
            context.flags |= EvtContextReplayWaits;
            return false;
        }
        break;
    }
    case EvtTypeShutdown:
    case EvtTypeInitialised:
    case EvtTypeReplayEnd:
        return true;    // the context creates these itself
    case EvtTypeStart:
        if (context.flags & EvtContextStarted)
            return true;    // a context starts only once
        break;
    case EvtTypeDraw:
        EvtDeliverQueue(context, EvtNewEvents);     // posts that the recording doesn't contain
        if (context.flags & EvtContextEnded)
            return false;
        break;
    case EvtTypeSignal: {
        // The awaited signal is stored and looked up under one lock, which ends with this block,
        // before EvtDeliver runs. If the signal is missing, awaitedSignal stays set while the
        // event waits.
        std::lock_guard guard(context.signalLock);
        context.awaitedSignal = *static_cast<const u32*>(data);     // EvtSignal wakes the context when it gets it
        if (!context.signals.Get(context.awaitedSignal))
            return false;
        context.awaitedSignal = 0;
        break;
    }
    }
    // Drop events before the start event, because the context's clock isn't set yet.
    if (type == EvtTypeStart || context.flags & EvtContextStarted)
        EvtDeliver(context, type, size, data, EvtFromRecording | (live ? u32(EvtLive) : 0));
    // An event dropped for coming before the start counts as replayed too; false would keep it at
    // the head of the queue and stall the replay.
    return true;
}

// Replays the recorded events up to the next draw event, or until one of them has to wait.
void EvtReplayFrame(EvtContext& context) {
    EvtQueueReader reader(context.replay);
    u32 type, size;
    bool live;
    while (const void* data = reader.EvtQueueReaderNext(type, size, live)) {
        // Skipped events are used up without effect. That includes draw events, which then don't
        // end the loop either.
        if (context.flags & EvtContextLiveOnly && !live)
            continue;
        if (!ReplayEvent(context, type, size, data, live)) {
            reader.EvtQueueReaderUnread();
            break;
        }
        if (type == EvtTypeDraw)
            break;
    }
}
