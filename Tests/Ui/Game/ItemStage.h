#pragma once
#include "Engine/Frame/FrInput.h"
#include "Net/Conn/ItMsg.h"
#include "Practice/ServerCodes.h"
#include "Practice/ServerItems.h"
#include "Tests/Net/Conn/Relay.h"
#include "Tests/Ui/Game/RequestLine.h"
#include "Tests/Ui/Player.h"
#include "Ui/Game/GmView.h"

#include <sstream>

// Tests in which the player moves items with the mouse in the practice world.
class ItemStage : public testing::Test {
protected:
    // The items that the practice server gives to a character. Those from STAFF on are in the first bag.
    enum : u32 { BACKPACK = 1, POUCH, SWORD, COAT, STAFF = 8, SHIELD, TONICS, DYE, TIMBER, LINEN, FEATHERS, GEM };
    static constexpr u32 OWN = SERVER_INVENTORY, FIRST_BAG_ID = 1;

    explicit ItemStage(u32 map = SERVER_TOWN) : player(line.Port()) {
        line.ConnectTo(player.net.server.Port());
        player.EnterWorld(map);
    }

    template <typename F>
    auto Query(F query) {
        decltype(query()) answer;
        player.net.Do([&] { answer = query(); });
        return answer;
    }
    void Settle(u32 frames = 3) {
        while (frames--)
            player.net.Window().Run();
    }
    void Open(u32 window, FrameArg param = {}) {
        player.net.Do([&] { GmViewOpenWindow(window, param); });
        Settle();
    }
    // Finds a frame by its child ids. Returns 0 if it doesn't exist.
    HFrame FindFrame(u32 window, std::initializer_list<u32> path = {}) {
        return Query([&] {
            HFrame frame = GmViewGetWindow(window);
            for (u32 id : path)
                frame = frame ? FrameGetChild(frame, id) : 0;
            return frame;
        });
    }
    bool IsEnabled(HFrame frame) { return Query([=] { return FrameIsEnabled(frame); }); }

    void PointAt(HFrame frame) {
        ASSERT_TRUE(frame);
        const FramePoint centre = Query([=] {
            const FrameSize size = FrameGetGeometry(frame).size;
            return FrameMapPoint(frame, {size.width / 2, size.height / 2}, 0);
        });
        player.net.Window().Move(centre.x, centre.y);
        Settle(1);
    }
    void Click(HFrame frame, bool isDoubleClick = false) {
        if (isDoubleClick)
            Click(frame);
        PointAt(frame);
        player.net.AdvanceTime(350);
        for (bool isSecond : {false, true}) {
            if (isSecond && !isDoubleClick)
                break;
            player.net.Window().Press(EvtButtonLeft, isSecond);
            Settle(1);
            player.net.Window().Release();
            Settle();
        }
    }
    void PickUp(HFrame frame) {
        PointAt(frame);
        player.net.Window().Press();
        Settle(1);
        player.net.Window().Move(500, 760);
        Settle(1);
    }
    void DropOn(HFrame frame) {
        PointAt(frame);
        player.net.Window().Release();
        Settle();
    }
    void Drag(HFrame from, HFrame to) {
        PickUp(from);
        DropOn(to);
    }

    void Give(u32 id, const ServerItem& item) {
        player.RunOnServer([&](ServerLink& link) {
            ServerSendItem(link, id, item);
            if (item.bag)
                link.Send(MSG_ITEM_SLOT, OWN, id, item.bag, item.slot);
        });
        Settle();
    }

    // Returns the fields of all messages with this code that the server has received since the last call.
    std::string TakeSent(u32 code) {
        constexpr u32 marker = 136;                 // once it arrives, all earlier messages have arrived, too
        static u32 count = 0;
        player.net.Do([] { ItMsgSend136(++count % 256); });
        player.net.WaitUntil([&] { return GetSentFields(marker).ends_with(std::to_string(count % 256)); });
        const std::string allFields = GetSentFields(code);
        const std::string newFields = allFields.substr(m_readLengths[code]);
        m_readLengths[code] = allFields.size();
        return newFields.starts_with("; ") ? newFields.substr(2) : newFields;
    }

    // Runs an action while no data passes between the client and the game server.
    template <typename F>
    void RunBeforeAnswer(F&& action) {
        line.Hold(Relay::GAME);
        action();
        line.Restore();
    }

    Relay line;
    Player player;

private:
    std::string GetSentFields(u32 code) {
        const std::string prefix = RequestLine(code);
        std::istringstream log(player.net.Log());
        std::string fields;
        for (std::string line; std::getline(log, line);) {
            if (line.starts_with(prefix))
                fields += (fields.empty() ? "" : "; ") + (line == prefix ? "-" : line.substr(prefix.size()));
        }
        return fields;
    }

    std::map<u32, size_t> m_readLengths;            // by message code
};
