#pragma once
#include "Game/Client/ChCliRequest.h"
#include "Game/Client/GuCli.h"
#include "Tests/Ui/Game/ItemStage.h"
#include "Ui/Game/Agent/GmAgentDoll.h"
#include "Ui/Game/Item/GmDoll.h"

#include <atomic>
#include <variant>

// Tests that the item, the number and the price on the screen are those in the request.
//
// Each test has a table of what players can choose in a window. In this row, the player drags a part of a stack to an
// empty slot, types 4, and clicks "Move":
//     {"several", {SplitStack(TONICS, Slot(11)), u"4", "\"Move\""},
//      "How many do you want to move? 4 All (12) Move Cancel", "split stack 10, 4, 1, 11"},
// The second line is what the question then shows, and what the click on "Move" requests: to take 4 pieces of item 10,
// and put them into slot 11 of bag 1.
//
// To add a row, leave its last two texts empty and run the test, which prints the real ones. Copy them only if they are
// right. For another window, add a test with rows for the first choice, another one, a second order while the window is
// open, and anything that can change before the player confirms.

// An action of the player: "Move" clicks on a text that contains this word, u"Move" types it, and a function does
// anything else. Texts are searched with their quotation marks, so "\"Move\"" finds the button "Move", but not "Move
// all".
using Step = std::variant<const char*, const char16_t*, std::function<void()>>;

using Finder = std::function<HFrame()>;             // returns 0 if there is no such frame

struct Row {
    const char* name;
    std::vector<Step> steps;                        // the last one confirms what the player has chosen
    const char* shown;                              // the texts that describe the choice before the last step
    std::string requested;                          // all that the last step requests; see Player::TakeAllSent
};

inline std::atomic<bool> g_isServerSilent = false;  // the game server doesn't answer

// Servers that write everything into their log.
inline ServerOptions CreateOptions() {
    return {.logsBytesAndSecrets = true, .answer = [](ServerLink& link, const u32*) {
                return g_isServerSilent && link.Kind() == ServerKind::Game;
            }};
}

// A space and what the preview of a window shows, in the same form as in the request. Stays empty unless the test adds
// RecordPreview to the preview.
inline std::string g_preview;
inline intptr_t RecordPreview(const FrameMsg& msg, FrameArg a, FrameArg b) {
    if (msg.message == DOLL_SET_APPEARANCE) {
        g_preview = StrFormat(" %u", a.U32());
    } else if (msg.message == DOLL_SET_SLOT && a.Ref<DollSlot>().dye) {
        g_preview = StrFormat(" %u", a.Ref<DollSlot>().item);
    } else if (msg.message == GM_AGENT_DOLL_SET_CAPE) {
        const auto [a0, a1, a2, a3, a4, a5, a6] = std::bit_cast<CapeDesign>(a.Ref<GuildTabard>()).words;
        g_preview = StrFormat(" %u, %u, %u, %u, %u, %u, %u", a0, a1, a2, a3, a4, a5, a6);
    }
    return FrameDefaultProc(msg, a, b);
}

// Runs the rows of a table. `Stage` is a test fixture that is derived from Player.
template <typename Stage>
class RowTest : public Stage {
protected:
    using Stage::AdvanceTime, Stage::Click, Stage::FindFrame, Stage::GetCentre, Stage::GetGeometry, Stage::net;
    using Stage::PressKey, Stage::Query, Stage::Receive, Stage::Stage, Stage::TakeAllSent, Stage::Type;

    // Leaves out what differs in each run from what is shown and requested.
    virtual std::string HideChanges(const std::string& text) { return text; }

    void Do(const Step& step) {
        if (const auto* label = std::get_if<const char*>(&step))
            Click(*label);
        else if (const auto* text = std::get_if<const char16_t*>(&step))
            Type(*text);
        else
            std::get<std::function<void()>>(step)();
        net.AdvanceTime(60);                        // until the window shows the change
    }

    // Each row begins with `start`, and with what the previous rows have changed. `description` finds the frame that
    // describes the choice.
    void Check(const Step& start, const Finder& description, std::span<const Row> rows) {
        for (const Row& row : rows) {
            SCOPED_TRACE(row.name);
            g_preview.clear();
            Do(start);
            AdvanceTime(500);                       // until a new window has stopped moving
            for (const Step& step : std::span(row.steps).first(row.steps.size() - 1))
                Do(step);
            EXPECT_EQ(HideChanges(ReadTexts(description())) + g_preview, row.shown);
            TakeAllSent();
            Do(row.steps.back());
            EXPECT_EQ(HideChanges(TakeAllSent()), row.requested);
        }
    }

    // Returns the visible texts within the frame, from top to bottom and from left to right.
    std::string ReadTexts(HFrame frame) {
        struct Text { f32 top, left; std::string text; };
        if (!frame)
            return "";
        // The frame's size includes its border, but positions in the frame are measured from inside the border.
        const Vec2 corner = Query([=] {
            const FrameRect insets = FrameGetInsets(frame);
            return FrameMapPoint(frame, {-insets.left, -insets.bottom}, 0);
        });
        const FrameSize size = GetGeometry(frame).size;
        // Returns true if the first rectangle contains the second one, apart from rounding.
        const auto contains = [](const FrameRect& a, const FrameRect& b) {
            constexpr f32 margin = 2;
            return a.left < b.left + margin && a.bottom < b.bottom + margin && a.right > b.right - margin &&
                   a.top > b.top - margin;
        };
        const FrameRect area = {corner.x, corner.y, corner.x + size.width, corner.y + size.height};
        std::vector<Text> texts;
        for (const std::string& line : GetDrawnLines()) {
            FrameRect drawn;
            if (std::sscanf(line.c_str(), "%f %f %f %f", &drawn.left, &drawn.bottom, &drawn.right, &drawn.top) != 4)
                continue;
            const size_t quote = line.find('"');
            if (quote == line.npos && contains(drawn, area))
                texts.clear();                      // the background of a window hides what was drawn before
            else if (quote != line.npos && contains(area, drawn))
                texts.push_back({drawn.top, drawn.left, line.substr(quote + 1, line.rfind('"') - quote - 1)});
        }
        std::ranges::stable_sort(texts, {}, [](const Text& text) { return std::pair(-text.top, text.left); });
        std::string all;
        for (const Text& text : texts)
            all += (all.empty() ? "" : " ") + text.text;
        return all;
    }

    // Finds a visible modal frame among the descendants.
    static HFrame FindModal(HFrame parent) {
        for (HFrame frame = FrameGetRelative(parent, FRAME_FIRST); frame;
             frame = FrameGetRelative(parent, FRAME_NEXT, frame)) {
            if (!FrameIsVisible(frame))
                continue;
            if (const HFrame found = FrameTestStyle(frame, FRAME_STYLE_MODAL) ? frame : FindModal(frame))
                return found;
        }
        return 0;
    }

    // Finds a window of the game, or the frame in it to which these child ids lead.
    Finder InWindow(u32 window, const std::vector<u32>& childIds = {}) {
        return [=, this] { return FindFrame(window, childIds); };
    }
    // Finds the description of the selected skill, in a window with a list of skills.
    Finder SelectedSkill(u32 window) {
        enum : u32 { LIST = 2, CARD = 4 };
        return InWindow(window, {LIST, CARD});
    }
    Step ClickUpArrow(const Finder& arrows) {       // of a pair of arrows, one above the other
        return [=, this] {
            const Vec2 centre = GetCentre(arrows());
            net.Window().Click(centre.x, centre.y + GetGeometry(arrows()).size.height / 4);
        };
    }
    Step SetQuantity(u32 item, u32 quantity) {      // a change from the server
        return [=, this] { Receive(MSG_ITEM_QUANTITY, item, quantity); };
    }

    // For choices that are named by what the player clicks.
    const Finder noDescription = [] { return HFrame(0); };
    const Finder tooltip = [this] { return Query([] { return FrameGetChild(0, ~0u); }); };
    const Finder question = [this] { return Query([] { return FindModal(0); }); };
    const Step forgetRequests = [this] { AdvanceTime(5100); };      // the client stops waiting for the silent server
    const Step pressEnter = [this] { PressKey(EvtKeyEnter); };
    const Step pressBackspace = [this] { PressKey(EvtKeyBackspace); };
};

// The game server stops answering once the character is in the world, so that requests change nothing. Tests send the
// answers that they need. `Stage` is ItemStage or derived from it.
template <typename Stage>
class SilentServerTest : public RowTest<Stage> {
protected:
    explicit SilentServerTest(u32 map = SERVER_TOWN) : RowTest<Stage>(map, CreateOptions()) { g_isServerSilent = true; }
    ~SilentServerTest() override { g_isServerSilent = false; }
};

using SentAsShown = SilentServerTest<ItemStage>;
