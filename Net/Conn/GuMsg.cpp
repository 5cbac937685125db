#include "Net/Conn/GuMsg.h"

#include "Game/Client/GuCliServer.h"

static constexpr MsgSendEntry Send[] = {
    GuMsgSend185, GuMsgSend186, GuMsgSend187, GuMsgSend188, GuMsgSend189, GuMsgSend190, GuMsgSend191, GuMsgSend192,
    GuMsgSend193, GuMsgSend194, GuMsgSend195, GuMsgSend196, GuMsgSend197,
};

static constexpr MsgRecvEntry Receive[] = {
    MsgIn<281, u16, MsgBlob<16>, u8, u32>::To<GuCliOnMsg281>,       // a guild of the alliance
    MsgIn<282, MsgBlob<16>>::To<GuCliOnMsg282>,                     // it leaves
    MsgIn<283, u16, MsgBlob<16>, u8>::To<GuCliOnMsg283>,            // one's own guild and rank
    MsgIn<284>::To<GuCliOnMsg284>,                                  // one has no guild any more
    // Who holds a place on the frontier
    MsgIn<285, u16, u8, u8, u32, MsgText<32>, MsgText<6>, u8, u8, u8, u8, u8, u16, u8>::To<GuCliOnMsg285>,
    MsgIn<286, u32, u8>::To<GuCliOnMsg286>,                         // the alliance's faction points
    MsgIn<287>::To<GuCliOnMsg287>,                                  // all has been told
    MsgIn<288, u8>::To<GuCliOnMsg288>,                              // one's own rank
    MsgIn<289, u16, u32>::To<GuCliOnMsg289>,                        // a guild's points in the tournament
    MsgIn<290, u32, MsgText<64>>::To<GuCliOnMsg290>,                // a line of the guild's history
    MsgIn<291, u16, MsgBlob<16>, MsgText<32>, MsgText<6>, u8, u8, u8, u8, u8, u8, u16, u8, u8, u32,
          u8>::To<GuCliOnMsg291>,                                   // a guild without its ratings
    MsgIn<292, u16, MsgBlob<16>, MsgText<32>, MsgText<6>, u8, u8, u8, u8, u8, u8, u8, u16, u8, u8, u32, u32, u32, u32,
          u8>::To<GuCliOnMsg292>,                                   // a guild
    MsgIn<293, u16, u8, u32>::To<GuCliOnMsg293>,                    // a guild's faction points
    MsgIn<294, MsgBlob<16>, MsgText<32>, MsgText<6>, MsgText<20>, u32, u32, u8>::To<GuCliOnMsg294>,     // an invitation
    MsgIn<295, MsgBlob<16>, u8>::To<GuCliOnMsg295>,                 // it goes
    MsgIn<296, u16, u32>::To<GuCliOnMsg296>,                        // a guild's place on the ladder
    MsgIn<297, u16, u8>::To<GuCliOnMsg297>,                         // what a guild can do
    // A member of one's own guild
    MsgIn<298, MsgText<20>, MsgText<20>, MsgText<20>, MsgText<64>, u32, u32, u32, u32, u8>::To<GuCliOnMsg298>,
    MsgIn<299, MsgText<20>>::To<GuCliOnMsg299>,                     // it leaves
    MsgIn<300, MsgText<20>>::To<GuCliOnMsg300>,                     // the changes that follow are this member's
    MsgIn<301, MsgText<20>>::To<GuCliOnMsg301>,                     // they are complete
    MsgIn<302, u32, MsgText<64>>::To<GuCliOnMsg302>,                // its title
    MsgIn<303, u32, u32>::To<GuCliOnMsg303>,                        // whether it is online
    MsgIn<304, u8>::To<GuCliOnMsg304>,                              // its rank
    MsgIn<305, u16>::To<GuCliOnMsg305>,                             // whose hall this is
    MsgIn<306, MsgText<256>, MsgText<20>>::To<GuCliOnMsg306>,       // the message of the day
    MsgIn<307, u16, u32>::To<GuCliOnMsg307>,                        // a guild's rating
    MsgIn<308>::To<GuCliOnMsg308>,                                  // everything about guilds goes
    MsgIn<309, u32, u8>::To<GuCliOnMsg309>,                         // how a request has ended
    MsgIn<310, u32>::To<GuCliOnMsg310>,                             // where one's own hall is
    MsgIn<311>::To<GuCliOnMsg311>,                                  // the guild's window asks anew
};

const MsgTables GuMsgTables = {Send, Receive};
