#include "Net/Conn/GcQuestion.h"

// Requests about where to play.

namespace {

class EnterMapRequest final : public GcQuestion<GcEnterMapResult> {
public:
    using GcQuestion::GcQuestion;

private:
    void OnServerAddress(const HostAddress& address, u32 value) override {
        record.address = address;
        record.region = value;
    }
    void Complete() override {
        if (result == GcResultOk)
            g_account.region = s32(record.region);
        id |= GcRequestLogsIn;
        GcQuestion::Complete();
    }
};

// These two are taken in whatever state the request is.
void OnGameServer(u32 serial, u32 a, u32 b, const HostAddress& address, u32 e) {
    if (auto* request = dynamic_cast<EnterMapRequest*>(GcFindRequest(serial))) {
        request->record.a = a;
        request->record.b = b;
        request->record.address = address;
        request->record.e = e;
        request->Finish(GcResultOk);
    }
}

void OnDistrictCounts(u32 serial, MsgRowList<u8, u8> districts) {
    auto* question = dynamic_cast<GcQuestion<GcDistrictCountsResult>*>(GcFindRequest(serial));
    if (!question)
        return;
    for (auto [index, count] : districts) {
        if (index < std::size(question->record.counts))
            question->record.counts[index] = count;
        question->record.total += count;
    }
    question->Finish(GcResultOk);
}

constexpr MsgRecvEntry Receive[] = {
    MsgIn<9, u32, u32, u32, MsgBlobOf<HostAddress>, u32>::To<OnGameServer>,
    MsgIn<26, u32, MsgRows<11, u8, u8>>::To<OnDistrictCounts>,
};

void Enter(const GcEnterMapResult& record) {
    GcCancelRequestsMatching(GcRequestMap);
    new EnterMapRequest(GcRequestMap | GcTypeEnterMap, GcEventEnterMap, record, [](u32 serial, const auto& r) {
        // Kind 2 is a place that the 16 bytes name, whatever its higher bits say. A negative kind never is.
        constexpr s32 byValue = 2;
        if (s32(r.a) % 32 == byValue)
            AuthEnterMapOf(serial, r.a, r.b, r.c, r.region, r.value);
        else
            AuthEnterMap(serial, r.a, r.b, r.c, r.region, r.d);
    });
    GcPumpRequests();
}

}  // namespace

const MsgTables GcMapTables = {{}, Receive};

void GcGetDistrictCounts(u32 kind, u32 map, u32 key) {
    GcAsk(GcRequestMap | GcTypeDistrictCounts, GcEventDistrictCounts, GcDistrictCountsResult{0, kind, map, key, 0, {}},
          [](u32 serial, const GcDistrictCountsResult& asked) {
              AuthDistrictCounts(serial, asked.kind, asked.key, asked.map);
          });
}

void GcEnterMap() {
    constexpr u32 characterCreation = 11;
    GcEnterMapResult record = {};
    record.a = characterCreation;
    record.region = u32(g_account.region);
    Enter(record);
}

void GcEnterMapWith(u32 a, u32 b, u32 c, s32 region, const char16_t* characterName, const u8 (&gameToken)[16],
                    const u8 (&value)[16], u32 d) {
    StrCopyW(g_account.characterName, characterName, GcNameSize);
    std::ranges::copy(gameToken, g_account.gameToken);
    const u32 toRegion = u32(region == GcRegionCurrent ? g_account.region : region);
    GcEnterMapResult record = {0, a, b, c, toRegion, d, {}, {}, {}, 0};
    std::ranges::copy(gameToken, record.gameToken);
    std::ranges::copy(value, record.value);
    Enter(record);
}
