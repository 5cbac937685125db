#include "Game/Client/CharData.h"
#include "Game/Const/ConstChar.h"
#include "Game/Const/ConstColor.h"
#include "Item/ItCli.h"
#include "Net/Conn/CharMsg.h"
#include "Net/Conn/ItMsg.h"
#include "Net/Conn/MsgNames.h"
#include "Net/Conn/MsMsg.h"
#include "Practice/CharacterFiles.h"
#include "Practice/ServerLink.h"
#include "Practice/ServerWorld.h"

// The game server for character creation. It has no map, only the new character with an outfit.

namespace {

constexpr u32 EQUIPMENT = 1;                    // the bag with the outfit
constexpr u32 CLOTH = 1;                        // the dye material of all pieces
constexpr u32 ITEMS_PER_PROFESSION = 10;        // an item id is the profession times this, plus the slot

constexpr struct { u32 slot, type; CharacterPart part; } PIECES[] = {
    {EQUIP_CHEST, ITEM_TYPE_CHEST, CharacterPart::Torso},  {EQUIP_LEGS, ITEM_TYPE_LEGS, CharacterPart::Legs},
    {EQUIP_HEAD, ITEM_TYPE_HEAD, CharacterPart::Helm},     {EQUIP_BOOTS, ITEM_TYPE_BOOTS, CharacterPart::Feet},
    {EQUIP_GLOVES, ITEM_TYPE_GLOVES, CharacterPart::Arms},
};

u32 GetProfession(const CharSummary& draft) { return CharCliUnpackAppearance(CHAR_PROFESSION, draft.appearance); }
u32 GetItemId(u32 profession, u32 slot) { return profession ? profession * ITEMS_PER_PROFESSION + slot : 0; }

void RemovePiece(ServerLink& link, u32 profession, u32 slot) {
    const u32 item = GetItemId(profession, slot);
    link.Send(MSG_ITEM_REPLACED, item, 0);
    link.Send(MSG_ITEM_LEFT_INVENTORY, SERVER_INVENTORY, item);
    link.Send(MSG_ITEM_REMOVED, item);
}

// Gives the new character the outfit of its profession. If it had another profession before, removes the outfit of that
// one.
void ReplaceOutfit(ServerLink& link, u32 previousProfession, u32 profession) {
    constexpr u32 color = 0, flags = ITEM_COMPOSITE | ITEM_IS_DYED, value = 0;
    std::vector<CharSummary::Item>& outfit = link.world.draft.items;
    outfit.clear();
    for (const auto& piece : PIECES) {
        if (previousProfession)
            RemovePiece(link, previousProfession, piece.slot);
        const u32 item = GetItemId(profession, piece.slot);
        const u32 model = CharacterGetArmor(profession, piece.part);
        link.Send(MSG_ITEM_WITHOUT_DETAILS, item, model, piece.type, CLOTH, color, ITEM_NO_RECIPE, profession, flags,
                  value);
        link.Send(MSG_ITEM_ADDED, SERVER_INVENTORY, item, EQUIPMENT, piece.slot);
        outfit.push_back({model, color, CLOTH});
    }
}

// Sets the campaign and the profession. A new profession comes with a new outfit.
void SetProfession(ServerLink& link, u32 campaign, u32 profession) {
    constexpr u32 firstLevel = 1, pvpLevel = 20;
    CharSummary& draft = link.world.draft;
    const u32 previousProfession = GetProfession(draft);
    draft.campaign = campaign;
    draft.isPvp = !campaign;                        // PvP characters belong to no campaign
    draft.level = draft.isPvp ? pvpLevel : firstLevel;
    const bool isValid = profession && profession < PROFESSION_COUNT;
    if (isValid && profession != previousProfession) {
        draft.appearance = CharCliPackAppearance(CHAR_PROFESSION, profession);
        ReplaceOutfit(link, previousProfession, profession);
    }
    link.Send(MSG_PROFESSIONS, SERVER_PLAYER_AGENT, GetProfession(draft), 0, 0);
}

// Dyes a piece of the outfit. The client waits for an answer, so it gets one even if there is no such piece.
void DyePiece(ServerLink& link, u32 slot, u32 color) {
    CharSummary& draft = link.world.draft;
    for (size_t i = 0; i < draft.items.size(); ++i)
        if (PIECES[i].slot == slot) {
            draft.items[i].color = color;
            return link.Send(MSG_ITEM_DYE, GetItemId(GetProfession(draft), slot), color);
        }
    link.Send(MSG_PROFESSIONS, SERVER_PLAYER_AGENT, GetProfession(draft), 0, 0);
}

void CreateCharacter(ServerLink& link, const char16_t* name, u32 appearance) {
    ServerWorld& world = link.world;
    if (world.IsNameTaken(name))
        return link.Send(MSG_CREATION_REFUSED, RESULT_NAME_TAKEN);
    world.draft.appearance = appearance;
    const GcCharacterRecord& character = world.accounts[world.account].Add(name, world.draft);
    link.Send(MSG_CHARACTER_CREATED, character.key, character.name, SERVER_MEADOW, character.size, character.data);
    link.Send(MSG_CREATION_ENDED);
    link.Close();
}

}  // namespace

void ServerCreationOnConnected(ServerLink& link) {
    constexpr u32 map = 0, outpost = 0, equipmentType = 2;
    link.world.draft = {};
    link.Send(MSG_INSTANCE, SERVER_PLAYER, map, outpost, 0, 0, 0);
    link.Send(MSG_PLAYER_NAME, SERVER_PLAYER, u"");
    link.Send(MSG_PLAYER, SERVER_PLAYER, SERVER_PLAYER_AGENT, 0, 0, 0, 0, u"");
    link.Send(MSG_OWN_INVENTORY, SERVER_INVENTORY);
    link.Send(MSG_BAG, SERVER_INVENTORY, equipmentType, BAG_INDEX_NONE, EQUIPMENT, EQUIP_NONE, 0);
    link.Send(MSG_CREATION_READY);
}

void ServerCreationHandleMessage(ServerLink& link, const u32* record) {
    switch (record[0]) {
    case REQUEST_LEAVE_GAME: return link.Close();
    case REQUEST_NEW_PROFESSION: {
        const auto [campaign, profession] = CharMsgSend101.Take(record);
        return SetProfession(link, campaign, profession);
    }
    case REQUEST_DYE_CREATION_ITEM: {
        const auto [slot, color] = ItMsgSendCreationDye.Take(record);
        return DyePiece(link, slot, color);
    }
    case REQUEST_CREATE_CHARACTER: {
        const auto [name, appearance] = MsMsgSendCreated.Take(record);
        return CreateCharacter(link, name, appearance[0]);
    }
    }
}
