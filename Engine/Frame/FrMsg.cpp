#include "Engine/Frame/FrInternal.h"

#include "Base/rtl/IdMgr.h"
#include "Base/rtl/Pool.h"

#include <algorithm>
#include <functional>
#include <set>

namespace {

struct Broadcast {                          // the frames that hear one message
    u32 message;
    THashLink hashLink;
    TList<FrameMsgReg, &FrameMsgReg::nodeLink> frames;
};

struct Messages {
    TIdMgr<CFrame> frames;                  // by the lower bits of their ids
    u32 created = 0;
    std::vector<CFrame*> dead;              // until the next tick
    u32 live = 0;
    std::set<FrameProc, std::less<>> procs; // those that have heard message 5
    THash<Broadcast, &Broadcast::message, &Broadcast::hashLink> broadcasts;
    TPool<FrameProcEntry> entries;
    std::vector<FrameProcEntry*> popped;    // kept until the next tick: their procedures may be running
};
Messages& State() {
    static Messages messages;
    return messages;
}

constexpr u32 PLACE_BITS = 20;

void SendToProc(FrameProc proc, u32 message, FrameArg a) {
    void* noInstance = nullptr;
    proc({0, message, &noInstance, 0, 0, 0}, a, {});
}

void RegisterProc(FrameProc proc) {
    if (State().procs.insert(proc).second)
        SendToProc(proc, FRAME_MSG_PROC_FIRST_USE, {});
}

intptr_t SendToEntry(CFrame& frame, size_t position, u32 message, FrameArg a, FrameArg b) {
    FrameProcEntry& entry = *frame.chain[position];
    return entry.proc({frame.id, message, &entry.instance, frame.style, entry.flags, u32(position)}, a, b);
}

FrameProcEntry* AddEntry(CFrame& frame, FrameProc proc, u32 flags) {
    FrameProcEntry* entry = State().entries.Alloc(proc, nullptr, flags);
    frame.chain.Add(entry);
    return entry;
}

// Other frames hear of a new modal frame or popup, and one of them may destroy the parent of this one.
void ApplyStyle(CFrame& frame) {
    FrContentCreated(frame);
    FrKeyCreated(frame);
    if (FrAlive(frame))
        FrMouseCreated(frame);
    if (frame.parent && frame.style & FRAME_STYLE_SIZE_PARENTS && FrAlive(frame))
        FrUpdateSize(*frame.parent);
    if (!FrAlive(frame))
        return;
    if (frame.parent && frame.style & FRAME_STYLE_SIZE_PARENT)
        FrInvalidateLayout(*frame.parent);
    if (frame.style & FRAME_STYLE_WINDOW)
        FrWindowCreated(frame);
    if (frame.style & FRAME_STYLE_HIDDEN)
        FrFlagsChange(frame, FR_HIDDEN, 0);
    if (frame.style & FRAME_STYLE_DISABLED)
        FrFlagsChange(frame, FR_DISABLED, 0);
}

}  // namespace

// A place is taken again at once. The upper bits keep whoever remembers its last frame from taking the new one for it.
void FrMsgConstruct(CFrame& frame) {
    Messages& state = State();
    const u32 place = state.frames.Add(&frame);
    ASSERT(place < 1 << PLACE_BITS);
    frame.id = place | state.created++ << PLACE_BITS;
    ++state.live;
}

CFrame* FrFind(HFrame id) {
    CFrame* frame = State().frames.Find(id & ((1 << PLACE_BITS) - 1));
    return frame && frame->id == id && FrAlive(*frame) ? frame : nullptr;
}

// Each procedure names its base; the base hears message 9 first, with its own parameter.
void FrMsgInstallChain(CFrame& frame, FrameProc procedure, FrameArg param) {
    std::vector<FrameArg> params;
    u32 flags = 0;
    while (procedure) {
        RegisterProc(procedure);
        AddEntry(frame, procedure, flags);
        params.push_back(param);
        FrameProcQuery query{frame.parent ? frame.parent->id : 0, &frame.style, param, nullptr, 0, param};
        SendToProc(procedure, FRAME_MSG_QUERY_BASE, &query);
        ASSERT(!(query.baseFlags & FrameProcLive) && query.baseProc != procedure);
        procedure = query.baseProc;
        param = query.baseParam;
        flags = query.baseFlags;
    }
    std::reverse(frame.chain.begin(), frame.chain.end());
    if (FrAlive(frame))
        ApplyStyle(frame);
    for (u32 i = 0; i < params.size() && FrAlive(frame); ++i) {
        frame.chain[i]->flags |= FrameProcLive;
        SendToEntry(frame, i, FRAME_MSG_CREATE, &params[params.size() - 1 - i], {});
    }
}

void FrMsgDestroyChain(CFrame& frame) {
    for (size_t i = frame.chain.Count(); i-- > 0;) {
        // Those that were never told of the frame's creation don't hear of its end either.
        if (i >= frame.chain.Count() || !frame.chain[i]->proc || !(frame.chain[i]->flags & FrameProcLive))
            continue;
        SendToEntry(frame, i, FRAME_MSG_DESTROY, {}, {});
        if (i < frame.chain.Count())
            frame.chain[i]->flags &= ~FrameProcLive;
    }
}

void FrMsgDestroyed(CFrame& frame) {
    Messages& state = State();
    frame.registrations.DeleteAll();
    state.dead.push_back(&frame);
    if (--state.live)
        return;
    // Highest address first. A procedure that is used again after this hears message 5 again.
    auto procs = std::move(state.procs);
    state.procs.clear();
    for (auto proc = procs.rbegin(); proc != procs.rend(); ++proc)
        SendToProc(*proc, FRAME_MSG_PROC_RELEASE, {});
}

void FrMsgReleaseDead() {
    Messages& state = State();
    for (CFrame* frame : std::exchange(state.dead, {})) {
        state.frames.Remove(frame->id & ((1 << PLACE_BITS) - 1));
        for (FrameProcEntry* entry : frame->chain)
            state.entries.Free(entry);
        delete frame;
    }
    for (FrameProcEntry* entry : std::exchange(state.popped, {}))
        state.entries.Free(entry);
}

// The numbers begin anew, so that a replay in the same process gives its frames the same ones.
void FrMsgShutdown() {
    ASSERT(!State().live);
    FrMsgReleaseDead();
    State().broadcasts.DeleteAll();
    State().frames = {};
    State().created = 0;
}

intptr_t FrSend(CFrame& frame, u32 message, FrameArg a, FrameArg b) {
    ASSERT(message != FRAME_MSG_CREATE && message != FRAME_MSG_DESTROY);
    for (size_t i = frame.chain.Count(); i-- > 0;)
        if (frame.chain[i]->proc && frame.chain[i]->flags & FrameProcLive)
            return SendToEntry(frame, i, message, a, b);
    return 0;
}

intptr_t FrameDefaultProc(const FrameMsg& msg, FrameArg a, FrameArg b) {
    CFrame* frame = FrFind(msg.frame);
    if (!frame || msg.message == FRAME_MSG_CREATE || msg.message == FRAME_MSG_DESTROY)
        return 0;
    ASSERT(msg.position < frame->chain.Count());
    for (size_t i = msg.position; i-- > 0;)
        if (FrameProcEntry& entry = *frame->chain[i]; entry.proc)
            return entry.proc({msg.frame, msg.message, &entry.instance, msg.style, entry.flags, u32(i)}, a, b);
    return 0;
}

// Each receiver moves back to the node's list before it hears the message: those that join meanwhile are not visited,
// those that leave are not reached.
void FrBroadcast(u32 message, FrameArg a, FrameArg b) {
    Broadcast* broadcast = State().broadcasts.Find(message);
    if (!broadcast)
        return;
    auto waiting = std::move(broadcast->frames);
    while (FrameMsgReg* registration = waiting.Head()) {
        broadcast->frames.AddTail(registration);
        FrSend(*registration->frame, message, a, b);
    }
}

void FrameBroadcastMessage(u32 message, FrameArg a, FrameArg b) {
    ASSERT(message >= FRAME_MSG_USER);
    FrBroadcast(message, a, b);
}

void FrameRegisterMessage(HFrame id, u32 message) {
    CFrame& frame = FrGet(id);
    for (const FrameMsgReg& registration : frame.registrations)
        if (registration.message == message)
            return;
    Messages& state = State();
    Broadcast* broadcast = state.broadcasts.Find(message);
    if (!broadcast) {
        broadcast = new Broadcast{message};     // kept until the end: the same windows come back again and again
        state.broadcasts.Add(broadcast);
    }
    auto* registration = new FrameMsgReg{&frame, message};
    broadcast->frames.AddTail(registration);
    frame.registrations.AddTail(registration);
}

void FrameUnregisterMessage(HFrame id, u32 message) {
    for (FrameMsgReg& registration : FrGet(id).registrations)
        if (registration.message == message) {
            delete &registration;
            return;
        }
}

// The frame itself may answer first; else the parent does.
intptr_t FrNotifyParent(CFrame& frame, u32 code, FrameArg a, FrameArg b) {
    if (!frame.parent)
        return 0;
    FrameNotify notify{frame.id, frame.childId, code, a, b};
    intptr_t answer = 0;
    FrSend(frame, FRAME_MSG_NOTIFY_SELF, &notify, &answer);
    if (!FrAlive(frame))
        return 0;
    return answer ? answer : FrSend(*frame.parent, FRAME_MSG_CHILD_NOTIFY, &notify);
}

intptr_t FrameNotifyParent(HFrame frame, u32 code, FrameArg a, FrameArg b) {
    ASSERT(code >= FRAME_NOTIFY_USER);
    return FrNotifyParent(FrGet(frame), code, a, b);
}

u32 FrameAddProc(HFrame id, FrameProc procedure, u32 flags) {
    CFrame& frame = FrGet(id);
    AddEntry(frame, nullptr, 0);
    u32 index = frame.chain.Count() - 1;
    FrameSetProc(id, index, procedure, flags);
    return index;
}

void FrameSetProc(HFrame id, u32 index, FrameProc procedure, u32 flags) {
    CFrame& frame = FrGet(id);
    FrameProcEntry& entry = *frame.chain[index];
    ASSERT(!entry.instance && !(flags & FrameProcLive));
    if (entry.proc) {
        SendToEntry(frame, index, FRAME_MSG_DESTROY, {}, {});
        if (!FrAlive(frame))
            return;
    }
    entry.proc = procedure;
    entry.flags = flags | FrameProcLive;
    if (!procedure)
        return;
    RegisterProc(procedure);
    FrameArg noParam;
    SendToEntry(frame, index, FRAME_MSG_CREATE, &noParam, {});
    entry.flags |= FrameProcLive;
}

void FramePopProc(HFrame id, u32 index) {
    CFrame& frame = FrGet(id);
    ASSERT(!frame.chain.IsEmpty() && index == frame.chain.Count() - 1);
    State().popped.push_back(frame.chain.Last());
    frame.chain.Truncate(index);
}

bool FrameHasProc(HFrame id, FrameProc procedure) {
    for (const FrameProcEntry* entry : FrGet(id).chain)
        if (entry->proc == procedure)
            return true;
    return false;
}

void FrameSetProcFlags(HFrame id, FrameProc procedure, u32 value, u32 mask) {
    ASSERT(!((value | mask) & FrameProcLive));
    for (FrameProcEntry* entry : FrGet(id).chain)
        if (entry->proc == procedure)
            entry->flags = (entry->flags & ~mask) | value;
}

intptr_t FrameSendMessage(HFrame frame, u32 message, FrameArg a, FrameArg b) {
    ASSERT(message >= FRAME_MSG_USER);
    return FrSend(FrGet(frame), message, a, b);
}
