#pragma once
#include "Engine/Frame/Evt.h"
#include <memory>
#include <vector>

// Recordings. Everything that reaches a context is an event, so that writing down each event it delivers is enough to
// run the same session again.
//
// File: the bytes "rtve", the u32 build number of the client that recorded, then records without padding:
//   u8  type in bits 0 to 6, bit 7 set for a live event
//   u16 payload size, only for the types whose size varies
//   payload
// All numbers are little-endian.

struct EvtRecorder {
    bool headerSent = false;                // to the stream writer
    u32 limit = 0xFFFFFFFF;
    std::vector<u8> bytes;
};

// False when the recording would pass its limit, or when the event is too long for the format.
bool EvtRecorderAppend(EvtRecorder& recorder, u32 type, u32 size, const void* data, bool live);
void EvtRecorderClear(EvtRecorder& recorder);
bool EvtRecorderWriteFile(const EvtRecorder& recorder, const char16_t* path);
void EvtRecorderFlush(EvtRecorder& recorder, EvtStreamWriter& writer);

// False unless the header is whole, ours and of this build. build is set whenever the bytes are there.
bool EvtRecordParseHeader(const u8*& cursor, const u8* end, u32& build);
// The payload, with the cursor moved past the record. Null at the end, for an incomplete record and for one that
// cannot be valid, which is logged.
const void* EvtRecordParse(const u8*& cursor, const u8* end, u32& type, u32& size, bool& live);

// Plays a recording file into the context that it is attached to.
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
