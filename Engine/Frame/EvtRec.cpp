#include "Base/rtl/File.h"
#include "Base/rtl/Log.h"
#include "Base/rtl/Str.h"
#include "Engine/Frame/EvtInternal.h"

namespace {

constexpr u32 MAGIC = 0x65767472;       // "rtve"
constexpr u32 HEADER_BYTES = 8;
constexpr u8 LIVE_BIT = 0x80;

constexpr u32 VARIES = 0xFFFFFFFF, V = VARIES;
constexpr u32 SIZES[] = {4, 4, 4, 12, V, 4, 0, 16, 0, 0,  V, 0, V, 12, 12, V, 0,  12, V,
                                     4, 12, 12, 0, 24, 24, 0, 24, 24, 24, 8, V, 0, 8,  0, 8,  4, 8};
static_assert(std::size(SIZES) == EvtTypeCount, "each has a row");

// Records whose size varies say inside how much follows their header. A damaged one must not make its reader run on.
bool PayloadIsWhole(u32 type, const u8* payload, u32 size) {
    auto follows = [&](u32 header, u32 at) {
        u32 tail;
        if (size < header)
            return false;
        std::memcpy(&tail, payload + at, sizeof tail);
        return tail == size - header;
    };
    switch (type) {
    case EvtTypeStart: return follows(sizeof(EvtStart), offsetof(EvtStart, size));
    case EvtTypePosted: return follows(sizeof(EvtPosted), offsetof(EvtPosted, size));
    case EvtTypeImeReading: return follows(sizeof(EvtImeReading), offsetof(EvtImeReading, size));
    case EvtTypeImeListChanged:
    case EvtTypeImeListOpened: return follows(sizeof(EvtImeList), offsetof(EvtImeList, size));
    case EvtTypeImeComposition: {
        if (!follows(sizeof(EvtImeComposition), offsetof(EvtImeComposition, size)))
            return false;
        EvtImeComposition head;
        std::memcpy(&head, payload, sizeof head);
        return u64(head.textSize) + head.secondSize == head.size;
    }
    }
    return true;
}

void AppendHeader(std::vector<u8>& out) {
    u32 header[2] = {MAGIC, ProductGetBuildId()};
    auto* bytes = reinterpret_cast<const u8*>(header);
    out.insert(out.end(), bytes, bytes + sizeof header);
}

}  // namespace

bool EvtRecorderAppend(EvtRecorder& recorder, u32 type, u32 size, const void* data, bool live) {
    ASSERT(type < EvtTypeCount && (SIZES[type] == VARIES || SIZES[type] == size));
    bool varies = SIZES[type] == VARIES;
    u32 length = 1 + (varies ? 2 : 0) + size;
    if (size > 0xFFFF || recorder.bytes.size() + length > recorder.limit)
        return false;
    recorder.bytes.push_back(u8(type) | (live ? LIVE_BIT : 0));
    if (varies) {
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

void EvtRecorderFlush(EvtRecorder& recorder, EvtStreamWriter& writer) {
    if (!recorder.headerSent) {
        std::vector<u8> header;
        AppendHeader(header);
        writer.Write(u32(header.size()), header.data());
        recorder.headerSent = true;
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

const void* EvtRecordParse(const u8*& cursor, const u8* end, u32& type, u32& size, bool& live) {
    if (cursor == end)
        return nullptr;
    const u8* at = cursor;
    type = *at & ~LIVE_BIT;
    live = *at & LIVE_BIT;
    ++at;
    if (type >= EvtTypeCount) {
        LogPrintfW(LOG_ERROR, u"Event log file invalid");
        return nullptr;
    }
    size = SIZES[type];
    if (size == VARIES) {
        if (end - at < 2)
            return nullptr;
        size = at[0] | at[1] << 8;
        at += 2;
    }
    if (size_t(end - at) < size)
        return nullptr;
    if (!PayloadIsWhole(type, at, size)) {
        LogPrintfW(LOG_ERROR, u"Event log file invalid");
        return nullptr;
    }
    cursor = at + size;
    return at;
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
    if (m_data->loaded)
        FileFreeLoaded(m_data->file, m_data->loaded);
    HandleCloseSafe(m_data->file);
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
    if (!EvtRecordParseHeader(data.cursor, data.end, build)) {
        u32 magic = 0;
        if (size >= HEADER_BYTES)
            std::memcpy(&magic, begin, sizeof magic);
        if (magic != MAGIC)
            FATAL(StrFormat("Invalid playback file '%S'", m_path).c_str());
        FATAL(StrFormat("Incorrect build id for playback file '%S': found %u, expected %u", m_path, build,
                        ProductGetBuildId()).c_str());
    }
    EvtSetFastReplay(*context);
}

bool EvtFile::Refill(u32) {
    ASSERT(m_context && m_data->file);
    Data& data = *m_data;
    if (data.cursor == data.end)
        return false;
    u32 taken = u32(data.end - data.cursor);
    EvtPostRecords(m_context, data.cursor, taken);
    data.cursor += taken;
    ASSERT(data.cursor <= data.end);
    return taken != 0;
}

// Whether the event was used; a refused one is the first of the next run.
static bool Replay(EvtContext& context, u32 type, u32 size, const void* data, bool live) {
    switch (type) {
    case EvtTypeTick: {
        context.flags &= ~EvtContextReplayWaits;
        if (context.flags & EvtContextFastReplay)
            break;
        u32 real = context.runTime - context.startTime;
        u32 recorded = context.clock + *static_cast<const u32*>(data) - context.startClock;
        if (TimeBefore(real, recorded)) {
            context.waitLimit = recorded - real;
            context.flags |= EvtContextReplayWaits;
            return false;
        }
        break;
    }
    case EvtTypeShutdown:
    case EvtTypeInitialised:
    case EvtTypeReplayEnd:
        return true;
    case EvtTypeStart:
        if (context.flags & EvtContextStarted)
            return true;
        break;
    case EvtTypeDraw:
        EvtDeliverQueue(context, false);
        if (context.flags & EvtContextEnded)
            return false;
        break;
    case EvtTypeSignal: {
        std::lock_guard guard(context.signalLock);
        context.awaitedSignal = *static_cast<const u32*>(data);
        if (!context.signals.Get(context.awaitedSignal))
            return false;
        context.awaitedSignal = 0;
        break;
    }
    }
    // Before the start there is no clock that could tick.
    if (type == EvtTypeStart || context.flags & EvtContextStarted)
        EvtDeliver(context, type, size, data, true, live);
    return true;
}

void EvtReplayFrame(EvtContext& context) {
    EvtQueueReader reader(context.replay);
    u32 type, size;
    bool live;
    while (const void* data = reader.EvtQueueReaderNext(type, size, live)) {
        if (context.flags & EvtContextLiveOnly && !live)
            continue;
        if (!Replay(context, type, size, data, live)) {
            reader.EvtQueueReaderUnread();
            break;
        }
        if (type == EvtTypeDraw)
            break;
    }
}
