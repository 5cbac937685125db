#include "Net/Conn/GcQuestion.h"

// Requests to enter maps.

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

// OnGameServer and OnDistrictCounts accept an answer in any state of the request, even if it has already been answered.
// Other handlers only accept one while the request is waiting for it (GcFindAwaitingAnswer).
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
    MsgIn<AUTH_MSG_GAME_SERVER, u32, u32, u32, MsgBlobOf<HostAddress>, u32>::To<OnGameServer>,
    MsgIn<AUTH_MSG_DISTRICT_COUNTS, u32, MsgRows<11, u8, u8>>::To<OnDistrictCounts>,
};

void Enter(const GcEnterMapResult& record) {
    GcCancelRequestsMatching(GcRequestMap);
    // Like all requests, this one adds itself to the queue, which owns it.
    new EnterMapRequest(GcRequestMap | GcTypeEnterMap, GcEventEnterMap, record, [](u32 serial, const auto& request) {
        const u32 kind = request.a, map = request.b, district = request.c, language = request.d;
        // An instance with a key is identified by that key, which is in `value`. The lowest five bits of its `kind` are
        // 2. If `kind` is negative, these bits have no meaning.
        constexpr u32 kindBits = 0x1F, instanceWithKey = 2;
        const bool isInstanceWithKey = s32(kind) >= 0 && (kind & kindBits) == instanceWithKey;
        if (isInstanceWithKey)
            AuthEnterMapOf(serial, kind, map, district, request.region, request.value);
        else
            AuthEnterMap(serial, kind, map, district, request.region, language);
    });
    GcPumpRequests();
}

}  // namespace

const MsgTables GcMapTables = {{}, Receive};

void GcGetDistrictCounts(u32 kind, u32 map, u32 key) {
    const GcDistrictCountsResult record = {0, kind, map, key, 0, {}};
    auto send = [](u32 serial, const GcDistrictCountsResult& request) {
        AuthDistrictCounts(serial, request.kind, request.key, request.map);
    };
    GcQueueQuestion(GcRequestMap | GcTypeDistrictCounts, GcEventDistrictCounts, record, send);
}

void GcEnterMap() {
    constexpr u32 characterCreation = 11;
    GcEnterMapResult record = {};
    record.a = characterCreation;                   // the kind
    record.region = u32(g_account.region);
    Enter(record);
}

void GcEnterMapWith(u32 kind, u32 map, u32 district, s32 region, const char16_t* characterName,
                    const u8 (&gameToken)[16], const u8 (&instanceKey)[16], u32 language) {
    StrCopyW(g_account.characterName, characterName, GcNameSize);
    std::ranges::copy(gameToken, g_account.gameToken);
    const u32 actualRegion = u32(region == GcRegionCurrent ? g_account.region : region);
    GcEnterMapResult record = {0, kind, map, district, actualRegion, language, {}, {}, {}, 0};
    std::ranges::copy(gameToken, record.gameToken);
    std::ranges::copy(instanceKey, record.value);
    Enter(record);
}
