#include "Net/Conn/CharMsg.h"

#include "Game/Client/ChCliServer.h"

static constexpr MsgSendEntry Send[] = {
    CharMsgSend14, CharMsgSend15, CharMsgSend16, CharMsgSend18, CharMsgSend19, CharMsgSend20, CharMsgSend22,
    CharMsgSend23, CharMsgSend24, CharMsgSend25, CharMsgSend27, CharMsgSend28, CharMsgSend30, CharMsgSend31,
    CharMsgSend32, CharMsgSend33, CharMsgSend35, CharMsgSend36, CharMsgSend37, CharMsgSend38, CharMsgSend39,
    CharMsgSend40, CharMsgSend42, CharMsgSend43, CharMsgSend44, CharMsgSend45, CharMsgSend46, CharMsgSend47,
    CharMsgSend48, CharMsgSend49, CharMsgSend50, CharMsgSend52, CharMsgSend53, CharMsgSend54, CharMsgSend55,
    CharMsgSend56, CharMsgSend57, CharMsgSend58, CharMsgSend59, CharMsgSend60, CharMsgSend61, CharMsgSend62,
    CharMsgSend63, CharMsgSend64, CharMsgSend65, CharMsgSend66, CharMsgSend67, CharMsgSend68, CharMsgSend69,
    CharMsgSend70, CharMsgSend71, CharMsgSend72, CharMsgSend73, CharMsgSend74, CharMsgSend75, CharMsgSend76,
    CharMsgSend77, CharMsgSend78, CharMsgSend79, CharMsg80, CharMsgSend81, CharMsgSend82, CharMsg83,
    CharMsgSend84, CharMsgSend85, CharMsgSend86, CharMsgSend87, CharMsgSend88, CharMsgSend89, CharMsgSend90,
    CharMsgSend91, CharMsgSend92, CharMsgSend93, CharMsgSend94, CharMsgSend95, CharMsgSend96, CharMsgSend97,
    CharMsgSend98, CharMsgSend99, CharMsgSend100, CharMsgSend101, CharMsgSend102, CharMsgSend103, CharMsgSend198,
};

static constexpr MsgRecvEntry Receive[] = {
    MsgIn<49, MsgText<32>, u32, u32, u32, u32, u32, u32>::To<CharCliDialogOpen>,
    MsgIn<50, MsgText<32>>::To<CharCliDialogSetText>,
    MsgIn<51, u32, u32, u32, u32, u32, u32>::To<CharCliDialogSetValues>,
    MsgIn<52, MsgText<64>>::To<CharCliOnMsg52>,                     // an announcement across the screen
    MsgIn<53, u16, MsgWord>::To<CharCliOnMsg53>,                    // whom a party's member calls as the target
    MsgIn<54, MsgWord, MsgFloatBits, MsgFloatBits>::To<CharCliOnMsg54>,     // how long an attack takes
    MsgIn<55, MsgWord, u32>::To<CharCliAttribConfirm>,
    MsgIn<56, MsgWord, u8, u8>::To<CharCliAttribCreate>,
    MsgIn<57, MsgWord, u8>::To<CharCliAttribSetFreePoints>,
    MsgIn<58, MsgWord, u8>::To<CharCliAttribSetTotalPoints>,
    MsgIn<59, MsgWord, MsgList<u32, 48>>::To<CharCliAttribSetAll>,
    MsgIn<60, MsgWord, u8, u8, u8>::To<CharCliAttribSet>,
    MsgIn<61, MsgText<8>, MsgText<128>, u8, u32>::To<CharCliOnMsg61>,       // a caption in large letters
    MsgIn<62, MsgWord>::To<CharCliOnMsg62>,                         // an agent has left the game
    // An effect that someone keeps up on a target
    MsgIn<63, MsgWord, MsgWord, u16, u32, u32>::To<BuffSourceAdd>,
    MsgIn<64, MsgWord, u32>::To<BuffSourceRemove>,
    MsgIn<65, MsgWord, MsgWord, u16, u32, u32>::To<BuffTargetAdd>,
    MsgIn<66, MsgWord, u16, u32, u32, MsgFloatBits>::To<CharCliOnMsg66>,
    MsgIn<67, MsgWord, u32, u32, MsgFloatBits>::To<BuffTargetExtendTimed>,
    MsgIn<68, MsgWord, u32>::To<BuffTargetRemove>,
    MsgIn<69, MsgFloatBits, MsgFloatBits>::To<CharCliOnMsg69>,      // the camera shakes
    // The camera shakes, less with the distance from an agent
    MsgIn<70, MsgFloatBits, MsgFloatBits, MsgWord>::To<CharCliOnMsg70>,
    // The camera shakes, less with the distance from a point
    MsgIn<71, MsgFloatBits, MsgFloatBits, MsgPlace>::To<CharCliOnMsg71>,
    MsgIn<72, MsgWord, u8>(),
    MsgIn<73, u32, MsgPlace, u16, u32, MsgText<8>, MsgText<8>, MsgText<8>, u16>::To<CharCliQuestAdd>,
    MsgIn<74, u32>::To<CharCliQuestComplete>,
    MsgIn<75, MsgList<u32, 64>>::To<CharCliQuestSetFlags>,
    MsgIn<76, u32, MsgText<128>, MsgText<128>>::To<CharCliQuestSetDetails>,
    MsgIn<77, u32, MsgPlace, u16>::To<CharCliQuestSetMarker>,
    MsgIn<78, u32, u32, u32>::To<CharCliOnMsg78>,                   // a quest is complete, with its rewards
    MsgIn<80, u32, u32, MsgText<8>, MsgText<8>, MsgText<8>, u16>::To<CharCliQuestAddUnplaced>,
    MsgIn<81, u32, MsgPlace, u16>::To<CharCliQuestMove>,
    MsgIn<82, u32>::To<CharCliQuestRemove>,
    MsgIn<83, u32, MsgPlace, u16>::To<CharCliQuestSetCurrent>,
    MsgIn<84, u32, MsgText<128>>::To<CharCliQuestSetObjective>,
    MsgIn<86, u32, u32, u32, u32, u32, u32, u8, u8, MsgText<8>>::To<CharCliStoreNpcDefinition>,
    MsgIn<87, u32, MsgList<u32, 8>>::To<CharCliStoreNpcComposites>,
    MsgIn<88, u32, MsgText<32>>::To<CharCliStartPlayer>,
    MsgIn<89, u32, MsgWord, u32, u8, u32, u32, MsgText<32>>::To<CharCliFillPlayer>,
    MsgIn<90, u32>::To<CharCliClearPlayer>,
    MsgIn<91, u32>::To<CharCliOnMsg91>,                             // what the map's kind allows
    MsgIn<92, MsgWord, MsgWord, u32>(),
    MsgIn<93, MsgText<122>>::To<CharCliAppendServerText>,
    MsgIn<94, u16, u8>::To<CharCliPostChatLine>,
    MsgIn<95, MsgWord, u8, MsgText<8>>::To<CharCliPostNotice>,
    MsgIn<96, u8, MsgText<32>, MsgText<6>>::To<CharCliPostNamedLine>,
    MsgIn<97, u16, u8>::To<CharCliPostPlayerLine>,
    MsgIn<98, MsgWord, u32>::To<CharCliCompanionSetAiMode>,
    MsgIn<99, MsgWord, MsgWord>::To<CharCliCompanionSetTarget>,
    MsgIn<100, MsgWord, u8, u8>::To<CharCliSkillbarSetSlotFlag>,
    MsgIn<101, MsgWord, u8>::To<CharCliSkillbarSetSlotFlags>,
    MsgIn<102, MsgWord, MsgPlace>::To<CommandMoveToPoint>,
    MsgIn<103, MsgPlace>::To<CharCliOnMsg103>,                      // where the party's flag stands
    MsgIn<104, MsgWord, u16, u32>::To<CharCliSkillbarActivate>,
    MsgIn<105, MsgWord>::To<CharCliSkillbarActivateEnd>,
    MsgIn<106, u32>::To<CharCliOnMsg106>,                           // a file that will be needed soon
    MsgIn<107, u8, u32>::To<CharCliOnMsg107>,                       // the screen is tinted
    MsgIn<108, u32, u32, u32>::To<CharCliOnMsg108>,                 // a mission is complete, with its rewards
    MsgIn<109, MsgWord, u32, u32>::To<CharCliOnMsg109>,             // what an agent holds in both hands
    // All that an agent wears
    MsgIn<110, MsgWord, u32, u32, u32, u32, u32, u32, u32, u32, u32>::To<CharCliOnMsg110>,
    MsgIn<111, MsgWord, u32, u32>::To<CharCliEquipSlot>,
    MsgIn<112, u8>::To<CharCliOnMsg112>,                            // modes that the party can choose
    MsgIn<113, MsgWord>::To<CharCliOnMsg113>,                       // an agent whose health is shown
    MsgIn<114, u16, MsgWord, u32, u32>::To<HeroActivate>,
    MsgIn<115, u16, u8, u8, u8, u32, u32, u8, u8>::To<HeroDataAdd>,
    MsgIn<116, u16, u8, u8, u8, u32, u32, u8, u8, u32, u32, u32, u32, u32, u32, u32, u32, u32, u32, u32,
          MsgText<32>>::To<CharCliOnMsg116>,                        // a hero of one's own making
    MsgIn<117, MsgWord>::To<HeroDeactivate>,
    MsgIn<118, u16>::To<HeroDisable>,
    MsgIn<119, u16>::To<HeroEnable>,
    MsgIn<120, u8, MsgRows<32, u16, u8, u32, u32, u8>>::To<CharCliOnMsg120>,    // heroes that a vendor offers
    MsgIn<121, u16, u32>::To<CharCliHeroSetAppearance2>,            // the second word of a hero's look
    MsgIn<122, u32, MsgText<8>, u32, u32, u32>::To<CharCliOnMsg122>,    // a hint
    MsgIn<123, u32>::To<CharCliOnMsg123>,                           // a hint goes
    MsgIn<124, u32>::To<CharCliOnMsg124>,                           // kept for the windows, of no known use
    MsgIn<125, u32>::To<CharCliOnMsg125>,                           // the same
    MsgIn<126, u8, MsgText<128>, u32, u32>::To<CharCliOnMsg126>,    // an answer that one can give to whoever talks
    MsgIn<128, MsgText<122>>::To<CharCliAppendNoticeText>,
    MsgIn<129, MsgWord>::To<CharCliPostAgentNotice>,
    MsgIn<130, MsgWord, u16>::To<CharCliOnMsg130>,                  // whoever talks teaches a skill
    MsgIn<131, MsgWord, u8, u32>::To<CharCliOnMsg131>,              // a window of service opens: storage and the like
    MsgIn<132, MsgList<u32, 16>>::To<CharCliOnMsg132>,    // values for the first list, which a later message uses
    MsgIn<133, u8>::To<CharCliOnMsg133>,                            // what a vendor sells
    MsgIn<134, u8>::To<CharCliOnMsg134>,                            // its prices
    MsgIn<135, u8, u32, u32, u32, u32, u32, u32, u32, u16, u16, u16, u16, u16, u8, u8, u8, u8,
          u8>::To<CharCliOnMsg135>,                                 // a figure that stands in a window's scene
    MsgIn<136, u8>::To<CharCliOnMsg136>,                            // it goes
    MsgIn<137, u8, MsgTriple, MsgPair>::To<CharCliOnMsg137>,        // it moves
    MsgIn<138, MsgList<u32, 64>>::To<CharCliCellMapSlice>,
    MsgIn<139, u32, u32, u32>::To<CharCliCellMapBegin>,
    MsgIn<140, u32, u32>::To<CharCliCellMapMark>,
    MsgIn<141, u32, MsgPlace, u8, u32, u32, MsgText<8>>::To<CharCliOnMsg141>,       // a marker on the map
    MsgIn<143, u32>::To<CharCliOnMsg143>,                           // it goes
    MsgIn<144, u32, u8>::To<CharCliOnMsg144>,                       // its colour
    MsgIn<145, u32, u32>::To<CharCliOnMsg145>,                      // its picture
    MsgIn<146, u16, u32, MsgList<u32, 16>>::To<CharCliOnMsg146>,    // somebody draws on the compass
    MsgIn<147, u32, u32>::To<CharCliOnMsg147>,                      // somebody points at a place there
    MsgIn<148, MsgWord, u32>::To<CharCliOnMsg148>,                  // a value of an agent, for the windows
    MsgIn<149, MsgList<u32, 32>, MsgList<u32, 32>, MsgList<u32, 32>, MsgList<u32, 32>, MsgList<u32,
          32>>::To<CharCliOnMsg149>,                                // all maps by how far one has got in them
    MsgIn<150, u16, u32>::To<CharCliOnMsg150>,                      // one of them
    MsgIn<151, u32, u32, u32, u32, u32>::To<CharCliOnMsg151>,       // flags of how a map was done, with the reward
    MsgIn<152, u8, MsgText<128>>::To<CharCliOnMsg152>,              // the title over the rewards that have come
    MsgIn<153, u8, u32, u32, u32>::To<CharCliOnMsg153>,             // a reward, for the list
    MsgIn<154, u16, u8>::To<CharCliOnMsg154>,                       // a map is unlocked
    MsgIn<155, MsgWord, u32>::To<CharCliSetAgentModelWord>,
    MsgIn<156, MsgWord, MsgText<32>>::To<CharCliSetAgentName>,
    MsgIn<157, MsgWord, u32>::To<CharCliMoraleSet>,
    MsgIn<158, MsgWord, MsgFloatBits, MsgFloatBits>::To<CharCliVitalsSetPoolB>,
    MsgIn<159, MsgWord, MsgText<32>, u8, MsgText<122>>::To<CharCliOnMsg159>,    // an agent speaks
    MsgIn<160, u32, MsgWord, u32>::To<CharCliOnMsg160>,             // a property of an agent
    // A number or an effect that floats up from an agent
    MsgIn<161, u32, MsgWord, MsgWord, u32>::To<CharCliAgentProperty>,
    MsgIn<162, MsgPlace, MsgWord, u16, u8, u8>::To<CharCliOnMsg162>,
    MsgIn<163, u32, MsgWord, MsgFloatBits>::To<CharCliOnMsg163>,    // a property of an agent's movement
    // Something flies from an agent to a place
    MsgIn<164, u32, MsgWord, MsgWord, MsgFloatBits>::To<CharCliAgentAnimationProperty>,
    MsgIn<165, MsgWord, MsgPlace, MsgFloatBits, u32, u32, u8>::To<CharCliOnMsg165>,
    MsgIn<166, MsgWord, MsgText<122>>::To<CharCliOnMsg166>,         // a bubble of speech
    MsgIn<167, MsgWord, u8, u8>::To<CharCliOnMsg167>,               // professions that an agent shows
    MsgIn<168, MsgWord, u32, u32>::To<CharCliOnMsg168>,             // it has hit
    MsgIn<169, MsgPlace, u32>::To<CharCliOnMsg169>,                 // a sound at a place
    MsgIn<170, MsgWord, u32>::To<CharCliOnMsg170>,                  // a sound of an agent
    MsgIn<171, MsgWord, u32, u32>::To<CharCliAddKnownCharacter>,
    MsgIn<172>::To<CharCliOnMsg172>,                                // the map begins anew
    MsgIn<173, MsgWord, u8>::To<CharCliOnMsg173>,                   // an observer follows an agent
    MsgIn<174, u32, u8>::To<CharCliOnMsg174>,                       // an observer looks at a marker
    MsgIn<175, MsgWord, u32>::To<CharCliSetShownDefinition>,
    MsgIn<176, MsgText<32>>::To<CharCliOnMsg176>,                   // one's own name
    MsgIn<177, u16, u8>::To<CharCliSetPlayerLink>,
    MsgIn<178, u16, u16>::To<CharCliSetPlayerLeader>,
    MsgIn<179, MsgWord, MsgWord, MsgText<32>, u32, u32, u32>::To<PetAdd>,
    MsgIn<180, MsgWord>::To<PetRemove>,
    MsgIn<181, MsgWord, MsgText<32>>::To<PetRename>,
    MsgIn<182, MsgList<u8, 256>>::To<CharCliOnMsg182>,              // the character's preferences
    MsgIn<183, MsgWord, u32>::To<CharCliProfessionSetSecondaryBits>,
    MsgIn<184, MsgWord, u8, u8, u8>::To<CharCliProfessionSet>,
    MsgIn<185>::To<CharCliOnMsg185>,                                // the last call for a promotion
    MsgIn<186, MsgText<128>, u32>::To<CharCliOnMsg186>,             // a line of text about the match
    MsgIn<187>::To<CharCliOnMsg187>,                                // those lines go
    MsgIn<188, u32, u32, MsgText<128>>::To<CharCliOnMsg188>,        // an objective of the mission
    MsgIn<189, u32>::To<CharCliOnMsg189>,                           // it is done
    MsgIn<190, u32, MsgText<128>>::To<CharCliOnMsg190>,             // its new text
    MsgIn<191, MsgWord>::To<CharCliOnMsg191>,                       // an agent looks different now
    MsgIn<192, MsgList<u32, 64>>::To<CharCliOnMsg192>,    // values of the score, for the messages that use them
    MsgIn<193, u32, u32, u32, MsgText<128>, MsgText<128>>::To<CharCliOnMsg193>,     // both sides of the score
    MsgIn<194, u32, u32>::To<CharCliScoreLoad>,
    MsgIn<195, u32, u32>::To<CharCliScoreAddSample>,
    MsgIn<196, u8, u32>::To<CharCliOnMsg196>,                       // a vendor's window opens, with one price
    MsgIn<197, MsgWord>::To<CharCliOnMsg197>,                       // who the vendor is
    MsgIn<198, u8, MsgText<122>>::To<CharCliOnMsg198>,              // a window opens that offers items with a text
    MsgIn<199, u8, u32>::To<CharCliOnMsg199>,                       // how a purchase has ended
    MsgIn<200, u8, u32, MsgList<u32, 16>>::To<CharCliOnMsg200>,     // a window opens, with a price and values
    MsgIn<201, u8, u32, u32>::To<CharCliOnMsg201>,                  // a window opens, with two values
    MsgIn<202, u8, u8>::To<CharCliOnMsg202>,                        // a window opens, with one value
    MsgIn<203, u8, u32>::To<CharCliOnMsg203>,                       // a window opens, with a value and a list
    MsgIn<204, u8>::To<CharCliOnMsg204>,                            // a trainer's window opens
    MsgIn<205, u8>::To<CharCliOnMsg205>,                            // a vendor has done what was asked
    MsgIn<206, u8, u32, u8, u8>::To<CharCliOnMsg206>,               // a trader's window opens
    MsgIn<207, u32, u32>::To<CharCliOnMsg207>,                      // an item has taken another one's place
    MsgIn<208, MsgWord, u32>::To<CharCliSkillbarAddAdrenaline>,
    MsgIn<209, MsgWord>::To<CharCliSkillbarClearAdrenaline>,
    MsgIn<210, MsgWord, u16, u32, u32>::To<CharCliSkillbarSetAdrenaline>,
    MsgIn<211, MsgWord, u16, u32>::To<CharCliSkillbarSpendAdrenaline>,
    MsgIn<212, MsgList<u32, 128>>::To<CharCliSkillSetFirstSet>,
    MsgIn<213>::To<CharCliOnMsg213>,                                // skills that can be captured from the fallen
    MsgIn<214>::To<CharCliOnMsg214>,                                // none any more
    MsgIn<215, u16, u16, u32>::To<CharCliUnlockedSkillReplace>,
    MsgIn<216, MsgList<u32, 8>>::To<CharCliOnMsg132>,               // values for the first list
    MsgIn<217, MsgList<u32, 4>>::To<CharCliOnMsg217>,               // values for the second list
    MsgIn<218, MsgWord, u8, u16, u32>::To<CharCliSkillbarSetSlot>,
    MsgIn<219, MsgWord, MsgList<u32, 8>, MsgList<u32, 8>, u8>::To<CharCliSkillbarLoad>,
    MsgIn<220, MsgList<u32, 128>>::To<CharCliUnlockedSkillsSet>,
    MsgIn<221, u16, u32>::To<CharCliUnlockedSkillAdd>,
    MsgIn<222, u16, u32>::To<CharCliUnlockedSkillUpdate>,
    MsgIn<223, u16>::To<CharCliUnlockedSkillRemove>,
    MsgIn<224, MsgWord, u32>::To<CharCliOnMsg224>,                  // the cards of a sealed match are dealt
    MsgIn<225, u8, MsgList<u32, 16>>::To<CharCliOnMsg225>,          // values for either list
    MsgIn<226, u8>::To<CharCliOnMsg226>,                            // skills that a trainer has, unlocked and locked
    MsgIn<227, MsgWord, u16, u32>::To<CharCliSkillbarPendingRemove>,
    MsgIn<228, MsgWord, u16, u32>::To<CharCliSkillbarPendingRemove>,
    MsgIn<229, MsgWord, u16, u32>::To<CharCliOnMsg229>,             // an agent uses a skill
    MsgIn<230, MsgWord, u16, u32, u32>::To<CharCliSkillbarStartRecharge>,
    MsgIn<231, MsgWord, u16, u32>::To<CharCliSkillbarEndRecharge>,
    MsgIn<232, MsgWord, u16, u32>::To<CharCliSkillbarDisable>,
    MsgIn<233, MsgWord, u16, u32, u32, MsgFloatBits>::To<CharCliSkillbarSetRecharge>,
    MsgIn<234, u32, u32, u32, u32, u32, u32, u32, u32, u32, u32, u32, u32, u32, u32, u32>::To<CharCliSetCounters>,
    MsgIn<235, u32>::To<CharCliSetServerTotal<1>>,
    MsgIn<236, u32>::To<CharCliSetServerTotal<2>>,
    MsgIn<237, u32>::To<CharCliSetServerTotal<3>>,
    MsgIn<238, u32>::To<CharCliSetServerTotal<4>>,
    MsgIn<239, u32, u32>::To<CharCliAddCounter>,
    MsgIn<240, u32, u32>::To<CharCliSetEquipVisibility>,
    MsgIn<241, MsgWord, u32>::To<CharCliVitalsSetFlags>,
    MsgIn<242, MsgWord, u32>::To<CharCliOnMsg242>,    // an agent's state in the fight, behind what it does now
    MsgIn<243, u32>::To<CharCliOnMsg243>,                           // one's own group
    MsgIn<244, u32, u32, u32, MsgText<8>>::To<CharCliSetTitleTrack>,
    MsgIn<245, u16, u32>::To<CharCliSetPlayerGroupValue>,
    MsgIn<246, u32, u32>::To<CharCliSetTitleEntryValue>,
    MsgIn<247, u32, u32, u32, u32, u32, u32, u32, u32, u32, MsgText<8>, MsgText<8>>::To<CharCliSetTitleEntry>,
    MsgIn<248, u32, u32>::To<CharCliOnMsg248>,                      // what a trader asks for an item
    MsgIn<249, MsgWord>::To<CharCliOnMsg249>,                       // an agent's attributes, skills and the like go
    MsgIn<250, MsgList<u32, 16>>::To<CharCliOnMsg217>,              // values for the second list
    MsgIn<251, MsgList<u32, 32>>::To<CharCliOnMsg251>,              // maps in which every foe was killed
    MsgIn<252, u16, u32, u32>::To<CharCliOnMsg252>,                 // one more of them, with the reward
    MsgIn<253, u32, u32>::To<CharCliOnMsg253>,                      // how far something has got
    MsgIn<254, MsgText<32>, u8>::To<CharCliOnMsg254>,               // a report about a player is taken
};

const MsgTables CharMsgTables = {Send, Receive};

void CharMsgSend80(u32 kind, u32 firstValue, std::span<const u32> first, u32 secondValue, std::span<const u32> second,
                   std::span<const u8> firstBytes, std::span<const u8> secondBytes) {
    if (firstBytes.empty() && secondBytes.empty())
        return CharMsg80(kind, firstValue, first, secondValue, second);
    const std::vector<u8> ones(std::max(first.size(), second.size()), 1);
    auto bytesFor = [&](std::span<const u32> values, std::span<const u8> bytes) {
        return (bytes.empty() ? std::span<const u8>(ones) : bytes).first(values.size());
    };
    CharMsg83(kind, firstValue, first, bytesFor(first, firstBytes), secondValue, second, bytesFor(second, secondBytes));
}
