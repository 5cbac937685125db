#pragma once
#include "Engine/Frame/Evt.h"
#include <memory>
#include <vector>

// Recordings. Everything that affects a context is an event, so replaying all delivered events repeats the session.
//
// File: the bytes "rtve", the u32 build number of the recording client, then records without padding:
//   u8  type in bits 0 to 6, bit 7 set for a live event
//   u16 payload size, only for types of variable size
//   payload
// All numbers are little-endian.

struct EvtRecorder {
    bool isHeaderWritten = false;           // to the stream writer
    u32 sizeLimit = 0xFFFFFFFF;
    std::vector<u8> bytes;
};

// Returns false if the recording would exceed its limit, or if the event is too long for the format.
bool EvtRecorderAppend(EvtRecorder& recorder, u32 type, u32 size, const void* data, bool live);
void EvtRecorderClear(EvtRecorder& recorder);
bool EvtRecorderWriteFile(const EvtRecorder& recorder, const char16_t* path);
void EvtRecorderFlush(EvtRecorder& recorder, EvtStreamWriter& writer);

// Returns false if the header is incomplete or from another build. If it is complete, `build` is set.
bool EvtRecordParseHeader(const u8*& cursor, const u8* end, u32& build);
// Returns the payload and moves the cursor past the record. Returns null at the end, and for an incomplete or invalid
// record; invalid ones are logged.
const void* EvtRecordParse(const u8*& cursor, const u8* end, u32& type, u32& size, bool& live);

// Plays a recording into the context that it is attached to.
class EvtFile : public EvtPlayer {
public:
    explicit EvtFile(const char16_t* path);
    ~EvtFile() override;
    void Attach(EvtContext* context) override;
    bool Refill(u32 waitingBytes) override;

private:
    struct Data;
    EvtContext* m_context = nullptr;
    char16_t m_path[260] = {};
    std::unique_ptr<Data> m_data;
};
