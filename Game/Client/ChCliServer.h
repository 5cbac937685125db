#pragma once
#include "Net/Msg/MsgTable.h"

// The character client's handlers for the messages in Net/Conn/CharMsg.cpp, and functions that only its modules call.

// Players and characters
void CharCliStoreNpcDefinition(u32 number, u32 modelFile, u32 skinFile, u32 shape, u32 appearance, u32 flags,
                               u32 profession, u32 level, const char16_t* name);
void CharCliStoreNpcComposites(u32 number, std::span<const u32> composites);
void CharCliStartPlayer(u32 player, const char16_t* name);
void CharCliFillPlayer(u32 player, u32 agent, u32 appearance, u32 secondary, u32 flags, u32, const char16_t* name);
void CharCliClearPlayer(u32 player);
void CharCliSetPlayerLink(u32 player, u32 partySize);
void CharCliSetPlayerLeader(u32 player, u32 leader);
void CharCliSetPlayerGroupValue(u32 player, u32 titleTrack);
void CharCliAddKnownCharacter(u32 agent, u32 team, u32 definition);
void CharCliOnMsg62(u32 agent);                                 // an agent has left the game
void CharCliSetShownDefinition(u32 agent, u32 number);
void CharCliOnMsg176(const char16_t* name);                     // the player's name
void CharCliOnMsg243(u32 group);                                // the player's group

// Strings are sent in parts, followed by a message that says how to display them.
void CharCliAppendServerText(const char16_t* part);
void CharCliAppendNoticeText(const char16_t* part);
void CharCliPostChatLine(u32 player, u32 channel);
void CharCliPostNotice(u32 agent, u32 channel, const char16_t* name);
void CharCliPostNamedLine(u32 channel, const char16_t* sender, const char16_t* tag);
void CharCliPostPlayerLine(u32 player, u32 channel);
void CharCliPostAgentNotice(u32 agent);

// Quests
void CharCliQuestAdd(u32 id, MapPoint point, u32 map, u32 flags, const char16_t* category, const char16_t* name,
                     const char16_t* giver, u32 giverMap);
void CharCliQuestAddUnplaced(u32 id, u32 flags, const char16_t* category, const char16_t* name, const char16_t* giver,
                             u32 giverMap);
void CharCliQuestRemove(u32 id);
void CharCliQuestComplete(u32 id);
void CharCliQuestSetFlags(std::span<const u32> bits);
void CharCliQuestSetDetails(u32 id, const char16_t* description, const char16_t* objective);
void CharCliQuestSetObjective(u32 id, const char16_t* objective);
void CharCliQuestSetMarker(u32 id, MapPoint point, u32 map);
void CharCliQuestMove(u32 id, MapPoint point, u32 map);
void CharCliQuestSetCurrent(u32 id, MapPoint point, u32 map);

// Appearance, equipment and actions of agents
void CharCliEquipSlot(u32 agent, u32 slot, u32 item);
void CharCliOnMsg109(u32 agent, u32 item0, u32 item1);          // the items in an agent's hands
// All equipped items of an agent.
void CharCliOnMsg110(u32 agent, u32 item0, u32 item1, u32 item2, u32 item3, u32 item4, u32 item5, u32 item6, u32 item7,
                     u32 item8);
void CharCliSetAgentModelWord(u32 agent, u32 shape);
void CharCliSetAgentName(u32 agent, const char16_t* name);
// An action of an agent, usually on another one, such as an attack or a skill. CharProperty.h lists the types.
void CharCliAgentProperty(u32 kind, u32 agent, u32 other, u32 value);
// Like CharCliAgentProperty, but without another agent.
void CharCliOnMsg160(u32 kind, u32 agent, u32 value);
// Damage, health, energy and their rates, as caused by another agent. CharProperty.h lists the types.
void CharCliAgentAnimationProperty(u32 kind, u32 agent, u32 other, f32 value);
// Like CharCliAgentAnimationProperty, but without another agent.
void CharCliOnMsg163(u32 kind, u32 agent, f32 value);
void CharCliOnMsg91(u32 flags);                                 // the special rules of this map

// Points and titles
void CharCliSetCounters(u32 experience, u32 faction1, u32 faction1Total, u32 faction2, u32 faction2Total, u32 faction3,
                        u32 faction3Total, u32 counter7, u32 counter8, u32 level, u32 counter10, u32 reward,
                        u32 rewardTotal, u32 skillPoints, u32 skillPointsTotal);
void CharCliAddCounter(u32 counter, u32 change);
template <u32 Number>
void CharCliSetServerTotal(u32 value);
void CharCliSetEquipVisibility(u32 value, u32 mask);
void CharCliSetTitleEntry(u32 title, u32 flags, u32 points, u32 track, u32 trackStart, u32 nextTrack, u32 nextStart,
                          u32 value, u32 firstWearableTrack, const char16_t* label, const char16_t* tooltip);
void CharCliSetTitleEntryValue(u32 title, u32 points);
void CharCliSetTitleTrack(u32 track, u32 flags, u32 rank, const char16_t* name);

// Maps, objectives and single values
void CharCliCellMapBegin(u32 width, u32 height, u32 size);
void CharCliCellMapSlice(std::span<const u32> data);
void CharCliCellMapMark(u32 x, u32 y);
// Receives the five sets of maps that CharCliGetIdSet returns, such as the maps whose mission is completed.
void CharCliOnMsg149(std::span<const u32> set1, std::span<const u32> set2, std::span<const u32> set3,
                     std::span<const u32> set4, std::span<const u32> set5);
void CharCliOnMsg150(u32 map, u32 flags);                       // the completion of a mission
void CharCliOnMsg154(u32 map, u32 isNews);                      // a map is available now
void CharCliOnMsg251(std::span<const u32> bits);                // all maps on which all enemies were defeated
void CharCliOnMsg252(u32 map, u32 experience, u32 skillPoints); // all enemies on a map were defeated
void CharCliOnMsg253(u32 remaining, u32 defeated);              // numbers of enemies
// Sets a marker on the map.
void CharCliOnMsg141(u32 number, MapPoint point, u32 tint, u32 flags, u32 iconFile, const char16_t* text);
void CharCliOnMsg143(u32 number);                               // removes a marker from the map
void CharCliOnMsg144(u32 number, u32 tint);                     // changes a marker's colour
void CharCliOnMsg145(u32 number, u32 iconFile);                 // changes a marker's icon
void CharCliOnMsg103(MapPoint flag);                            // the flag of the whole party
void CharCliOnMsg113(u32 agent);                                // an agent that can be hired here
void CharCliOnMsg148(u32 agent, u32 value);                     // a value of an agent
void CharCliOnMsg186(const char16_t* text, u32 flags);          // a line of a short message to the player
void CharCliOnMsg187();                                         // removes the short message to the player
void CharCliOnMsg188(u32 objective, u32 flags, const char16_t* text);  // adds an objective
void CharCliOnMsg189(u32 objective);                            // an objective was completed
void CharCliOnMsg190(u32 objective, const char16_t* text);      // the text of an objective has changed
void CharCliOnMsg112(u32 value);                                // not 0: the party's mode can be changed
void CharCliOnMsg124(u32 value);                                // stored, but not displayed
void CharCliOnMsg125(u32 value);                                // stored, but not displayed
void CharCliDialogOpen(const char16_t* text, u32 value0, u32 value1, u32 value2, u32 value3, u32 value4, u32 value5);
void CharCliDialogSetText(const char16_t* text);
void CharCliDialogSetValues(u32 value0, u32 value1, u32 value2, u32 value3, u32 value4, u32 value5);

// Skills
void CharCliSkillbarLoad(u32 agent, std::span<const u32> skills, std::span<const u32> copies, u32 create);
void CharCliSkillbarSetSlot(u32 agent, u32 slot, u32 skill, u32 copy);
void CharCliSkillbarSetSlotFlag(u32 agent, u32 slot, u32 value);
void CharCliSkillbarSetSlotFlags(u32 agent, u32 flags);
void CharCliSkillbarActivate(u32 agent, u32 skill, u32 copy);
void CharCliSkillbarActivateEnd(u32 agent);
void CharCliSkillbarAddAdrenaline(u32 agent, u32 amount);
void CharCliSkillbarClearAdrenaline(u32 agent);
void CharCliSkillbarSetAdrenaline(u32 agent, u32 skill, u32 copy, u32 value);
void CharCliSkillbarSpendAdrenaline(u32 agent, u32 skill, u32 copy);
void CharCliSkillbarPendingAdd(u32 agent, u32 skill, u32 copy);
void CharCliOnMsg229(u32 agent, u32 skill, u32 copy);           // an agent has started to use a skill
void CharCliSkillbarPendingRemove(u32 agent, u32 skill, u32 copy);
void CharCliSkillbarStartRecharge(u32 agent, u32 skill, u32 copy, u32 seconds);
void CharCliSkillbarEndRecharge(u32 agent, u32 skill, u32 copy);
void CharCliSkillbarDisable(u32 agent, u32 skill, u32 copy);
void CharCliSkillbarSetRecharge(u32 agent, u32 skill, u32 copy, u32 total, f32 remaining);
void CharCliSkillbarRemove(u32 agent);
void CharCliSkillSetFirstSet(std::span<const u32> bits);
void CharCliUnlockedSkillsSet(std::span<const u32> bits);
void CharCliUnlockedSkillAdd(u32 skill, u32 count);
void CharCliUnlockedSkillUpdate(u32 skill, u32 count);
void CharCliUnlockedSkillRemove(u32 skill);
void CharCliUnlockedSkillReplace(u32 newSkill, u32 oldSkill, u32 copy);

// Attributes and professions
void CharCliAttribCreate(u32 agent, u32 freePoints, u32 totalPoints);
void CharCliAttribConfirm(u32 agent, u32 changeId);
void CharCliAttribSetFreePoints(u32 agent, u32 points);
void CharCliAttribSetTotalPoints(u32 agent, u32 points);
void CharCliAttribSetAll(u32 agent, std::span<const u32> columns);
void CharCliAttribSet(u32 agent, u32 attribute, u32 rank, u32 effectiveRank);
void CharCliProfessionSet(u32 agent, u32 primary, u32 secondary, u32 isPvp);
void CharCliProfessionSetSecondaryBits(u32 agent, u32 bits);
void CharCliAttribRemove(u32 agent);
void CharCliProfessionRemove(u32 agent);

// Buffs
void BuffSourceAdd(u32 target, u32 agent, u32 skill, u32 value, u32 id);
void BuffSourceRemove(u32 agent, u32 id);
void BuffTargetAdd(u32 agent, u32 source, u32 skill, u32 value, u32 id);
void CharCliOnMsg66(u32 agent, u32 skill, u32 value, u32 id, f32 seconds);  // an effect that ends after some time
void BuffTargetExtendTimed(u32 agent, u32 value, u32 id, f32 seconds);
void BuffTargetRemove(u32 agent, u32 id);
void CharCliBuffRemoveAgent(u32 agent);

// Heroes and pets
void HeroActivate(u32 hero, u32 agent, u32 inventory, u32 mode);
void HeroDataAdd(u32 hero, u32 level, u32 primary, u32 secondary, u32 appearanceA, u32 appearanceB, u32 option,
                 u32 isDisabled);
// Adds a hero that is a copy of the player's character.
void CharCliOnMsg116(u32 hero, u32 level, u32 primary, u32 secondary, u32 appearanceA, u32 appearanceB, u32 option,
                     u32 isDisabled, u32 custom, u32 pieceA, u32 pieceB, u32 pieceC, u32 pieceD, u32 pieceE,
                     u32 colorA, u32 colorB, u32 colorC, u32 colorD, u32 colorE, const char16_t* name);
void HeroDeactivate(u32 agent);
void HeroDisable(u32 hero);
void HeroEnable(u32 hero);
void CharCliHeroSetAppearance2(u32 hero, u32 value);            // the second word of a hero's appearance
void CharCliHeroSetLevel(u32 agent, u32 level);
void CommandMoveToPoint(u32 agent, MapPoint point);
void CharCliCompanionSetAiMode(u32 agent, u32 mode);
void CharCliCompanionSetTarget(u32 agent, u32 target);
void PetAdd(u32 agent, u32 owner, const char16_t* name, u32 composites, u32 compositeName, u32 mode);
void PetRemove(u32 agent);
void PetRename(u32 agent, const char16_t* name);
void CharCliHeroRemoveAgent(u32 agent);
void CharCliHeroCopyOwnAppearance(u32 hero, u32 packedAppearance);

// Vitals, morale, matches and scores
void CharCliMoraleSet(u32 agent, u32 morale);
void CharCliVitalsOnProperty(u32 kind, u32 agent, u32 value);
void CharCliVitalsOnChange(u32 kind, u32 agent, f32 value);
void CharCliVitalsSetPoolB(u32 agent, f32 fraction, f32 rate);
void CharCliVitalsSetFlags(u32 agent, u32 flags);
void CharCliOnMsg242(u32 agent, u32 flags);                     // an agent's state, in sync with its animations
void CharCliObserveAgent(u32 agent);
void CharCliObserveMarker(u32 marker);
void CharCliOnMsg192(std::span<const u32> values);              // values for the next MSG_SCORES or MSG_SCORE_SAMPLE
void CharCliScoreLoad(u32 samples, u32 seriesMask);
void CharCliScoreAddSample(u32 sample, u32 seriesMask);

// Messages that are only passed on, mostly to the windows
void CharCliOnMsg52(const char16_t* text);                      // displays an announcement
void CharCliOnMsg53(u32 player, u32 target);                    // the target called by a player
void CharCliOnMsg54(u32 agent, f32 seconds, f32 speedFactor);   // an agent's attack speed
// Displays a caption.
void CharCliOnMsg61(const char16_t* title, const char16_t* subtitle, u32 isBig, u32 color);
void CharCliOnMsg69(f32 strength, f32 seconds);                 // shakes the camera
// Shakes the camera. The effect fades with the distance from the agent.
void CharCliOnMsg70(f32 strength, f32 seconds, u32 agent);
// Shakes the camera. The effect fades with the distance from the point.
void CharCliOnMsg71(f32 strength, f32 seconds, MapPoint point);
void CharCliOnMsg107(u32 fifths, u32 preset);                   // an effect over the whole screen
void CharCliOnMsg78(u32 experience, u32 skillPoints, u32 gold);     // a quest was completed
void CharCliOnMsg108(u32 experience, u32 skillPoints, u32 gold);    // a mission was completed
// A mission was completed. The objectives are flags: 0x1 for the mission, 0x2 for its bonus.
void CharCliOnMsg151(u32 newObjectives, u32 oldObjectives, u32 experience, u32 skillPoints, u32 gold);
void CharCliOnMsg153(u32 kind, u32 experience, u32 gold, u32 skillPoints);  // a reward for the next MSG_MISSION_RANK
void CharCliOnMsg152(u32 rank, const char16_t* title);          // a mission was completed; follows its rewards
void CharCliOnMsg106(u32 file);                                 // a file that will be needed
void CharCliOnMsg122(u32 key, const char16_t* text, u32 seconds, u32 imageFile, u32 kind);    // shows a hint
void CharCliOnMsg123(u32 key);                                  // removes a hint
// Adds an answer that the player can choose in a conversation.
void CharCliOnMsg126(u32 icon, const char16_t* text, u32 answer, u32 skillOrPage);
void CharCliOnMsg130(u32 agent, u32 skill);                     // a skill offered by a trainer
void CharCliOnMsg131(u32 agent, u32 kind, u32 value);           // opens the storage or another service
void CharCliOnMsg132(std::span<const u32> values);              // appends to list A, which a later message uses
void CharCliOnMsg217(std::span<const u32> values);              // appends to list B, which a later message uses
void CharCliOnMsg225(u32 list, std::span<const u32> values);    // appends to list B if `list` is 2, otherwise to A
void CharCliOnMsg213();                                         // skills that can be captured
void CharCliOnMsg214();                                         // no skills can be captured
void CharCliOnMsg197(u32 agent);                                // the agent that makes the next offer
void CharCliOnMsg196(u32 kind, u32 price);                      // an offer with only a price
void CharCliOnMsg198(u32 kind, const char16_t* text);           // an offer with a sample and a list of items
void CharCliOnMsg200(u32 kind, u32 price, std::span<const u32> values);  // an offer with a price and a list
void CharCliOnMsg201(u32 kind, u32 first, u32 second);          // an offer with two values
void CharCliOnMsg202(u32 kind, u32 value);                      // an offer with one value
void CharCliOnMsg203(u32 kind, u32 value);                      // an offer with a value and a list
void CharCliOnMsg204(u32 kind);                                 // an offer of skills to learn
void CharCliOnMsg206(u32 kind, u32 first, u32 second, u32 third);  // an offer of materials to trade
void CharCliOnMsg133(u32 kind);                                 // upgrades for items to unlock
void CharCliOnMsg134(u32 kind);                                 // items that a trader buys or sells, and their prices
void CharCliOnMsg226(u32 kind);                                 // skills to unlock
void CharCliOnMsg120(u32 kind, MsgRowList<u16, u8, u32, u32, u8> rows);  // heroes to unlock
void CharCliOnMsg199(u32 kind, u32 result);                     // a request to the vendor was refused
void CharCliOnMsg205(u32 kind);                                 // a request to the vendor was carried out
void CharCliOnMsg207(u32 oldItem, u32 newItem);                 // an item in the offer was replaced
void CharCliOnMsg248(u32 item, u32 price);                      // the price of an item
void CharCliOnMsg135(u32 slot, u32 appearance, u32 count, u32 itemA, u32 itemB, u32 itemC, u32 itemD, u32 itemE,
                     u32 colorA, u32 colorB, u32 colorC, u32 colorD, u32 colorE, u32 flagsA, u32 flagsB, u32 flagsC,
                     u32 flagsD, u32 flagsE);                   // sets the equipment of a mannequin
void CharCliOnMsg136(u32 slot);                                 // removes a mannequin
void CharCliOnMsg137(u32 slot, const Vec3& position, Vec2 facing);  // the position of a mannequin
void CharCliOnMsg146(u32 player, u32 stroke, std::span<const u32> points);  // a player draws on the compass
void CharCliOnMsg147(u32 point, u32 color);                     // a player pings a point on the compass
// An agent speaks, and the text also appears in the chat.
void CharCliOnMsg159(u32 agent, const char16_t* name, u32 isImportant, const char16_t* text);
void CharCliOnMsg166(u32 agent, const char16_t* text);          // an agent speaks
void CharCliOnMsg162(MapPoint point, u32 agent, u32 effect, u32 scale, u32 tint);  // an effect at a point
void CharCliOnMsg165(u32 agent, MapPoint target, f32 seconds, u32 effect, u32 key, u32);  // an agent fires a projectile
void CharCliOnMsg168(u32 agent, u32 key, u32 result);           // the result of an agent's projectile
void CharCliOnMsg167(u32 agent, u32 primary, u32 secondary);    // an agent's professions
void CharCliOnMsg169(MapPoint point, u32 file);                 // a sound at a point
void CharCliOnMsg170(u32 agent, u32 file);                      // an agent makes a sound
void CharCliOnMsg172();                                         // all agents have been sent
void CharCliOnMsg173(u32 agent, u32 select);                    // the agent that an observer's camera follows
void CharCliOnMsg174(u32 marker, u32);                          // the marker that an observer's camera shows
void CharCliOnMsg182(std::span<const u8> record);               // the character's preferences
void CharCliOnMsg185();                                         // the last reminder of a promotion
void CharCliOnMsg191(u32 agent);                                // an agent's equipment has changed
// The score of a match.
void CharCliOnMsg193(u32 colorA, u32 colorB, u32 value, const char16_t* textA, const char16_t* textB);
void CharCliOnMsg224(u32 agent, u32 seed);                      // deals a deck of skills for a sealed match
void CharCliOnMsg249(u32 agent);                                // removes an agent's skills, attributes and effects
void CharCliOnMsg254(const char16_t* name, u32 flag);           // asks whether to report a player
