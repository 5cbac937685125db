#pragma once
#include "Base/Platform/Pr.h"
#include "Base/rtl/MapPoint.h"
#include "Game/Client/MsCli.h"
#include "Practice/ServerCodes.h"
#include "Tests/Game/TestGameServer.h"
#include "Tests/Stage/Stage.h"

#include <gtest/gtest.h>
#include <span>

// Tests the clients that keep the state from the game server, in an event context: it sends them messages and records
// their events.
class ClientStage : public testing::Test {
protected:
    ClientStage() {
        m_stage.Enter();
        PrLoad();
        PrResetAccountState();
        m_wire.emplace(true);
        s_events.clear();
        constexpr u32 player = 0, practiceMap = 796, allCampaigns = 0x3F;
        m_wire->Send(MSG_INSTANCE, player, practiceMap, MS_COMBAT, 0, 0, 0);
        m_wire->Send(MSG_CAMPAIGNS, allCampaigns, allCampaigns, 1, 1);
    }
    ~ClientStage() override {
        m_wire.reset();
        m_stage.Leave();
        m_stage.End();
    }

    // Records this event from now on. The letters of `format` are the types of the fields in its record:
    //     u s f number    b bool    t text    p point    l list of numbers    - ignored number
    // With = the event's argument is a number, and with T a text.
    void Watch(u32 event, const char* name, const char* format = "") {
        if (!m_window)
            m_window = FrameCreate(0, 0, 0, Window);
        s_watched[event] = {name, format};
        FrameRegisterMessage(m_window, event);
    }

    // Sends a message of the game server and returns the events that it caused.
    template <typename... T>
    std::string Send(u32 code, const T&... values) {
        m_wire->Send(code, values...);
        return TakeEvents();
    }
    std::string TakeEvents() { return std::exchange(s_events, {}); }

    void AdvanceTime(u32 ms) {
        m_stage.Leave();
        m_stage.Run(ms);
        m_stage.Enter();
    }
    TestGameServer& GetServer() { return *m_wire; }

private:
    struct Watched { const char* name; const char* format; };

    // Returns the readable part of a coded text.
    static std::string Readable(const char16_t* text) {
        std::string readable;
        for (; text && *text; ++text) {
            if (*text >= ' ' && *text < 0x7F)
                readable += char(*text);
        }
        return text ? readable : "none";
    }

    static intptr_t Window(const FrameMsg& msg, FrameArg a, FrameArg b) {
        const auto found = s_watched.find(msg.message);
        if (found == s_watched.end())
            return FrameDefaultProc(msg, a, b);
        const auto [name, format] = found->second;
        s_events += (s_events.empty() ? "" : "; ") + std::string(name);
        const u8* at = a.Ptr<const u8>();
        const auto take = [&at]<typename T>(T) {
            at += -reinterpret_cast<uintptr_t>(at) % alignof(T);
            return *reinterpret_cast<const T*>(std::exchange(at, at + sizeof(T)));
        };
        for (const char* letter = format; *letter; ++letter) {
            switch (*letter) {
            case '=': s_events += StrFormat(" %u", a.U32()); break;
            case 'T': s_events += " " + Readable(a.Ptr<const char16_t>()); break;
            case 'u': s_events += StrFormat(" %u", take(u32())); break;
            case 's': s_events += StrFormat(" %d", take(s32())); break;
            case 'f': s_events += StrFormat(" %g", take(f32())); break;
            case 'b': s_events += take(bool()) ? " yes" : " no"; break;
            case 't': s_events += " " + Readable(take(static_cast<const char16_t*>(nullptr))); break;
            case 'p': {
                const MapPoint point = take(MapPoint());
                s_events += StrFormat(" (%g %g %u)", point.x, point.y, point.plane);
                break;
            }
            case 'l':
                s_events += " [";
                for (u32 value : take(std::span<const u32>()))
                    s_events += StrFormat("%s%u", s_events.back() == '[' ? "" : " ", value);
                s_events += "]";
                break;
            case '-': take(u32()); break;
            }
        }
        return 0;
    }

    static inline std::map<u32, Watched> s_watched;
    static inline std::string s_events;

    Stage m_stage;
    std::optional<TestGameServer> m_wire;
    HFrame m_window = 0;
};
