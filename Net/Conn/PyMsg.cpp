#include "Net/Conn/PyMsg.h"

#include "Game/Client/PyCliServer.h"

static constexpr MsgSendEntry Send[] = {
    PyMsgSend158, PyMsgSend159, PyMsgSend160, PyMsgSend161, PyMsgSend162, PyMsgSend163, PyMsgSend164, PyMsgSend165,
    PyMsgSend166, PyMsgSend167, PyMsgSend168, PyMsgSend169, PyMsgSend170, PyMsgSend171, PyMsgSend172, PyMsgSend173,
    PyMsgSend174, PyMsgSend175, PyMsgSend176, PyMsgSend177, PyMsgSend178, PyMsgSend179, PyMsgSend180, PyMsgSend181,
    PyMsgSend182, PyMsgSend183, PyMsgSend184,
};

static constexpr MsgRecvEntry Receive[] = {
    MsgIn<435, u16, u8>::To<PyCliOnMsg435>,                         // one's own party
    MsgIn<436, u8, u8, MsgText<32>, u32, u8, u32>::To<PyCliOnMapParty>,
    MsgIn<437>::To<PyCliOnMsg437>,                                  // the list of the map's parties begins anew
    MsgIn<438, u8, u8, MsgText<32>, u32, u8, u32>::To<PyCliOnMapParty>,
    MsgIn<439>::To<PyCliOnMsg439>,                                  // it is complete
    MsgIn<440, u8>::To<PyCliOnMsg440>,                              // a party leaves it
    MsgIn<441, u8>::To<PyCliOnMsg441>,                              // the battle is entered
    MsgIn<442>::To<PyCliOnMsg442>,                                  // it is not
    MsgIn<443>::To<PyCliOnMsg443>,                                  // nobody waits to enter any more
    MsgIn<444, u16, u8, MsgText<122>>::To<PyCliOnMsg444>,           // a question before entering
    MsgIn<445, u8>::To<PyCliOnMsg445>,                              // why one can't enter
    MsgIn<446, u32>::To<PyCliOnMsg446>,                             // the party waits to enter
    MsgIn<447, u8>::To<PyCliOnMsg447>,                              // whether one leads
    MsgIn<448, u16, u16, MsgText<20>, u8, u8>::To<PyCliOnMsg448>,       // a henchman joins
    MsgIn<449, u16, u16>::To<PyCliOnMsg449>,                        // a henchman leaves
    MsgIn<450, u16>::To<PyCliOnMsg450>,                             // all henchmen leave
    MsgIn<451, u16, u16, u16, u8, u8>::To<PyCliOnMsg451>,           // a hero joins
    MsgIn<452, u16, u16, u16>::To<PyCliOnMsg452>,                   // a hero leaves
    MsgIn<453, u16>::To<PyCliOnInvitedBy>,
    MsgIn<454, u16>::To<PyCliOnInvited>,
    MsgIn<455, u16>::To<PyCliOnInvitedByEnded>,
    MsgIn<456, u16>::To<PyCliOnInvitedEnded>,
    MsgIn<457, u16>::To<PyCliOnInvitedByEnded>,
    MsgIn<458, u16>::To<PyCliOnInvitedEnded>,
    MsgIn<459, u8>::To<PyCliOnMsg459>,                              // the party's mode
    MsgIn<460, u16, u16, u8>::To<PyCliOnMsg460>,                    // a player joins
    MsgIn<461, u16, u16>::To<PyCliOnMsg461>,                        // a player leaves
    MsgIn<462, u16, u16>::To<PyCliOnMsg462>,                        // a player is here
    MsgIn<463, u16, u16>::To<PyCliOnMsg463>,                        // a player is not here
    MsgIn<464, u16, u16>::To<PyCliPartyAddAgent>,
    MsgIn<465, u16, u16>::To<PyCliPartyRemoveAgent>,
    MsgIn<466, u16, u16, u8>::To<PyCliOnMsg466>,                    // whether a player is ready
    MsgIn<467, u16>::To<PyCliOnMsg467>,                             // a party
    MsgIn<468, u16>::To<PyCliOnMsg468>,                             // it is dissolved
    MsgIn<469, MsgText<122>>::To<PyCliOnMsg413>,                    // a text in a box
    MsgIn<470>::To<PyCliOnMsg470>,                                  // one may be sent to another district
    MsgIn<471, u8>::To<PyCliOnMsg471>,                              // the party is held together, or no longer
    // Maps and ways to enter to choose from
    MsgIn<472, MsgList<u16, 16>, MsgRows<16, u32, u32, u32>>::To<PyCliOnMsg472>,
    MsgIn<473>::To<PyCliOnMsg473>,                                  // the parties of the observed match are told
    MsgIn<474, u8, u8, MsgText<122>>::To<PyCliOnMsg474>,            // what the party waits for
    MsgIn<475, u16, u8>::To<PyCliOnMsg475>,                         // how many more belong to a party
    MsgIn<476, u16, u16>::To<PyCliOnMsg476>,                        // somebody asks to join
    MsgIn<477, u16, u16>::To<PyCliOnMsg477>,                        // and no longer does
    // A party that looks for players
    MsgIn<478, u16, u16, u8, u8, u8, u8, u8, MsgText<32>, MsgText<20>, u8, u8, u8, u32>::To<PyCliOnMsg478>,
    MsgIn<479, u16>::To<PyCliOnMsg479>,                             // it doesn't any more
    MsgIn<480, u16>::To<PyCliOnMsg480>,                             // one's own entry among them
    MsgIn<481, u16, u8, u8>::To<PyCliOnMsg481>,                     // its size
    MsgIn<483, u16, u8, u8>::To<PyCliOnMsg483>,                     // what it looks for
    MsgIn<484, u8>(),
    MsgIn<485, MsgText<122>>::To<PyCliOnMsg485>,                    // a question whether to try again
    MsgIn<486, u8>(),
    MsgIn<487, u8>(),
};

const MsgTables PyMsgTables = {Send, Receive};
