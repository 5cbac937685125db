/*
 * Holds the state of the open book and the window around it. Messages about opening, changed items
 * and lost items reach the window, which copies the book's record and filled pages into s_book and
 * then tells its child, the layout, to open or refresh. Layouts and pages read that state through
 * BookStateGet, so it must be filled in before a layout is created or told anything. PutIn and
 * TakeOut only pass a request to the item client; the filled pages change when the window next
 * hears that the item has changed.
 */
#include "Base/Platform/Pr.h"
#include "Base/rtl/File.h"
#include "Base/rtl/Log.h"
#include "Engine/AgentView/AvApi.h"
#include "Game/Client/ChCliPlayer.h"
#include "Item/ItCliEvent.h"
#include "Item/ItCliName.h"
#include "Item/ItCliRequest.h"
#include "Ui/Game/Book/BkContext.h"
#include "Ui/Game/Book/Book.h"
#include "Ui/UiCtlHelpers.h"

namespace {

BookState s_book;

void PlaySoundAtPlayer(u32 file) {
    constexpr u32 followsCharacter = 4;
    // A book whose sound is not a valid file id opens and closes silently.
    if (FileIsId(file))
        AgentViewCharPlaySound(CharCliGetOwnAgentId(), FileIdToName(file), followsCharacter);
}

class CBookWindow : public CUiPage {
public:
    static constexpr auto Messages() {
        return UiMessages{
            On<&CBookWindow::Open>(BOOK_MSG_OPEN), On<&CBookWindow::OnClosed>(UI_MSG_BOOK_CLOSE),
            On<&CBookWindow::OnItemChanged>(UI_MSG_ITEM_CHANGED),
            On<&CBookWindow::OnInventoryChanged>(UI_MSG_ITEM_ADDED, UI_MSG_ITEM_REMOVED),
            On<&CBookWindow::OnItemLost>(UI_MSG_ITEM_LOST), On<&CBookWindow::UpdateEscapeKey>(PrMessageFlag),
        };
    }

    void OnCreate(FrameArg) override {
        // Forgets the book of an earlier window. Otherwise Open would take the same item for the
        // book already open and go to the branch that closes it.
        s_book = {};
        UiIgnoreMouse(frame);
        UpdateEscapeKey();
    }
    void OnKeyDown(const FrameKeyMsg& key) override {
        if (key.code == EvtKeyEscape)
            FrameDestroy(frame);
    }
    void OnChildNotify(const FrameNotify& notify) override {
        if (notify.code == BOOK_LAYOUT_NOTIFY_CLOSE)
            FrameDestroy(frame);
    }
    void OnMeasure(const FrameMeasureMsg& measure) override {
        if (Child(0))
            UiCtlMeasureChild(frame, 0, measure);
    }

    void Open(const BookMsg& book) {
        const auto [item, sound] = book;
        // Using the open book again closes it, unless the player only clicked again because it was slow to open.
        if (item == s_book.item) {
            if (FrameWasShownLongEnough(Child(0)))
                FrameDestroy(frame);
        } else if (CanOpen(item)) {
            PlaySoundAtPlayer(sound);
            ShowBook(item, BOOK_LAYOUT_OPEN);
        } else if (!Child(0)) {                   // the window was created for this book
            // If another book is already shown, it stays open when the new one cannot be opened.
            FrameDestroy(frame);
        }
    }
    void OnClosed(const BookMsg& book) {
        PlaySoundAtPlayer(book.soundFile);
        FrameDestroy(frame);
    }
    void OnItemChanged(const ItemMsg& event) {
        // The kind is tested again because ShowBook indexes its table of layouts without a check.
        if (event.item == s_book.item && CanOpen(s_book.item))
            ShowBook(s_book.item, BOOK_LAYOUT_REFRESH);
    }
    void OnInventoryChanged(const ItemSlotMsg& event) {
        // Other items cannot change what the pages offer, so they cause no refresh.
        if (Child(0) && s_book.FindPageOfItem(event.item))
            Send(0, BOOK_LAYOUT_REFRESH);
    }
    void OnItemLost(const ItemMsg& event) {
        if (event.item == s_book.item)
            FrameDestroy(frame);
    }
    // Runs at creation and on each PrMessageFlag, so the hotkey follows the flag while the window
    // is open.
    void UpdateEscapeKey() {
        if (PrGetFlag(PrFlagKeepOnEscape))
            FrameUnregisterHotkey(frame, EvtKeyEscape, FRAME_HOTKEY_ANY);
        else
            FrameRegisterHotkey(frame, EvtKeyEscape, FRAME_HOTKEY_ANY);
    }

private:
    static bool CanOpen(u32 item) {
        const u32 kind = ItCliGetBookKind(item);
        // The kind must be in range before its record is looked up, and the layout must be in
        // range for the table in ShowBook.
        if (kind < BOOK_KINDS && ConstItemGetBook(kind).layout < BOOK_LAYOUTS)
            return true;
        LogPrintf(LOG_ERROR, "Item %u is not a book that can be opened (kind %u)", item, kind);
        return false;
    }
    // Shows the current state of a book. `layoutMessage` is BOOK_LAYOUT_OPEN or BOOK_LAYOUT_REFRESH.
    void ShowBook(u32 item, u32 layoutMessage) {
        constexpr FrameProc layouts[BOOK_LAYOUTS] = {BookSpreadProc, BookModelProc, BookSlotGridProc, BookLetterProc};
        const u32 kind = ItCliGetBookKind(item);
        // Books of the same kind share a layout, so it is kept for them. A new kind needs a new
        // layout, which must receive the open message even if the caller asked for a refresh.
        if (kind != s_book.record.kind) {
            Close(0);
            layoutMessage = BOOK_LAYOUT_OPEN;
        }
        s_book.item = item;
        s_book.record = ConstItemGetBook(kind);
        // Ignore bits beyond the last page.
        s_book.filledPages = ItCliGetBookPageMask(item) & ((1u << s_book.record.pages.size()) - 1);
        // The handle is stored after FrameCreate returns, so a layout cannot rely on
        // BookState::layout during its own OnCreate.
        if (!Child(0))
            s_book.layout = FrameCreate(frame, SIZES, 0, layouts[s_book.record.layout]);
        Rearrange();
        Send(0, layoutMessage);
    }
    void Arrange(UiPlacer& placer) override { placer.Place(Child(0), MARGINS_CENTRE); }
};

}  // namespace

BookState& BookStateGet() { return s_book; }

BookPageTexts BookState::Texts(u32 page) const {
    BookPageTexts texts;
    // Pages count from 1 but the item client counts from 0, so page 1 is requested as index 0.
    if (HasPage(page))
        ItCliGetBookPageTexts(item, page - 1, &texts);
    for (const char16_t** text : {&texts.title, &texts.emptyTitle, &texts.body, &texts.extra})
        if (*text && !**text)
            *text = nullptr;
    return texts;
}

const char16_t* BookState::Title(u32 page) const {
    // A missing page uses its own title for that state, or the normal title if it has none.
    const BookPageTexts texts = Texts(page);
    return !IsFilled(page) && texts.emptyTitle ? texts.emptyTitle : texts.title;
}

const char16_t* BookState::Name() const { return ItCliGetItemNameEx(item, 0).name; }

u32 BookState::FindItemOfPage(u32 page, u32 after) const {
    // Entry returns ~0u as the model for a page out of range, so page 0 or one past the end gives
    // 0 without a search.
    return Entry(page).itemModel == ~0u ? 0 : ItCliFindItemByModel(Entry(page).itemModel, after);
}

// Several pages can have the same model. The lowest of them is returned, and the list of choices
// in the model layout starts its search there.
u32 BookState::FindPageOfItem(u32 carriedItem) const {
    if (u32 model; ItCliGetCollectKey(carriedItem, &model))
        for (u32 page = 1; page < PageCount(); ++page)
            if (Entry(page).itemModel == model)
                return page;
    return 0;
}

void BookState::PutIn(u32 page) const {
    // Does nothing if the player has no item for the page.
    if (const u32 carriedItem = FindItemOfPage(page))
        ItCliBookPutItem(item, carriedItem, page - 1);
}

void BookState::TakeOut(u32 page) const {
    if (HasPage(page))
        ItCliPlaceBookEntry(item, page - 1, BAG_FIRST_FREE, ~0u);
}

intptr_t BookWindowProc(const FrameMsg& msg, FrameArg a, FrameArg b) { return UiCtlInstance<CBookWindow>(msg, a, b); }
