/*
 * Carries out what the player does with items and puts the needed questions in between. Events
 * arrive through the handler table, while answers to the questions come back through
 * GmViewOnItemNotify, which resumes the action where it stopped. What an action needs in order to
 * go on is kept in the frame of its question, as user data, a target or an agent. State that
 * outlasts a window, such as the requested upgrade and the end of the last trade, is in g_view.
 * Salvaging, upgrading and trading run in several steps, with events leading from one to the next.
 */
#include "Base/Platform/Pr.h"
#include "Base/rtl/File.h"
#include "Base/rtl/Time.h"
#include "Engine/AgentView/AvApi.h"
#include "Engine/AgentView/AvEvent.h"
#include "Engine/Controls/CtlBtn.h"
#include "Engine/Controls/DlgMsg.h"
#include "Engine/Model/CpsApi.h"
#include "Engine/Text/Text.h"
#include "Game/Client/ChCliPlayer.h"
#include "Game/Client/ChCliRequest.h"
#include "Game/Client/CommCli.h"
#include "Game/Client/FriendCli.h"
#include "Game/Client/TrdCli.h"
#include "Item/ItCli.h"
#include "Item/ItCliEvent.h"
#include "Item/ItCliName.h"
#include "Item/ItCliRequest.h"
#include "Item/ItCliSalvage.h"
#include "Ui/Game/Book/Book.h"
#include "Ui/Game/GmViewInt.h"
#include "Ui/Game/Item/GmGold.h"
#include "Ui/Game/Item/GmItem.h"
#include "Ui/Game/Item/GmItemSplit.h"
#include "Ui/Game/Item/GmTrade.h"
#include "Ui/Game/Item/Inv.h"
#include "Ui/Game/Item/InvSlot.h"
#include "Ui/Game/Item/MarpConfirmRemoval.h"
#include "Ui/Game/Skill/GmSkLearn.h"
#include "Ui/UiApi.h"
#include "Ui/UiCtlHelpers.h"
#include "Ui/UiIcon.h"
#include "Ui/UiSkin.h"

// Moving, dropping, salvaging, upgrading and trading items, and the questions that the player has to answer first.

namespace {

constexpr u32 TRADE_WINDOW = GM_CHILD_WINDOW + u32(GM_WINDOW_TRADE);

// These questions are closed when the item is lost.
constexpr u32 ITEM_QUESTIONS[] = {GM_CHILD_ASK_DROP, GM_CHILD_ASK_SALVAGE, GM_CHILD_ASK_SALVAGE_RARE};
// The item is stored in the frame as user data, for two readers: the "Yes" branch in
// GmViewOnItemNotify, and the handler for lost items, which uses it to find the questions to
// close. GmViewAsk has to come first, because it creates the frame that holds the item.
void AskAboutItem(u32 child, u32 textId, u32 item, u32 style = 0) {
    const char16_t* itemName = ItCliBuildItemName(item, ITEM_NAME_COLOR);
    GmViewAsk(child, TextEncodeIdArgs(textId, {{TextEncoded1, itemName}}), style);
    FrameSetUserData(GmViewChildFrame(child), item);
}

// Asks before a protected item is dropped, equipped, moved or split. The ids of these four children are in the same
// order as the types of the question.
HFrame AskAboutProtectedItem(u32 child, u32 item) {
    constexpr u32 firstType = 2;
    // The type follows from the distance to the first id: GM_CHILD_CONFIRM_DROP gives 2 + 0 = 2,
    // and the id after it gives 3. Reordering the child ids would therefore show the wrong
    // question.
    const MarpRemovalRecord question = {item, firstType + child - GM_CHILD_CONFIRM_DROP};
    return GmViewReplaceChild(child, 0, MarpConfirmRemovalProc, &question);
}

// Returns the box so that the caller can attach a target slot to it. Move does so; DropItem
// doesn't need one. The chosen number comes back through OnQuantityChosen.
HFrame AskHowMany(u32 child, u32 item, u32 okText, u32 promptText) {
    const ItemSplitRecord question = {item, TextEncodeId(okText), TextEncodeId(promptText)};
    const HFrame box = GmViewReplaceChild(child, 0, GmItemSplitProc, &question);
    FrameAddProc(box, UiCtlDlgProc);
    return box;
}

// Dropping

void DropGold() {
    constexpr u32 dropText = 808, howMuchText = 809;
    const GoldSplitRecord question = {TextEncodeId(howMuchText), TextEncodeId(dropText)};
    // A single coin leaves nothing to choose, so the box appears only from 2 gold on.
    if (ItCliGetGoldCharacter() < 2)
        CharCliSendRequest53(1);
    else
        FrameAddProc(GmViewReplaceChild(GM_CHILD_DROP_GOLD, 0, GmGoldSplitProc, &question), UiCtlDlgProc);
}

// During a trade and shortly after it, asks for confirmation: the player may have been tricked into dropping the item.
void DropItem(u32 item, bool hasConfirmed = false) {
    constexpr u32 dropText = 806, howManyText = 807, whileTradingText = 1111, afterTradingText = 1112;
    constexpr u32 suspiciousMs = 60'000;
    // Without a trade window, GmViewSendToChild returns 0, which counts as not trading.
    const bool isTrading = GmViewSendToChild(TRADE_WINDOW, TRADE_WINDOW_IS_OPEN);
    // If a trade ended at 100,000 ms, a drop at 159,999 still counts as suspicious (59,999 <
    // 60,000), but one at 160,000 doesn't. Before the first trade, tradeEndMs is empty and only an
    // open trade matters.
    const bool isSuspicious = isTrading || (g_view.tradeEndMs && TimeGetMs() - *g_view.tradeEndMs < suspiciousMs);
    // A "Yes" calls DropItem again with hasConfirmed set. That skips only this question, so a
    // stack still leads to the question of how many to drop.
    if (isSuspicious && !hasConfirmed)
        AskAboutItem(GM_CHILD_ASK_DROP, isTrading ? whileTradingText : afterTradingText, item, FRAME_STYLE_POPUP);
    else if (ItCliGetItemQuantity(item) > 1)
        AskHowMany(GM_CHILD_DROP_SOME, item, dropText, howManyText);
    else
        CharCliSendRequest50(item, 1);              // drops it
}

// Moving

void Move(const ItemMoveRequest& move) {
    constexpr u32 okText = 32942, howManyText = 32945;
    const ItemSplitTarget slot = {move.bag, move.slot};
    // The target slot travels with the box, and OnQuantityChosen reads it back with
    // ITEM_SPLIT_GET_TARGET. Without a split, the whole stack moves at once.
    if (move.splits)
        FrameSendMessage(AskHowMany(GM_CHILD_MOVE_SOME, move.item, okText, howManyText), ITEM_SPLIT_SET_TARGET, &slot);
    else
        GmItemMoveToBag(move.item, ItCliGetItemQuantity(move.item), move.bag, move.slot);
}

// The storage bags form a range that ends just before BAG_INDEX_NONE. The bag for materials is
// tested separately.
bool IsStorage(u32 bag) { return bag == BAG_MATERIALS || (bag >= BAG_STORAGE && bag < BAG_INDEX_NONE); }

// Asks for confirmation if a protected item would be split or put into the storage. If the target slot is occupied, the
// two items change places, so the other item is checked, too.
void OnMoveRequested(const ItemMoveRequest& move) {
    const std::vector<u32> bagItems = ItCliGetBagItems(move.bag);
    // A slot past the end of the list counts as holding no item, which also keeps the index in
    // range.
    const u32 displacedItem = move.slot < bagItems.size() ? bagItems[move.slot] : 0;
    const bool isProtected = ItCliGetItemExtraFlags(move.item);
    const bool isDisplacedProtected = ItCliGetItemExtraFlags(displacedItem);
    // Moving a whole protected item between two bags outside the storage needs no question;
    // splitting it, or moving it into the storage, does.
    const bool needsConfirmation = isProtected && (move.splits || IsStorage(move.bag));
    // The displaced item ends up in the bag that the moved item comes from, so that bag is the one
    // to test. Example: dragging an item out of the storage onto a protected one would send the
    // protected one into the storage.
    const bool displacedNeedsConfirmation = isDisplacedProtected && IsStorage(ItCliGetItemBagIndex(move.item));
    if (!needsConfirmation && !displacedNeedsConfirmation)
        return Move(move);
    // Even if only the displaced item is protected, the question shows the item that the player is moving.
    const u32 child = move.splits ? GM_CHILD_CONFIRM_SPLIT : GM_CHILD_CONFIRM_MOVE;
    const HFrame question = AskAboutProtectedItem(child, move.item);
    // OnConfirmed gets only the item with the notification, so the target has to be stored in the
    // question.
    const MarpItemTarget slot = {move.bag, move.slot};
    FrameSendMessage(question, MARP_SET_TARGET, &slot);
}

// Resumes the action that AskAboutProtectedItem held up; the id of the child tells which one it
// was. Further questions can follow: DropItem may ask about a trade or a quantity, and a confirmed
// split goes on to the box for the quantity. The slot matters only for moving and splitting.
void OnConfirmed(const FrameNotify& notify) {
    const u32 item = notify.a.U32();
    MarpItemTarget slot;                            // the bag and the slot to which the item should be moved
    FrameSendMessage(notify.frame, MARP_GET_TARGET, {}, &slot);
    if (notify.childId == GM_CHILD_CONFIRM_DROP)
        DropItem(item);
    else if (notify.childId == GM_CHILD_CONFIRM_EQUIP)
        GmItemEquip(item, u32(FrameSendMessage(notify.frame, MARP_GET_AGENT)));     // the agent that it is for
    else
        Move({item, slot.first, slot.second, notify.childId == GM_CHILD_CONFIRM_SPLIT});
}

// Called when the player has chosen how many items of a stack to drop or to move.
void OnQuantityChosen(const FrameNotify& notify) {
    const auto [item, quantity] = notify.a.Ref<const ItemSplitResult>();
    // The item can disappear while the box is open, because the boxes for quantities aren't among
    // the ITEM_QUESTIONS that are closed when an item is lost.
    if (!ItCliItemExists(item))
        return;
    ItemSplitTarget slot;                           // the bag and the slot to which the items should be moved
    FrameSendMessage(notify.frame, ITEM_SPLIT_GET_TARGET, {}, &slot);
    if (notify.childId == GM_CHILD_DROP_SOME)
        CharCliSendRequest50(item, quantity);       // drops them
    else
        GmItemMoveToBag(item, quantity, slot.first, slot.second);
}

// Salvage

// A plain kit only gets materials. The upgrades of the item are lost.
void SalvageWithPlainKit(u32 item) {
    constexpr u32 losesUpgradesText = 31618;
    const bool isValuable = ItCliGetItemInfo(item).flags & (ITEM_RARE | ITEM_UNCOMMON);
    if (isValuable)
        AskAboutItem(GM_CHILD_ASK_SALVAGE, losesUpgradesText, item, FRAME_STYLE_MODAL);
    else
        ItCliSalvageMaterials();
}

// Called when the server has accepted a salvage request. If there are no upgrades that could be salvaged or lost,
// salvages the materials at once. Otherwise, asks the player first.
void OnSalvageOffer(const ItemSessionMsg& offer) {
    // The order of the checks matters. A plain kit is dealt with before the check for unidentified
    // items, so with such a kit only the rarity decides whether the player is asked. An
    // unidentified item gets its question before its upgrades are looked at, so the window for
    // choosing an upgrade doesn't open for it.
    constexpr u32 nothingToGetText = 2516, unidentifiedText = 44178;
    const auto [kit, item] = ItCliGetSalvage();
    const u32 flags = ItCliGetItemInfo(item).flags;
    const bool canHaveUpgrades = flags & (ITEM_PREFIX | ITEM_SUFFIX | ITEM_INSCRIPTION);
    if (!InvHasMaterials(item) && !canHaveUpgrades) {
        CommCliPostText(CHAT_ERROR, TextEncodeId(nothingToGetText));
        // The salvage has already been accepted at this point, so it has to be cancelled and not
        // just abandoned.
        ItCliCancelSalvage();
        return;
    }
    if (ItCliGetKitKind(kit) == KIT_PLAIN_SALVAGE)
        return SalvageWithPlainKit(item);
    if (flags & ITEM_UNIDENTIFIED)
        return AskAboutItem(GM_CHILD_ASK_SALVAGE_RARE, unidentifiedText, item, FRAME_STYLE_MODAL);
    const auto& upgrades = offer.components;
    // A 0 marks an entry without an upgrade. With {0, 57, 0} the window opens for a choice; with
    // {0, 0, 0} only materials are left to get.
    const bool hasUpgrades = std::ranges::any_of(upgrades, [](u32 upgrade) { return upgrade != 0; });
    if (!hasUpgrades)
        return ItCliSalvageMaterials();
    const InvSalvageRecord choice = {offer.item, {upgrades[0], upgrades[1], upgrades[2]}, item, kit};
    GmViewOpenWindow(GM_WINDOW_SALVAGE, &choice);
}

// Trade

void ShowTrade() {
    // Used both for a trade that begins without a prompt and for one that is agreed to later. The
    // trade window must already exist, since it is activated here.
    GmViewOpenWindow(GM_WINDOW_INVENTORY);
    FrameApplyForm(g_view.frame, u"GmView-Trade");
    FrameActivate(GmViewGetWindow(GM_WINDOW_TRADE));
    GmViewUpdateTradeButton();
}

void OnTradeBegun(const TradeBegunMsg& trade) {
    constexpr u32 sound = 134899;
    if (GmViewGetWindow(GM_WINDOW_TRADE) || !CharCliGetPlayerName(trade.partner))
        return TrdCliCancel();                      // otherwise, no other trade could begin
    GmViewAddRecentContact(trade.partner, FRIEND_TRADE_MET);
    GmViewOpenWindow(GM_WINDOW_TRADE, &trade);
    // The trade window is open in both cases. For a request, it is first arranged as a prompt, and
    // ShowTrade follows when the window sends TRADE_WINDOW_NOTIFY_AGREED.
    if (!trade.isRequest)
        return ShowTrade();
    UiPlaySound(FileIdToName(sound), false);
    FrameApplyForm(g_view.frame, u"GmView-Trade-Prompt");
}

// Requests a trade. If the same player has already requested one, agrees to that instead.
void OnTradeRequested(u32 agent) {
    if (GmViewGetWindow(GM_WINDOW_TRADE)) {
        // The window knows its partner by player number, so the agent has to be converted before
        // the two can be compared.
        if (GmViewSendToChild(TRADE_WINDOW, TRADE_WINDOW_GET_PARTNER) == AgentViewGetPlayerNumber(agent)) {
            GmViewSendToChild(TRADE_WINDOW, TRADE_WINDOW_AGREE);
            return;
        }
        // The old window has to be gone before the new trade begins, because OnTradeBegun cancels
        // a trade if it still finds a window.
        GmViewCloseWindow(GM_WINDOW_TRADE);
        TrdCliCancel();
    }
    TrdCliRequestTrade(agent);
}

// Connects each event to its handler. The lambdas can't have captures, because GmViewHandler
// creates them again from their type; anything to be remembered between two events goes into
// g_view.
constexpr GmViewHandler HANDLERS[] = {
    {UI_MSG_MOVE_REQUESTED, [](const ItemMoveRequest& request) { OnMoveRequested(request); }},
    {UI_MSG_EQUIP_REQUESTED,
     [](const EquipRequest& request) {
         const auto [item, agent] = request;
         if (ItCliGetItemExtraFlags(item))
             FrameSendMessage(AskAboutProtectedItem(GM_CHILD_CONFIRM_EQUIP, item), MARP_SET_AGENT, agent);
         else
             GmItemEquip(item, agent);
     }},
    {UI_MSG_TRADE_REQUESTED, [](u32 agent) { OnTradeRequested(agent); }},
    {UI_MSG_TRADE_BEGUN, [](const TradeBegunMsg& trade) { OnTradeBegun(trade); }},

    {UI_MSG_SALVAGE_OFFER, [](const ItemSessionMsg& offer) { OnSalvageOffer(offer); }},
    {UI_MSG_SALVAGE_CANCELLED,
     [] {
         // Salvaging may have stopped at the window or at one of the two questions, so all three
         // are closed.
         GmViewCloseWindow(GM_WINDOW_SALVAGE);
         GmViewDestroyChildren(GM_CHILD_ASK_SALVAGE);
         GmViewDestroyChildren(GM_CHILD_ASK_SALVAGE_RARE);
     }},
    {UI_MSG_SALVAGED_MATERIALS, [] { ItCliConfirmSalvage(); }},
    {UI_MSG_SALVAGED_COMPONENT, [] { ItCliConfirmSalvage(); }},

    {UI_MSG_UPGRADE_REQUESTED,
     [](const UpgradeRequest& request) {
         if (g_view.pendingUpgrade.IsPending() || !ItCliItemExists(request.target))
             return;                                // answers don't say to which request they belong
         if (const HFrame openWindow = GmViewGetWindow(GM_WINDOW_UPGRADE))
             FrameClose(openWindow);                // the server would use its answer for the new upgrade
         // Has to be stored before the start, because the handlers of the later steps read the
         // request from here.
         g_view.upgrade = request;
         g_view.pendingUpgrade.Request(true);
         ItCliStartUpgrade(ItCliGetItemOwner(request.target), request.target);
     }},
    {UI_MSG_UPGRADE_OPENED,
     [](const ItemSessionMsg& session) {
         const auto [grade, target, component] = g_view.upgrade;
         // UI_MSG_UPGRADE_APPLIED carries no data, so the item is kept here for the window that
         // opens then.
         g_view.upgradeResult = session.item;
         g_view.pendingUpgrade.Request(true);       // restarts the time limit
         // The component may have disappeared since the request. The upgrade has already been
         // opened, so it is cancelled in that case.
         if (ItCliItemExists(component))
             ItCliApplyUpgrade(grade, component);
         else
             ItCliCancelUpgrade();
     }},
    {UI_MSG_UPGRADE_APPLIED,
     [] {
         const auto [grade, target, component] = g_view.upgrade;
         const InvUpgradeRecord upgrade = {target, grade, g_view.upgradeResult, component};
         g_view.pendingUpgrade.Reset();
         GmViewOpenWindow(GM_WINDOW_UPGRADE, &upgrade);
     }},
    {UI_MSG_UPGRADE_CLOSED,
     [] {
         g_view.pendingUpgrade.Reset();
         GmViewCloseWindow(GM_WINDOW_UPGRADE);
     }},
    {UI_MSG_UPGRADE_REFUSED, [] { g_view.pendingUpgrade.Reset(); }},

    {UI_MSG_TOME_OFFER,
     [](const TomeMsg& offer) {
         const auto [tome, profession, isElite] = offer;
         const SkTomeParams params = {tome, profession, isElite};
         // Comes before the check of the tome, so the window of an earlier offer closes even if
         // the new tome no longer exists.
         GmViewCloseWindow(GM_WINDOW_SKILL_TOME);
         if (!ItCliItemExists(tome))
             return;
         if (const HFrame window = GmViewOpenWindow(GM_WINDOW_SKILL_TOME, &params))
             FrameSetTitle(window, ItCliBuildItemName(tome, 0));
     }},
    {UI_MSG_BOOK_OPEN,
     [](const BookMsg& book) {
         GmViewCloseNpcWindows();
         // An open book window is reused, and BOOK_MSG_OPEN then gives it the new book.
         if (!GmViewChildFrame(GM_CHILD_BOOK))
             GmViewCreateChild(GM_CHILD_BOOK, FRAME_STYLE_WINDOW, BookWindowProc, {}, u"Book");
         FrameApplyForm(g_view.frame, u"GmView");
         GmViewSendToChild(GM_CHILD_BOOK, BOOK_MSG_OPEN, &book);
     }},
    {UI_MSG_ITEM_PICKED_UP,
     [](const ItemPickedUpMsg& pickedUp) {  // shows new players where their first item is
         constexpr u32 gold = 20;
         const u32 type = ItCliGetItemInfo(pickedUp.item).type;
         // The flag stays set when one of these conditions ends the handler, so picking up gold or
         // a bundle first doesn't use up the hint.
         if (!PrGetFlag(PrFlagFirstItem) || MsCliGetInstanceType() != MS_COMBAT || type == ITEM_TYPE_BUNDLE ||
             type == gold)
             return;
         GmViewOpenWindow(GM_WINDOW_INVENTORY);
         // Needs the inventory window to be open already, since a message to a missing child does
         // nothing.
         GmViewSendToChild(GM_CHILD_WINDOW + u32(GM_WINDOW_INVENTORY), INV_SHOW_BAG, 0);
         PrSetFlag(PrFlagFirstItem, false);
     }},
    {UI_MSG_BAG_ADDED,
     [](const BagMsg& added) {
         const u32 isListedFlag = VnBagPrefFlagId(added.bag);
         // PrFlagCount means that the bag has no such flag.
         if (isListedFlag != PrFlagCount)
             PrSetFlag(isListedFlag, true);
     }},
    {UI_MSG_ITEM_LOST,
     [](const ItemMsg& lost) {
         const u32 item = lost.item;
         UiIconReleaseItemIcon(item);
         for (u32 child : ITEM_QUESTIONS) {
             const HFrame question = GmViewChildFrame(child);
             if (!question || FrameGetUserData(question).U32() != item)
                 continue;
             FrameDestroy(question);
             // Only the two salvage questions have a salvage waiting behind them; the question
             // about dropping has nothing to cancel.
             if (child != GM_CHILD_ASK_DROP)
                 ItCliCancelSalvage();
         }
     }},
    {UI_MSG_ITEM_DISAPPEARED, [](u32 item) { UiIconReleaseItemIcon(item); }},
    {UI_MSG_ITEM_CHANGED,
     [](const ItemMsg& changed) {
         UiIconItemChanged(changed.item);
         CompositeItemChanged(changed.item);
     }},
};

}  // namespace

// The extern declaration in the header is what makes this visible to other modules, because a
// const at namespace scope is otherwise local to its file.
const std::span<const GmViewHandler> GmViewItemHandlers = HANDLERS;

// First decides by what is dragged: gold can be dropped, an item only if it isn't bound, and a bag
// only if it is known as a bag and empty. Other kinds are refused. Then the place counts: it must
// be a combat instance with no cinematic running.
s32 GmViewGetItemDropAnswer(const FrameDragMsg& drag) {
    bool canDrop = drag.kind == GM_DRAG_GOLD;
    if (drag.kind == GM_DRAG_ITEM) {
        canDrop = !(ItCliGetItemInfo(GmItemGetDragged(drag)).flags & ITEM_BOUND);
    } else if (drag.kind == GM_DRAG_BAG) {
        const ItemAsBag bag = ItCliGetItemAsBag(GmItemGetDragged(drag));
        canDrop = bag.bag != BAG_INDEX_NONE && !bag.itemCount;
    }
    if (!canDrop || MsCliGetInstanceType() != MS_COMBAT || CiCliIsCinematicRunning())
        return GM_DROP_REFUSE;
    return GM_DROP_REMOVE;
}

void GmViewDropOnGround(const FrameDragMsg& drag) {
    if (drag.kind == GM_DRAG_GOLD)
        return DropGold();
    if (drag.kind != GM_DRAG_ITEM && drag.kind != GM_DRAG_BAG)
        return;
    // A protected stack dropped during a trade leads to three questions in turn: this one, the one
    // about the trade and the one about the quantity.
    if (const u32 item = GmItemGetDragged(drag); ItCliGetItemExtraFlags(item))
        AskAboutProtectedItem(GM_CHILD_CONFIRM_DROP, item);
    else
        DropItem(item);
}

void GmViewUpdateTradeButton() {
    const u32 target = AgentViewGetSelection();
    const bool canTrade = AgentViewGetPlayerNumber(target) && target != CharCliGetOwnAgentId() &&
                          AgentViewGetAllegiance(target) != CHAR_RELATION_ENEMY;
    // Changes only the GM_HIDE_INACTIVE reason, so a button hidden for a cinematic or by the
    // player keeps those reasons. While a trade window exists, the button stays hidden for any
    // target.
    GmViewSetHidden(GM_CHILD_TRADE_BUTTON, GM_HIDE_INACTIVE, !canTrade || GmViewGetWindow(GM_WINDOW_TRADE));
}

// Handles the notifications of the windows for items. Returns false if another module has to handle the notification.
bool GmViewOnItemNotify(const FrameNotify& notify) {
    // For the children listed here, true is returned even if the code leads to no action, so no
    // other module sees the notification. The trade window is the exception.
    const u32 code = notify.code;
    switch (notify.childId) {
    case GM_CHILD_CONFIRM_DROP:
    case GM_CHILD_CONFIRM_EQUIP:
    case GM_CHILD_CONFIRM_MOVE:
    case GM_CHILD_CONFIRM_SPLIT:
        if (code == MARP_NOTIFY_CONFIRMED)
            OnConfirmed(notify);
        break;
    case GM_CHILD_DROP_GOLD:
        if (code == GOLD_SPLIT_NOTIFY_CHOSEN)
            CharCliSendRequest53(notify.a.U32());   // drops the gold
        break;
    case GM_CHILD_ASK_DROP:
        if (code == DLG_MSG_NOTIFY_YES)
            DropItem(FrameGetUserData(notify.frame).U32(), true);
        break;
    case GM_CHILD_DROP_SOME:
    case GM_CHILD_MOVE_SOME:
        if (code == ITEM_SPLIT_NOTIFY_CHOSEN)
            OnQuantityChosen(notify);
        break;
    case GM_CHILD_ASK_SALVAGE:
    case GM_CHILD_ASK_SALVAGE_RARE:
        // Both answers have to reach the salvage that is waiting: "Yes" takes the materials, and
        // "No" ends it.
        if (code == DLG_MSG_NOTIFY_YES)
            ItCliSalvageMaterials();
        else if (code == DLG_MSG_NOTIFY_NO)
            ItCliCancelSalvage();
        break;
    case GM_CHILD_TRADE_BUTTON:
        if (code == CTL_BTN_NOTIFY_CLICK)
            OnTradeRequested(AgentViewGetSelection());
        break;
    case TRADE_WINDOW:
        if (code == FRAME_NOTIFY_DESTROYING)
            GmViewUpdateTradeButton();
        else if (code == TRADE_WINDOW_NOTIFY_OVER)
            g_view.tradeEndMs = TimeGetMs();
        else if (code == TRADE_WINDOW_NOTIFY_AGREED)
            ShowTrade();
        return false;                               // GmViewOnWindowNotify handles it, too
    default: return false;
    }
    return true;
}
