/*
 * Turns a window message into one line of text, so that tests can compare whole sequences of
 * messages and failures stay readable. The kind chooses a name and the fields worth showing, and
 * flags are added at the end if there are any. A size of 640 x 480 becomes "size 640,480 0", and a
 * repeated A key "down 41 /1".
 */
#pragma once
#include "Host/HostInternal.h"
#include "Host/HostWindow.h"

#include <sstream>
#include <string>

// Returns a message as a short line: its type, then its fields. Flags follow a slash, in hexadecimal like all codes.
inline std::string MessageText(const HostMessage& m) {
    std::ostringstream line;
    // The number base of a stream stays set until changed, so both helpers choose theirs: decimal
    // for positions, hexadecimal after a name.
    auto writePoint = [&]() -> std::ostream& { return line << std::dec << m.x << ',' << m.y; };
    auto writeName = [&](const char* name) -> std::ostream& { return line << name << std::hex; };
    switch (m.kind) {
    case HostMsgCreate: writeName("create"); break;
    case HostMsgDestroy: writeName("destroy"); break;
    case HostMsgMove: writeName("move "), writePoint(); break;
    case HostMsgSize: writeName("size "), writePoint() << ' ' << m.value; break;
    case HostMsgActivate: writeName("active ") << m.value; break;
    case HostMsgActivateApp: writeName("app ") << m.value; break;
    case HostMsgFocusIn: writeName("focus in"); break;
    case HostMsgFocusOut: writeName("focus out"); break;
    case HostMsgPaint: writeName("paint"); break;
    case HostMsgClose: writeName("close"); break;
    case HostMsgKeyDown: writeName("down ") << m.value; break;
    case HostMsgKeyUp: writeName("up ") << m.value; break;
    case HostMsgChar: writeName("char ") << m.value; break;
    case HostMsgSysChar: writeName("syschar ") << m.value; break;
    case HostMsgImeText: writeName("compose "), writePoint() << ' ' << HostTextToUtf8(m.text); break;
    case HostMsgImeEnd: writeName("composed"); break;
    case HostMsgCommand: writeName("command ") << m.value << ',' << std::dec << m.x; break;
    case HostMsgMouseMove: writeName("mouse "), writePoint(); break;
    case HostMsgButtonDown: writeName("press ") << m.value << ' ', writePoint(); break;
    case HostMsgButtonUp: writeName("release ") << m.value << ' ', writePoint(); break;
    // The field is unsigned, so without the cast a turn of -120 would appear as 4294967176.
    case HostMsgWheel: writeName("wheel ") << std::dec << s32(m.value); break;
    case HostMsgMouseLeave: writeName("leave"); break;
    default: writeName("message ") << m.kind; break;
    }
    if (m.flags)
        line << " /" << std::hex << m.flags;
    return line.str();
}
