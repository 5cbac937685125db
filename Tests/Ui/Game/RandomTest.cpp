#include "Engine/Controls/CtlMsg.h"
#include "Engine/Controls/CtlScroll.h"
#include "Engine/Frame/FrEvent.h"
#include "Engine/Text/Text.h"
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

#include <cstdio>
#include <filesystem>

// No message from a server and no action of the player may crash the client.
//
// To search for more crashes, TV_SEED=n uses another random sequence and prints every step, and TV_STEPS=n runs that
// many steps. Files and the servers' answers arrive from other threads, so a seed usually repeats the same run, but not
// always.

namespace {

u32 GetSetting(const char* variable, u32 defaultValue) {
    const char* text = std::getenv(variable);
    return text ? u32(std::strtoul(text, nullptr, 0)) : defaultValue;
}

class RandomInputTest : public testing::Test {
protected:
    // Clears the search path, so that links can't open a browser.
    RandomInputTest() {
        setenv("PATH", "", 1);
        if (m_isSearch) {
            // Writing a crash dump takes seconds. A folder with its name prevents that.
            const std::string home = std::getenv("XDG_DATA_HOME");
            std::filesystem::create_directories(home + "/Tolvane/Crash.dmp");
            PrintStep("folder " + home);
        }
    }
    ~RandomInputTest() override { setenv("PATH", m_path.c_str(), 1); }

    // Returns a random number below `count`.
    u32 Random(size_t count) { return u32(m_random.NextU32() % count); }
    void PrintStep(const std::string& step) const {
        if (m_isSearch)
            std::fprintf(stderr, "> %s\n", step.c_str());
    }

    // Runs random steps. When one leads away from the screens under test, a new player starts.
    void RunSteps(u32 steps, const std::function<void()>& start, const std::function<bool()>& step) {
        for (u32 remaining = GetSetting("TV_STEPS", steps); remaining && !HasFailure();) {
            PrintStep("new player");
            m_player.emplace();
            start();
            while (!HasFailure() && --remaining && step()) {
            }
            m_player.reset();
        }
    }

    bool RunFrames(u32 frames = 1) {
        for (u32 i = 0; i < frames; ++i) {
            if (!Window().Run(Random(16) ? 30 : 900))
                return false;
            Window().Do([] { TextTick(1); });
        }
        return true;
    }

    bool IsInWorld() { return m_player->GetScreen() == UI_SCREEN_GAME; }
    bool IsLoggedIn() { return m_player->GetScreen() != UI_SCREEN_LOGIN; }

    // Each account gets different questions at the login.
    void LogInAsRandomAccount() {
        const char16_t* accounts[] = {u"ann", u"card", u"code", u"fail", u"licence", u"mail", u"many", u"none"};
        const std::u16string account = accounts[Random(std::size(accounts))];
        PrintStep("logs in as " + StrToUtf8(account.c_str()));
        m_player->TypeLogin(account + u"@practice");
    }

    void EnterRandomWorld() {
        m_player->EnterWorld(Random(2) ? SERVER_MEADOW : SERVER_TOWN);
        m_player->RunOnServer(SendFollowers);
        for (u32 i = 0; i < 6; ++i)
            ToggleRandomWindow();
    }

    void ToggleRandomWindow() {
        const u32 command = Random(GM_MENU_COUNT + 8), kind = Random(TEMPLATE_KINDS);
        const u32 agent = Random(3) ? SERVER_PLAYER_AGENT : HERO;
        PrintStep("menu " + std::to_string(command));
        Window().Do([&] {
            if (!GmViewGetFrame() || command == GM_MENU_LOG_OUT)
                return;
            switch (command - GM_MENU_COUNT) {      // windows that random input would hardly open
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

    void OpenStore() {
        constexpr u32 game = 2, pregame = 5;
        const StoreOpening opening = {.offersPriced = true};
        Window().Do([&] {
            const HFrame screens = FrameGetChild(FrameGetChild(FrameGetChild(0, 0), game), pregame);
            FrameNotifyParent(screens, UI_PREGAME_NOTIFY_STORE, &opening);
        });
    }

    // Receives a few messages that are neighbours in their table, because those belong together. Leaves out the
    // messages about the connection itself: they end it, or answer requests that were never sent.
    bool ReceiveRandomMessages() {
        const MsgTables* tables;
        do {                                        // prefers tables with many messages
            tables = GameMsgAllTables()[Random(GameMsgAllTables().size())];
        } while (tables == &GcGameTables || Random(200) >= tables->receive.size());
        const auto entries = tables->receive.subspan(Random(tables->receive.size()));
        for (u32 i = 0; i < 8; ++i)
            if (!ReceiveOneOf(entries.first(std::min<size_t>(entries.size(), 10))))
                return false;
        return true;
    }

    // Receives a vendor with lists of goods and prices, or one of the services.
    bool ReceiveRandomOffer() {
        constexpr u32 vendor = 197, goods = 132, prices = 217;
        constexpr u32 openings[] = {131, 131, 133, 134, 196, 196, 198, 198, 200, 201, 202, 203, 204, 206, 213};
        for (u32 code : {vendor, goods, prices, openings[Random(std::size(openings))]})
            for (const MsgRecvEntry& entry : CharMsgTables.receive)
                if (entry.format.words[0] == code && !ReceiveOneOf({&entry, 1}))
                    return false;
        return true;
    }

    bool ReceiveOneOf(std::span<const MsgRecvEntry> entries) {
        constexpr u32 instance = 411, instanceAndMap = 421, transfer = 422;
        const std::vector<u8> bytes = TestGameServer::MakeRandomMessage({{}, entries}, m_random, 2 << Random(6));
        const u32 code = bytes[0] | bytes[1] << 8;
        // A transfer would connect to a random address. The other two leave the map before much has happened.
        if (code == transfer || ((code == instance || code == instanceAndMap) && Random(8)))
            return true;
        PrintStep("message " + std::to_string(code) + " " + ToHex(std::span(bytes).subspan(2)));
        bool isConnected = false;
        Window().Do([&] {
            isConnected = GcGetGameConnection();
            if (isConnected)
                TestGameServer(TestGameServer::Beside{}).Decode(bytes);
        });
        return isConnected;
    }

    void ReceiveRandomAuthMessage() {
        constexpr u32 address = 8, gameServer = 9;              // would connect to a random address
        const auto allTables = AuthMsgAllTables();
        const MsgTables& tables = *allTables[Random(allTables.size())];
        const std::vector<u8> bytes = TestGameServer::MakeRandomMessage(tables, m_random, 2 << Random(6));
        if (bytes[0] == address || bytes[0] == gameServer)
            return;
        PrintStep("auth message " + std::to_string(bytes[0]) + " " + ToHex(std::span(bytes).subspan(2)));
        m_player->RunOnAuthServer([&](ServerLink& link) { link.SendEncoded(bytes); });
    }

    // Returns false if the client has exited.
    bool DoRandomAction() {
        enum Action : u32 { CLICK, DOUBLE_CLICK, DRAG, SCROLL, HOVER, PRESS_KEY, TYPE_OR_RESIZE };
        // Frequent actions are listed several times.
        constexpr Action actions[] = {
            CLICK, CLICK, CLICK, CLICK, CLICK, CLICK, CLICK, CLICK,
            DOUBLE_CLICK, DOUBLE_CLICK,
            DRAG, DRAG, DRAG,
            SCROLL,
            HOVER, HOVER,
            PRESS_KEY, PRESS_KEY, PRESS_KEY,
            TYPE_OR_RESIZE,
        };
        Stage& window = Window();
        const Action action = actions[Random(std::size(actions))];
        const u32 button = PickMouseButton(), modifier = Random(24);
        if (modifier <= EvtKeyShift)
            window.KeyDown(modifier);
        PrintStep("action " + std::to_string(action) + ", button " + std::to_string(button) + ", modifier " +
                  std::to_string(modifier));
        bool isRunning = true;
        const auto run = [&](u32 frames = 1) { isRunning = isRunning && RunFrames(frames); };
        if (action <= HOVER) {
            if (action == DRAG && !Random(2))
                PointAtRandomHandle();
            else
                PointAtRandomElement();
            run();
        }
        switch (action) {
        case CLICK:
        case DOUBLE_CLICK:
            for (u32 click = 0; click < (action == CLICK ? 1 : 2) && isRunning; ++click) {
                window.Press(button, click == 1);
                run(Random(2));
                window.Release(button);
                run();
            }
            break;
        case DRAG:
            window.Press(button);
            for (u32 leg = 0; leg < 2; ++leg) {
                run();
                if (Random(4))
                    PointAtRandomElement();
                else
                    window.Move(0, FrameGetScreenSize().height);    // shrinks a window to its minimum size
            }
            if (!Random(6))                         // a key may close what is being dragged
                PressRandomKey();
            run();
            window.Release(button);
            break;
        case SCROLL:
            window.Wheel((s32(Random(9)) - 4) * 120);
            break;
        case HOVER:
            isRunning = isRunning && window.Run(900);           // until a tooltip appears
            break;
        case PRESS_KEY:
            PressRandomKey();
            break;
        case TYPE_OR_RESIZE:
            if (Random(4))
                TypeRandomText();
            else
                window.Resize(640 + Random(800), 480 + Random(600));
            break;
        }
        if (modifier <= EvtKeyShift)
            window.KeyUp(modifier);
        run();
        return isRunning;
    }

    Stage& Window() { return m_player->net.Window(); }

    std::optional<Player> m_player;

private:
    static std::string ToHex(std::span<const u8> bytes) {
        std::string text;
        for (u8 byte : bytes.first(std::min<size_t>(bytes.size(), 48)))
            text += {"0123456789abcdef"[byte >> 4], "0123456789abcdef"[byte & 15]};
        return text;
    }

    u32 PickMouseButton() {
        if (Random(8))
            return EvtButtonLeft;
        return Random(4) ? EvtButtonRight : EvtButtonMiddle;
    }

    // Moves the pointer to a random element that is drawn, and more often to text than to a part of a border.
    void PointAtRandomElement() {
        std::vector<std::string> lines = GetDrawnLines();
        if (Random(2))
            std::erase_if(lines, [](const std::string& line) { return line.find('"') == line.npos; });
        const std::string line = !lines.empty() && Random(10) ? lines[Random(lines.size())] : "0 0 1024 768";
        FrameRect at = {};
        std::sscanf(line.c_str(), "%f %f %f %f", &at.left, &at.bottom, &at.right, &at.top);
        const f32 x = std::lerp(at.left, at.right, m_random.NextFloat());
        const f32 y = std::lerp(at.bottom, at.top, m_random.NextFloat());
        PrintStep("at " + line);
        Window().Move(x, y);
    }

    // Moves the pointer to where a window can be moved or resized, or its content scrolled.
    void PointAtRandomHandle() {
        constexpr f32 corner = 5, title = 10;
        std::vector<Vec2> handles;
        const auto collectHandles = [&](const auto& self, HFrame parent) -> void {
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
        Window().Do([&] { collectHandles(collectHandles, 0); });
        if (handles.empty())
            return PointAtRandomElement();
        const Vec2 handle = handles[Random(handles.size())];
        PrintStep("handle at " + std::to_string(handle.x) + " " + std::to_string(handle.y));
        Window().Move(handle.x, handle.y);
    }

    void PressRandomKey() {
        constexpr u32 common[] = {EvtKeyEnter, EvtKeyEscape, EvtKeyTab,   EvtKeySpace,
                                  EvtKeyUp,    EvtKeyDown,   EvtKeyDelete};
        u32 key;
        if (!Random(3))
            key = common[Random(std::size(common))];
        else if (Random(2))
            key = EvtKeyA + Random(26);
        else
            key = Random(EvtKeyCount);
        PrintStep("key " + std::to_string(key));
        if (key != EvtKeyPrintScreen)               // screenshots take long
            Window().Key(key);
    }

    void TypeRandomText() {
        const std::u16string texts[] = {u"0", u"7", u"-1", u"99999999999", u"Ann Smith", u"/", u"/age", u"\"a, b",
                                        u"%s%n", u"<c=#>[a;b]", u"\u00E9\u4E2D\xD800", u" ", std::u16string(140, u'W')};
        const u32 index = Random(std::size(texts));
        PrintStep("text " + std::to_string(index));
        for (char16_t c : texts[index]) {
            Window().KeyDown(EvtKeyOther);
            Window().Type(c);
            Window().KeyUp(EvtKeyOther);
        }
        if (Random(2))
            Window().Key(EvtKeyEnter);
    }

    const bool m_isSearch = std::getenv("TV_SEED");
    const std::string m_path = std::getenv("PATH") ? std::getenv("PATH") : "";
    CRandom m_random{GetSetting("TV_SEED", 1) * 0x9E3779B9, GetSetting("TV_SEED", 1) * 0x85EBCA6B};
};

}  // namespace

TEST_F(RandomInputTest, SurvivesGameServerMessages) {
    RunSteps(150, [&] { EnterRandomWorld(); }, [&] {
        if (!ReceiveRandomMessages() || !ReceiveRandomMessages() || (!Random(10) && !ReceiveRandomOffer()))
            return false;
        if (!Random(10))
            ToggleRandomWindow();
        return (Random(4) ? RunFrames() : DoRandomAction()) && IsInWorld();
    });
}

TEST_F(RandomInputTest, SurvivesAuthServerMessages) {
    RunSteps(300, [&] { m_player->LogIn(); }, [&] {
        for (u32 i = 0; i < 8; ++i)
            ReceiveRandomAuthMessage();
        return (Random(4) ? RunFrames() : DoRandomAction()) && !IsInWorld() && IsLoggedIn();
    });
}

TEST_F(RandomInputTest, SurvivesInputInWorld) {
    RunSteps(150, [&] { EnterRandomWorld(); }, [&] {
        if (!Random(25))
            ToggleRandomWindow();
        return (Random(10) || !IsInWorld() || ReceiveRandomOffer()) && DoRandomAction() && IsLoggedIn();
    });
}

TEST_F(RandomInputTest, SurvivesInputAtLogin) {
    RunSteps(150, [&] { LogInAsRandomAccount(); }, [&] { return Random(40) && DoRandomAction() && !IsLoggedIn(); });
}

TEST_F(RandomInputTest, SurvivesInputAtCharacterSelection) {
    RunSteps(150, [&] { m_player->LogIn(); }, [&] {
        return DoRandomAction() && !IsInWorld() && IsLoggedIn();
    });
}

TEST_F(RandomInputTest, SurvivesInputInStore) {
    const auto openStore = [&] {
        m_player->LogIn();
        OpenStore();
        ASSERT_TRUE(m_player->WaitForText("Never travel"));
    };
    RunSteps(150, openStore, [&] { return DoRandomAction() && m_player->GetScreen() == UI_SCREEN_STORE; });
}
