#include "Engine/Controls/CtlMsg.h"
#include "Engine/Controls/CtlScroll.h"
#include "Engine/Text/Text.h"
#include "Game/Client/NotifyWindows.h"
#include "Net/Conn/GcAuthMsg.h"
#include "Tests/Game/TestGameServer.h"
#include "Tests/Ui/Game/Followers.h"
#include "Tests/Ui/Player.h"
#include "Ui/Game/GmStartMenu.h"
#include "Ui/Game/GmViewInt.h"
#include "Ui/Game/Template/Templates.h"
#include "Ui/Store/Store.h"
#include "Ui/UiApi.h"
#include "Ui/UiPregame.h"

// Nothing that a server sends and nothing that a player does may end the program.
//
// To search for more: TV_SEED=n takes other chances and tells every step, TV_STEPS=n goes on for longer. Files and the
// servers' answers come from other threads, so a seed mostly takes the same course again, but not always.

namespace {

u32 Setting(const char* variable, u32 standard) {
    const char* text = std::getenv(variable);
    return text ? u32(std::strtoul(text, nullptr, 0)) : standard;
}

class AtRandom : public testing::Test {
protected:
    // Without a search path no link finds a browser.
    AtRandom() {
        setenv("PATH", "", 1);
        if (m_isSearch) {                           // a folder in its place saves the seconds that a dump takes
            const std::string home = std::getenv("XDG_DATA_HOME");
            std::filesystem::create_directories(home + "/Tolvane/Crash.dmp");
            Tell("folder " + home);
        }
    }
    ~AtRandom() override { setenv("PATH", m_path.c_str(), 1); }

    u32 Any(size_t count) { return u32(m_random.NextU32() % count); }
    void Tell(const std::string& step) const {
        if (m_isSearch)
            std::fprintf(stderr, "> %s\n", step.c_str());
    }

    // Whenever a step has led away from the screens in question, a new player arrives.
    void Repeat(u32 steps, const std::function<void()>& arrive, const std::function<bool()>& step) {
        for (u32 left = Setting("TV_STEPS", steps); left && !HasFailure();) {
            Tell("a new player");
            m_player.emplace();
            arrive();
            while (!HasFailure() && --left && step()) {
            }
            m_player.reset();
        }
    }

    bool Runs(u32 frames = 1) {
        for (u32 i = 0; i < frames; ++i) {
            if (!Window().Run(Any(16) ? 30 : 900))
                return false;
            Window().Do([] { TextTick(1); });
        }
        return true;
    }

    bool IsInWorld() { return m_player->GetScreen() == UI_SCREEN_GAME; }
    bool IsLoggedIn() { return m_player->GetScreen() != UI_SCREEN_LOGIN; }

    // Each account meets other questions.
    void LogsInAnyhow() {
        const char16_t* accounts[] = {u"ann", u"card", u"code", u"fail", u"licence", u"mail", u"many", u"none"};
        const std::u16string account = accounts[Any(std::size(accounts))];
        Tell("logs in as " + StrToUtf8(account.c_str()));
        m_player->TypeLogin(account + u"@practice");
    }

    void EntersWorld() {
        m_player->EnterWorld(Any(2) ? SERVER_MEADOW : SERVER_TOWN);
        m_player->RunOnServer(SendFollowers);
        for (u32 i = 0; i < 6; ++i)
            TogglesAWindow();
    }

    void TogglesAWindow() {
        const u32 command = Any(GM_MENU_COUNT + 8), kind = Any(TEMPLATE_KINDS);
        const u32 agent = Any(3) ? SERVER_PLAYER_AGENT : HERO;
        Tell("menu " + std::to_string(command));
        Window().Do([&] {
            if (!GmViewGetFrame() || command == GM_MENU_LOG_OUT)
                return;
            switch (command - GM_MENU_COUNT) {      // those that chance would hardly find
            case 0: return NotifyWindows(UI_MSG_HERO_COMMANDER_OPEN, 1);
            case 1: return NotifyWindows(UI_MSG_PET_COMMANDER_OPEN, PET);
            case 2: return NotifyWindows(UI_MSG_TEMPLATE_LOAD_OPEN, TemplateLoadMsg{kind, agent});
            case 3: return NotifyWindows(UI_MSG_TEMPLATE_SAVE_OPEN, TemplateSaveMsg{kind, agent});
            case 4: return NotifyWindows(UI_MSG_TEMPLATE_CODE_OPEN, TemplateCodeMsg{agent, kind});
            case 5: return NotifyWindows(UI_MSG_TEMPLATE_MANAGE_OPEN, TemplateManageMsg{kind});
            case 6: return GmViewToggleWindow(GM_WINDOW_EQUIP_SETS);
            case 7: return GmViewToggleWindow(GM_WINDOW_PVP_EQUIPMENT);
            default: return GmViewRunMenuCommand(command);
            }
        });
    }

    void OpensStore() {
        constexpr u32 game = 2, pregame = 5;
        const StoreOpening opening = {.offersPriced = true};
        Window().Do([&] {
            const HFrame screens = FrameGetChild(FrameGetChild(FrameGetChild(0, 0), game), pregame);
            FrameNotifyParent(screens, UI_PREGAME_NOTIFY_STORE, &opening);
        });
    }

    // A few messages that are neighbours in their table, for those belong together. The connection's own are left out:
    // they end it, or answer what was never asked.
    bool HearsAnything() {
        const MsgTables* tables;
        do {                                        // the more messages a table has, the more often
            tables = GameMsgAllTables()[Any(GameMsgAllTables().size())];
        } while (tables == &GcGameTables || Any(200) >= tables->receive.size());
        const auto entries = tables->receive.subspan(Any(tables->receive.size()));
        for (u32 i = 0; i < 8; ++i)
            if (!HearsOneOf(entries.first(std::min<size_t>(entries.size(), 10))))
                return false;
        return true;
    }

    // A vendor with lists of goods and prices, or one of the services.
    bool IsOffered() {
        constexpr u32 vendor = 197, goods = 132, prices = 217;
        constexpr u32 openings[] = {131, 131, 133, 134, 196, 196, 198, 198, 200, 201, 202, 203, 204, 206, 213};
        for (u32 code : {vendor, goods, prices, openings[Any(std::size(openings))]})
            for (const MsgRecvEntry& entry : CharMsgTables.receive)
                if (entry.format.words[0] == code && !HearsOneOf({&entry, 1}))
                    return false;
        return true;
    }

    bool HearsOneOf(std::span<const MsgRecvEntry> entries) {
        constexpr u32 instance = 411, instanceAndMap = 421, transfer = 422;
        const std::vector<u8> bytes = TestGameServer::MakeRandomMessage({{}, entries}, m_random, 2 << Any(6));
        const u32 code = bytes[0] | bytes[1] << 8;
        // A transfer would call any address in the world. The other two end the visit before much has happened.
        if (code == transfer || ((code == instance || code == instanceAndMap) && Any(8)))
            return true;
        Tell("message " + std::to_string(code) + " " + Hex(std::span(bytes).subspan(2)));
        bool goesOn = false;
        Window().Do([&] {
            if ((goesOn = GcGetGameConnection()))
                TestGameServer(TestGameServer::Beside{}).Decode(bytes);
        });
        return goesOn;
    }

    void HearsOfTheAccount() {
        constexpr u32 address = 8, gameServer = 9;              // would call any address in the world
        const auto all = AuthMsgAllTables();
        const MsgTables& tables = *all[Any(all.size())];
        const std::vector<u8> bytes = TestGameServer::MakeRandomMessage(tables, m_random, 2 << Any(6));
        if (bytes[0] == address || bytes[0] == gameServer)
            return;
        Tell("auth message " + std::to_string(bytes[0]) + " " + Hex(std::span(bytes).subspan(2)));
        m_player->net.server.Do([&] {
            m_player->net.server.ForEachLink([&](ServerLink& link) {
                if (link.Kind() == ServerKind::Auth)
                    link.SendEncoded(bytes);
            });
        });
    }

    bool DoesAnything() {                           // false when the client has ended
        Stage& window = Window();
        const u32 what = Any(20), button = Any(8) ? EvtButtonLeft : Any(4) ? EvtButtonRight : EvtButtonMiddle;
        const u32 modifier = Any(24);
        if (modifier <= EvtKeyShift)
            window.KeyDown(modifier);
        Tell("action " + std::to_string(what) + ", button " + std::to_string(button) + ", modifier " +
             std::to_string(modifier));
        bool goesOn = true;
        const auto Then = [&](u32 frames = 1) { goesOn = goesOn && Runs(frames); };
        if (what < 16) {
            what < 10 || what > 12 || Any(2) ? Points() : PointsAtAHandle();
            Then();
        }
        if (what < 10) {
            for (u32 click = 0; click < (what < 8 ? 1 : 2) && goesOn; ++click) {
                window.Press(button, click == 1);
                Then(Any(2));
                window.Release(button);
                Then();
            }
        } else if (what < 13) {
            window.Press(button);
            for (u32 leg = 0; leg < 2; ++leg) {
                Then();
                Any(4) ? Points() : window.Move(0, FrameGetScreenSize().height);        // as small as it gets
            }
            if (!Any(6))                            // what is dragged may go away meanwhile
                PressesAKey();
            Then();
            window.Release(button);
        } else if (what == 13) {
            window.Wheel((s32(Any(9)) - 4) * 120);
        } else if (what < 16) {
            goesOn = goesOn && window.Run(900);     // until a tip shows
        } else if (what < 19) {
            PressesAKey();
        } else if (Any(4)) {
            Types();
        } else {
            window.Resize(640 + Any(800), 480 + Any(600));
        }
        if (modifier <= EvtKeyShift)
            window.KeyUp(modifier);
        Then();
        return goesOn;
    }

    Stage& Window() { return m_player->net.Window(); }

    std::optional<Player> m_player;

private:
    static std::string Hex(std::span<const u8> bytes) {
        std::string text;
        for (u8 byte : bytes.first(std::min<size_t>(bytes.size(), 48)))
            text += {"0123456789abcdef"[byte >> 4], "0123456789abcdef"[byte & 15]};
        return text;
    }

    // Mostly at something that is drawn, and rather at a text than at a piece of a border.
    void Points() {
        std::vector<std::string> lines = GetDrawnLines();
        if (Any(2))
            std::erase_if(lines, [](const std::string& line) { return line.find('"') == line.npos; });
        const std::string line = !lines.empty() && Any(10) ? lines[Any(lines.size())] : "0 0 1024 768";
        FrameRect at = {};
        std::sscanf(line.c_str(), "%f %f %f %f", &at.left, &at.bottom, &at.right, &at.top);
        const f32 x = std::lerp(at.left, at.right, m_random.NextFloat());
        const f32 y = std::lerp(at.bottom, at.top, m_random.NextFloat());
        Tell("at " + line);
        Window().Move(x, y);
    }

    // By which a window is moved or sized, or its content scrolled.
    void PointsAtAHandle() {
        constexpr f32 corner = 5, title = 10;
        std::vector<Vec2> handles;
        const auto Collect = [&](const auto& self, HFrame parent) -> void {
            CtlForEachChild(parent, [&](HFrame frame) {
                if (!FrameIsVisible(frame))
                    return;
                const FrameSize size = FrameGetGeometry(frame).size;
                const FrameRect insets = FrameGetInsets(frame);
                const Vec2 at = FrameMapPoint(frame, {-insets.left, -insets.bottom}, 0);
                if (FrameTestStyle(frame, FRAME_STYLE_WINDOW)) {
                    handles.push_back(at + Vec2{size.width - corner, corner});
                    handles.push_back(at + Vec2{size.width / 2, size.height - title});
                } else if (FrameHasProc(frame, CtlScrollProc) || FrameHasProc(frame, CtlSliderProc)) {
                    handles.push_back(at + Vec2{size.width * m_random.NextFloat(), size.height * m_random.NextFloat()});
                }
                self(self, frame);
            });
        };
        Window().Do([&] { Collect(Collect, 0); });
        if (handles.empty())
            return Points();
        const Vec2 handle = handles[Any(handles.size())];
        Tell("handle at " + std::to_string(handle.x) + " " + std::to_string(handle.y));
        Window().Move(handle.x, handle.y);
    }

    void PressesAKey() {
        constexpr u32 usual[] = {EvtKeyEnter, EvtKeyEscape, EvtKeyTab, EvtKeySpace, EvtKeyUp, EvtKeyDown, EvtKeyDelete};
        const u32 key = Any(3) == 0 ? usual[Any(std::size(usual))] : Any(2) ? EvtKeyA + Any(26) : Any(EvtKeyCount);
        Tell("key " + std::to_string(key));
        if (key != EvtKeyPrintScreen)               // pixels take long
            Window().Key(key);
    }

    void Types() {
        const std::u16string texts[] = {u"0", u"7", u"-1", u"99999999999", u"Ann Smith", u"/", u"/age", u"\"a, b",
                                        u"%s%n", u"<c=#>[a;b]", u"\u00E9\u4E2D\xD800", u" ", std::u16string(140, u'W')};
        const u32 which = Any(std::size(texts));
        Tell("text " + std::to_string(which));
        for (char16_t c : texts[which]) {
            Window().KeyDown(EvtKeyOther);
            Window().Type(c);
            Window().KeyUp(EvtKeyOther);
        }
        if (Any(2))
            Window().Key(EvtKeyEnter);
    }

    const bool m_isSearch = std::getenv("TV_SEED");
    const std::string m_path = std::getenv("PATH") ? std::getenv("PATH") : "";
    CRandom m_random{Setting("TV_SEED", 1) * 0x9E3779B9, Setting("TV_SEED", 1) * 0x85EBCA6B};
};

}  // namespace

TEST_F(AtRandom, AServerSends) {
    Repeat(150, [&] { EntersWorld(); }, [&] {
        if (!HearsAnything() || !HearsAnything() || (!Any(10) && !IsOffered()))
            return false;
        if (!Any(10))
            TogglesAWindow();
        return (Any(4) ? Runs() : DoesAnything()) && IsInWorld();
    });
}

TEST_F(AtRandom, AnAuthServerSends) {
    Repeat(300, [&] { m_player->LogIn(); }, [&] {
        for (u32 i = 0; i < 8; ++i)
            HearsOfTheAccount();
        return (Any(4) ? Runs() : DoesAnything()) && !IsInWorld() && IsLoggedIn();
    });
}

TEST_F(AtRandom, APlayerActsInTheWorld) {
    Repeat(150, [&] { EntersWorld(); }, [&] {
        if (!Any(25))
            TogglesAWindow();
        return (Any(10) || !IsInWorld() || IsOffered()) && DoesAnything() && IsLoggedIn();
    });
}

TEST_F(AtRandom, APlayerActsAtTheLogin) {
    Repeat(150, [&] { LogsInAnyhow(); }, [&] { return Any(40) && DoesAnything() && !IsLoggedIn(); });
}

TEST_F(AtRandom, APlayerActsAmongTheCharacters) {
    Repeat(150, [&] { m_player->LogIn(); }, [&] {
        return DoesAnything() && !IsInWorld() && IsLoggedIn();
    });
}

TEST_F(AtRandom, APlayerActsInTheStore) {
    const auto arrive = [&] {
        m_player->LogIn();
        OpensStore();
        ASSERT_TRUE(m_player->WaitForText("Never travel"));
    };
    Repeat(150, arrive, [&] { return DoesAnything() && m_player->GetScreen() == UI_SCREEN_STORE; });
}
