#include "Net/Conn/GcGame.h"

#include "Base/Platform/GrPerfCounter.h"
#include "Engine/Frame/Evt.h"
#include "Net/Conn/GameMsg.h"
#include "Net/Conn/GcAccountState.h"
#include "Net/Conn/GcAuth.h"
#include "Net/Conn/GcRequest.h"

namespace {

constexpr f32 LEAVE_SECONDS = 4;                // then the client closes the connection if the server hasn't

MsgSendBatch* s_batch;
MsgConn* s_connection;
u32 s_pendingSerial;                            // of the request that has made the current connection; 0: there is none
u32 s_status;                                   // why the last connection has ended, or 0
bool s_isEstablished;                           // the key exchange is complete
bool s_mustSendLeave;                           // the server must still be notified when the client leaves
bool s_isLeaveTimerRunning;

constexpr GameOut<REQUEST_LEAVE_GAME> GameLeave;
constexpr GameOut<REQUEST_REPORT_FRAME_TIME, u32> GameFrameTime;

// Stores why the connection ends. Later reasons are ignored.
void SetStatus(u32 status) {
    if (!s_status)
        s_status = status;
}

void OnLeaveTimer(const EvtDispatchInfo&, const void*) {
    s_isLeaveTimerRunning = false;
    GcConnCloseKind(GcServer::Game);
}

void StopLeaveTimer() {
    if (!s_isLeaveTimerRunning)
        return;
    s_isLeaveTimerRunning = false;
    EvtKillTimer(OnLeaveTimer, 0);
}

bool GcGameCmdOnEncrypted(void*, u32 result) {
    if (!GcRequestReplied(s_pendingSerial, result))
        return false;
    GcAddToBatch(s_connection);
    s_isEstablished = s_mustSendLeave = true;
    return true;
}

class GameServerRequest final : public GcRequest {
public:
    GameServerRequest(const GcGameServerResult& record)
        : GcRequest(GcRequestMap | GcTypeGameServer, GcServer::Game), record(record) {}

private:
    bool Start() override {
        if (GcGamePending())
            return false;                       // wait until the previous connection is closed
        GcClearLatency();
        // `valueA` and the token identify the client. `a` to `e` are from the answer to GcEnterMap or from the previous
        // game server. The client only passes them on.
        struct {
            GcHeaderStart start = {.server = 5, .build = ProductGetBuildId()};
            u32 a, b, c;
            u8  valueA[16], token[16];
            u32 d, e;
        } header;
        static_assert(sizeof header == 64);
        header.a = record.a;
        header.b = record.b;
        header.c = record.c;
        header.d = record.d;
        header.e = record.e;
        std::ranges::copy(g_account.valueA, header.valueA);
        std::ranges::copy(g_account.gameToken, header.token);
        s_pendingSerial = serial;
        s_status = 0;
        GcConnConnectTo(GcServer::Game, record.address, &header, sizeof header);
        explicit_bzero(&header, sizeof header);
        return true;
    }
    void Send() override {}                     // the end of the key exchange is the answer
    void Complete() override {
        record.result = result;
        GcPost(GcEventGameServer, record);
    }

    GcGameServerResult record;
};

void OnResult(u32 serial, u32 result) { GcRequestReplied(serial, result); }

bool OnServerClosing(u32 status) {
    SetStatus(status);
    return false;
}

void OnFrameTimeQuery() {
    constexpr u32 defaultMs = 40;
    const u32 framesPerSecond = GrPerfGet(GR_PERF_FRAMES, GR_PERF_PER_SECOND);
    GameFrameTime(framesPerSecond ? 1000 / framesPerSecond : defaultMs);
}

constexpr MsgSendEntry Send[] = {GameLeave, GameFrameTime};
constexpr MsgRecvEntry Receive[] = {
    MsgIn<MSG_RESULT, u32, u32>::To<OnResult>,
    MsgIn<MSG_DISCONNECT, u32>::To<OnServerClosing>,
    MsgIn<MSG_REQUEST_FRAME_TIME>::To<OnFrameTimeQuery>,
    MsgIn<MSG_LATENCY, u32>::To<GcAddLatency>,
    MsgIn<MSG_SERVER_NOTICE, u32, u32, MsgText<256>, MsgText<256>>::To<GcOnServerNotice>,
};

}  // namespace

const MsgTables GcGameTables = {Send, Receive};

void GcGameStart() {
    s_batch = MsgSendBatchCreate(0);
    for (const MsgTables* tables : GameMsgAllTables())
        MsgProtocolRegister(MsgProtocolGame, 0, *tables);
}

void GcGameStop() {
    s_pendingSerial = s_status = 0;             // no more events arrive that would reset these
    MsgProtocolUnregister(MsgProtocolGame, 0);
    MsgSendBatchDestroy(s_batch);
    s_batch = nullptr;
}

bool GameSrvDispatch(const GcLinkEvent& event, void*&) {
    switch (event.code) {
    case GcLinkEvent::ConnectFailed:
        SetStatus(GcResultNoGameServer);
        s_pendingSerial = 0;
        return false;
    case GcLinkEvent::Connected:
        if (s_status || s_connection)
            return false;
        s_connection = MsgConnCreate(event.socket, MsgProtocolGame, GcGameCmdOnEncrypted, event.secret);
        if (!s_connection) {
            SetStatus(GcResultNoGameServer);
            s_pendingSerial = 0;
        }
        return s_connection != nullptr;
    case GcLinkEvent::Data:
        return s_connection && MsgConnReceive(s_connection, event.data, event.size, nullptr);
    case GcLinkEvent::Closed:
        SetStatus(GcResultLinkLost);
        GcClearLatency();                       // so that the login screen doesn't display old values
        if (s_isEstablished)
            GcPost(GcEventGameServerClosed, s_status);
        return false;
    case GcLinkEvent::Freed:
        if (s_connection)
            MsgConnDestroy(s_connection);
        s_connection = nullptr;
        s_pendingSerial = 0;
        s_isEstablished = s_mustSendLeave = false;
        StopLeaveTimer();
        return false;
    }
    FATAL("GameSrvDispatch failed");
}

void GcConnectGameServer(u32 a, u32 b, const HostAddress& address, u32 c, u32 d, u32 e) {
    GcCancelRequestsMatching(GcRequestMap | GcRequestLeaveGame);
    // Like all requests, this one adds itself to the queue, which owns it.
    new GameServerRequest({.result = 0, .a = a, .b = b, .address = address, .c = c, .d = d, .e = e});
    GcPumpRequests();
}

void GcLeaveGameServer() {
    SetStatus(GcResultCancelled);
    if (s_mustSendLeave) {
        s_mustSendLeave = false;
        GameLeave();
        MsgConnFlush(s_connection);
    }
    if (!s_connection) {
        GcConnCloseKind(GcServer::Game);
    } else if (!s_isLeaveTimerRunning) {
        // The server should close the connection now. If it doesn't, the timer closes it.
        s_isLeaveTimerRunning = true;
        EvtSetTimer(OnLeaveTimer, 0, LEAVE_SECONDS);
    }
}

bool GcGamePending() { return s_pendingSerial; }
u32 GcGetGameStatus() { return s_status; }
MsgConn* GcGetGameConnection() { return s_connection; }

void GcFlushOutput() {
    if (s_batch && MsgSendBatchGetDelay(s_batch) <= 0)
        MsgSendBatchFlush(s_batch);
}

void GcFlushAllOutput() {
    for (MsgConn* connection : {GcGetAuthConnection(), s_connection})
        if (connection)
            MsgConnFlush(connection);
}

void GcAddToBatch(MsgConn* connection) {
    constexpr u32 windowMs = 3000, maxFlushes = 12;
    MsgConnSetNagle(connection, false);
    MsgConnSetBatch(connection, s_batch);
    MsgConnSetThrottle(connection, windowMs, maxFlushes);
}
