#pragma once
#include "Host/HostInternal.h"
#include "Host/HostWindow.h"

#include <sstream>
#include <string>

// Returns a message as a short line: its type, then its fields. Flags follow a slash, in hexadecimal like all codes.
inline std::string MessageText(const HostMessage& m) {
    std::ostringstream line;
    auto point = [&]() -> std::ostream& { return line << std::dec << m.x << ',' << m.y; };
    auto name = [&](const char* text) -> std::ostream& { return line << text << std::hex; };
    switch (m.kind) {
    case HostMsgCreate: name("create"); break;
    case HostMsgDestroy: name("destroy"); break;
    case HostMsgMove: name("move "), point(); break;
    case HostMsgSize: name("size "), point() << ' ' << m.value; break;
    case HostMsgActivate: name("active ") << m.value; break;
    case HostMsgActivateApp: name("app ") << m.value; break;
    case HostMsgFocusIn: name("focus in"); break;
    case HostMsgFocusOut: name("focus out"); break;
    case HostMsgPaint: name("paint"); break;
    case HostMsgClose: name("close"); break;
    case HostMsgKeyDown: name("down ") << m.value; break;
    case HostMsgKeyUp: name("up ") << m.value; break;
    case HostMsgChar: name("char ") << m.value; break;
    case HostMsgSysChar: name("syschar ") << m.value; break;
    case HostMsgImeText: name("compose "), point() << ' ' << HostTextToUtf8(m.text); break;
    case HostMsgImeEnd: name("composed"); break;
    case HostMsgCommand: name("command ") << m.value << ',' << std::dec << m.x; break;
    case HostMsgMouseMove: name("mouse "), point(); break;
    case HostMsgButtonDown: name("press ") << m.value << ' ', point(); break;
    case HostMsgButtonUp: name("release ") << m.value << ' ', point(); break;
    case HostMsgWheel: name("wheel ") << std::dec << s32(m.value); break;
    case HostMsgMouseLeave: name("leave"); break;
    default: name("message ") << m.kind; break;
    }
    if (m.flags)
        line << " /" << std::hex << m.flags;
    return line.str();
}
