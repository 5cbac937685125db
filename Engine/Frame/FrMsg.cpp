#include "Engine/Frame/FrInternal.h"

#include "Base/rtl/IdMgr.h"
#include "Base/rtl/Pool.h"

#include <algorithm>
#include <functional>
#include <set>

namespace {

struct Broadcast {                          // the frames that are registered for a message
    u32 message;
    THashLink hashLink;
    TList<FrameMsgReg, &FrameMsgReg::nodeLink> frames;
};

struct Messages {
    TIdMgr<CFrame> frames;                  // by the lower bits of their ids
    u32 createdCount = 0;
    std::vector<CFrame*> destroyedFrames;   // their records are freed in the next tick
    u32 liveCount = 0;
    std::set<FrameProc, std::less<>> usedProcs; // those that have got FRAME_MSG_PROC_FIRST_USE
    THash<Broadcast, &Broadcast::message, &Broadcast::hashLink> broadcasts;
    TPool<FrameProcEntry> entryPool;
    std::vector<FrameProcEntry*> poppedEntries;    // freed in the next tick, because their procedures may be running
};
Messages& State() {
    static Messages messages;
    return messages;
}

constexpr u32 INDEX_BITS = 20;              // lower bits of an id; the upper ones count the frames
u32 GetIndex(HFrame id) { return id & ((1 << INDEX_BITS) - 1); }

void SendToProc(FrameProc proc, u32 message, FrameArg a) {
    void* noInstance = nullptr;
    proc({0, message, &noInstance, 0, 0, 0}, a, {});
}

void RegisterProc(FrameProc proc) {
    if (State().usedProcs.insert(proc).second)
        SendToProc(proc, FRAME_MSG_PROC_FIRST_USE, {});
}

intptr_t SendToEntry(CFrame& frame, size_t position, u32 message, FrameArg a, FrameArg b) {
    FrameProcEntry& entry = *frame.chain[position];
    return entry.proc({frame.id, message, &entry.instance, frame.style, entry.flags, u32(position)}, a, b);
}

FrameProcEntry* AddEntry(CFrame& frame, FrameProc proc, u32 flags) {
    FrameProcEntry* entry = State().entryPool.Alloc(proc, nullptr, flags);
    frame.chain.Add(entry);
    return entry;
}

// Prepares a new frame for its style. This can take the focus from another frame, close a popup and resize the parent.
// All of that sends messages, whose handlers may destroy the frame or its parent, so check after each of these steps.
void ApplyStyle(CFrame& frame) {
    FrContentOnCreated(frame);
    FrKeyOnCreated(frame);
    if (FrIsAlive(frame))
        FrMouseOnCreated(frame);
    if (frame.parent && frame.style & FRAME_STYLE_RESIZE_PARENT && FrIsAlive(frame))
        FrUpdateSize(*frame.parent);
    if (!FrIsAlive(frame))
        return;
    // The remaining steps send no messages, because a new frame has neither the focus nor the mouse.
    if (frame.parent && frame.style & FRAME_STYLE_RELAYOUT_PARENT)
        FrInvalidateLayout(*frame.parent);
    if (frame.style & FRAME_STYLE_WINDOW)
        FrAddWindow(frame);
    if (frame.style & FRAME_STYLE_HIDDEN)
        FrChangeFlags(frame, FR_HIDDEN, 0);
    if (frame.style & FRAME_STYLE_DISABLED)
        FrChangeFlags(frame, FR_DISABLED, 0);
}

}  // namespace

// The lower bits of an id are the index of the frame's record, which is soon reused for another frame. The upper bits
// change each time, so that the id of a destroyed frame doesn't find the new one.
void FrMsgAssignId(CFrame& frame) {
    Messages& state = State();
    const u32 index = state.frames.Add(&frame);
    ASSERT(index < 1 << INDEX_BITS);
    frame.id = index | state.createdCount++ << INDEX_BITS;
    ++state.liveCount;
}

CFrame* FrFind(HFrame id) {
    CFrame* frame = State().frames.Find(GetIndex(id));
    return frame && frame->id == id && FrIsAlive(*frame) ? frame : nullptr;
}

// Builds the chain by asking each procedure for its base, which goes before it. Returns the create parameters of the
// procedures in the chain.
static std::vector<FrameArg> BuildChain(CFrame& frame, FrameProc procedure, FrameArg param) {
    std::vector<FrameArg> params;
    u32 flags = 0;
    while (procedure) {
        RegisterProc(procedure);
        AddEntry(frame, procedure, flags);
        params.push_back(param);
        FrameProcQuery query{.parent = frame.parent ? frame.parent->id : 0,
                             .style = &frame.style,
                             .param = param,
                             .baseProc = nullptr,
                             .baseFlags = 0,
                             .baseParam = param};
        SendToProc(procedure, FRAME_MSG_QUERY_BASE, &query);
        ASSERT(!(query.baseFlags & FrameProcLive) && query.baseProc != procedure);
        procedure = query.baseProc;
        param = query.baseParam;
        flags = query.baseFlags;
    }
    std::reverse(frame.chain.begin(), frame.chain.end());
    std::reverse(params.begin(), params.end());
    return params;
}

void FrMsgInstallChain(CFrame& frame, FrameProc procedure, FrameArg param) {
    const std::vector<FrameArg> params = BuildChain(frame, procedure, param);
    if (FrIsAlive(frame))
        ApplyStyle(frame);
    // Bases come first, so they are created first.
    for (u32 i = 0; i < params.size() && FrIsAlive(frame); ++i) {
        frame.chain[i]->flags |= FrameProcLive;
        SendToEntry(frame, i, FRAME_MSG_CREATE, &params[i], {});
    }
}

void FrMsgDestroyChain(CFrame& frame) {
    for (size_t i = frame.chain.Count(); i-- > 0;) {
        // Procedures that didn't get FRAME_MSG_CREATE don't get FRAME_MSG_DESTROY either.
        if (i >= frame.chain.Count() || !frame.chain[i]->proc || !(frame.chain[i]->flags & FrameProcLive))
            continue;
        SendToEntry(frame, i, FRAME_MSG_DESTROY, {}, {});
        if (i < frame.chain.Count())
            frame.chain[i]->flags &= ~FrameProcLive;
    }
}

void FrMsgOnDestroyed(CFrame& frame) {
    Messages& state = State();
    frame.registrations.DeleteAll();
    state.destroyedFrames.push_back(&frame);
    if (--state.liveCount)
        return;
    // Release the procedures in an order that doesn't depend on when they were used: by address, highest first. One
    // that is used again gets FRAME_MSG_PROC_FIRST_USE again.
    auto releasedProcs = std::move(state.usedProcs);
    state.usedProcs.clear();
    for (auto proc = releasedProcs.rbegin(); proc != releasedProcs.rend(); ++proc)
        SendToProc(*proc, FRAME_MSG_PROC_RELEASE, {});
}

void FrMsgFreeDestroyed() {
    Messages& state = State();
    for (CFrame* frame : std::exchange(state.destroyedFrames, {})) {
        state.frames.Remove(GetIndex(frame->id));
        for (FrameProcEntry* entry : frame->chain)
            state.entryPool.Free(entry);
        delete frame;
    }
    for (FrameProcEntry* entry : std::exchange(state.poppedEntries, {}))
        state.entryPool.Free(entry);
}

// Also resets the ids, so that a replay in the same process gives its frames the same ids.
void FrMsgShutdown() {
    ASSERT(!State().liveCount);
    FrMsgFreeDestroyed();
    State().broadcasts.DeleteAll();
    State().frames = {};
    State().createdCount = 0;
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

// Empties the broadcast's list, and returns each frame to it just before the frame gets the message. So frames that
// register during the broadcast don't get the message, nor do those that unregister before their turn.
void FrBroadcast(u32 message, FrameArg a, FrameArg b) {
    Broadcast* broadcast = State().broadcasts.Find(message);
    if (!broadcast)
        return;
    auto receivers = std::move(broadcast->frames);
    while (FrameMsgReg* registration = receivers.Head()) {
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
        broadcast = new Broadcast{message};     // stays when it is empty, for the next window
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

// The frame itself can handle the notification. If its result is 0, the parent gets it.
intptr_t FrNotifyParent(CFrame& frame, u32 code, FrameArg a, FrameArg b) {
    if (!frame.parent)
        return 0;
    FrameNotify notify{frame.id, frame.childId, code, a, b};
    intptr_t result = 0;
    FrSend(frame, FRAME_MSG_NOTIFY_SELF, &notify, &result);
    if (!FrIsAlive(frame))
        return 0;
    return result ? result : FrSend(*frame.parent, FRAME_MSG_CHILD_NOTIFY, &notify);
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

// Replaces the procedure at this position of the chain. The old one gets FRAME_MSG_DESTROY and the new one
// FRAME_MSG_CREATE, as if the frame were destroyed and created.
void FrameSetProc(HFrame id, u32 index, FrameProc procedure, u32 flags) {
    CFrame& frame = FrGet(id);
    FrameProcEntry& entry = *frame.chain[index];
    ASSERT(!entry.instance && !(flags & FrameProcLive));
    if (entry.proc) {
        SendToEntry(frame, index, FRAME_MSG_DESTROY, {}, {});
        if (!FrIsAlive(frame))
            return;
    }
    entry.proc = procedure;
    entry.flags = flags | FrameProcLive;
    if (!procedure)
        return;
    RegisterProc(procedure);
    FrameArg noParam;
    SendToEntry(frame, index, FRAME_MSG_CREATE, &noParam, {});
}

void FramePopProc(HFrame id, u32 index) {
    CFrame& frame = FrGet(id);
    ASSERT(!frame.chain.IsEmpty() && index == frame.chain.Count() - 1);
    State().poppedEntries.push_back(frame.chain.Last());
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
