#pragma once
#include "Base/Platform/Pr.h"
#include "Base/rtl/MapPoint.h"
#include "Game/Client/MsCli.h"
#include "Net/Conn/MsgNames.h"
#include "Tests/Game/TestGameServer.h"
#include "Tests/Stage/Stage.h"

#include <gtest/gtest.h>
#include <span>

// For tests of the modules in Game/Client, which store the game server's state. Runs them in an event context, sends
// them messages, and records the events that they broadcast.
class ClientTest : public testing::Test {
protected:
    ClientTest() {
        m_stage.Enter();
        PrLoad();
        PrResetAccountState();
        m_server.emplace(true);
        s_recordedEvents.clear();
        constexpr u32 player = 0, practiceMap = 796, allCampaigns = 0x3F;
        m_server->Send(MSG_INSTANCE, player, practiceMap, MS_COMBAT, 0, 0, 0);
        m_server->Send(MSG_CAMPAIGNS, allCampaigns, allCampaigns, 1, 1);
    }
    ~ClientTest() override {
        m_server.reset();
        m_stage.Leave();
        m_stage.End();
    }

    // Records this event from now on, with the given name. The letters of `format` are the types of the fields in the
    // event's record:
    //     u s f number    b bool    t text    p point    l list of numbers    - ignored number
    // For an event without a record, the format is = if its argument is a number, and T if it is a string.
    void RecordEvent(u32 event, const char* name, const char* format = "") {
        if (!m_window)
            m_window = FrameCreate(0, 0, 0, OnWindowMessage);
        s_eventFormats[event] = {name, format};
        FrameRegisterMessage(m_window, event);
    }

    // Sends a message of the game server and returns the recorded events that it caused.
    template <typename... T>
    std::string Send(u32 code, const T&... values) {
        m_server->Send(code, values...);
        return TakeEvents();
    }
    // Returns the events recorded since the last call, such as "added 3; changed 3".
    std::string TakeEvents() { return std::exchange(s_recordedEvents, {}); }

    void AdvanceTime(u32 ms) {
        m_stage.Leave();
        m_stage.Run(ms);
        m_stage.Enter();
    }
    TestGameServer& GetServer() { return *m_server; }

    // Returns the readable characters of an encoded string, or "none" for null.
    static std::string GetReadableText(const char16_t* encoded) {
        if (!encoded)
            return "none";
        std::string readable;
        for (; *encoded; ++encoded)
            if (*encoded >= ' ' && *encoded < 0x7F)
                readable += char(*encoded);
        return readable;
    }

private:
    struct EventFormat { const char* name; const char* format; };

    static intptr_t OnWindowMessage(const FrameMsg& msg, FrameArg a, FrameArg b) {
        const auto found = s_eventFormats.find(msg.message);
        if (found == s_eventFormats.end())
            return FrameDefaultProc(msg, a, b);
        const auto [name, format] = found->second;
        std::string& events = s_recordedEvents;
        events += (events.empty() ? "" : "; ") + std::string(name);

        const u8* nextField = a.Ptr<const u8>();
        const auto readField = [&nextField]<typename T>(T) {
            nextField += -reinterpret_cast<uintptr_t>(nextField) % alignof(T);
            const T& value = *reinterpret_cast<const T*>(nextField);
            nextField += sizeof(T);
            return value;
        };
        for (const char* letter = format; *letter; ++letter) {
            switch (*letter) {
            case '=': events += StrFormat(" %u", a.U32()); break;
            case 'T': events += " " + GetReadableText(a.Ptr<const char16_t>()); break;
            case 'u': events += StrFormat(" %u", readField(u32())); break;
            case 's': events += StrFormat(" %d", readField(s32())); break;
            case 'f': events += StrFormat(" %g", readField(f32())); break;
            case 'b': events += readField(bool()) ? " yes" : " no"; break;
            case 't': events += " " + GetReadableText(readField(static_cast<const char16_t*>(nullptr))); break;
            case 'p': {
                const MapPoint point = readField(MapPoint());
                events += StrFormat(" (%g %g %u)", point.x, point.y, point.plane);
                break;
            }
            case 'l':
                events += " [";
                for (u32 value : readField(std::span<const u32>()))
                    events += StrFormat("%s%u", events.back() == '[' ? "" : " ", value);
                events += "]";
                break;
            case '-': readField(u32()); break;
            }
        }
        return 0;
    }

    static inline std::map<u32, EventFormat> s_eventFormats;
    static inline std::string s_recordedEvents;

    Stage m_stage;
    std::optional<TestGameServer> m_server;
    HFrame m_window = 0;
};
