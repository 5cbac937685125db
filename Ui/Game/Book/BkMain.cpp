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

void PlayAtPlayer(u32 file) {
    constexpr u32 followsCharacter = 4;
    if (FileIsId(file))
        AgentViewCharPlaySound(CharCliGetOwnAgentId(), FileIdToName(file), followsCharacter);
}

class CBookWindow : public CUiPage {
public:
    void OnCreate(FrameArg) override {
        s_book = {};
        UiIgnoreMouse(frame);
        UpdateEscape();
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

    intptr_t Open(FrameArg a, FrameArg) {
        const auto [item, sound] = a.Ref<const BookMsg>();
        if (item == s_book.item) {                  // which closes it, unless he used it again because it opened late
            if (FrameWasShownLongEnough(Child(0)))
                FrameDestroy(frame);
            return 0;
        }
        if (CanOpen(item)) {
            PlayAtPlayer(sound);
            return Load(item, BOOK_LAYOUT_OPEN);
        }
        if (!Child(0))                            // it was made for this one
            FrameDestroy(frame);
        return 0;
    }
    void OnClosed(FrameArg a) {
        PlayAtPlayer(a.Ref<const BookMsg>().soundFile);
        FrameDestroy(frame);
    }
    intptr_t OnItemChanged(FrameArg a, FrameArg) {
        return a.Ref<const ItemMsg>().item == s_book.item && CanOpen(s_book.item)
                   ? Load(s_book.item, BOOK_LAYOUT_REFRESH)
                   : 0;
    }
    intptr_t OnItemAdded(FrameArg a, FrameArg) {
        return Child(0) && s_book.FindPageOfItem(a.Ref<const ItemSlotMsg>().item) ? Send(0, BOOK_LAYOUT_REFRESH) : 0;
    }
    void OnItemLost(FrameArg a) {
        if (a.Ref<const ItemMsg>().item == s_book.item)
            FrameDestroy(frame);
    }
    void UpdateEscape() {
        (PrGetFlag(PrFlagKeepOnEscape) ? FrameUnregisterHotkey : FrameRegisterHotkey)(frame, EvtKeyEscape,
                                                                                            FRAME_HOTKEY_ANY);
    }
    static constexpr UiMessage<CBookWindow> MESSAGES[] = {
        {BOOK_MSG_OPEN, &CBookWindow::Open},                {UI_MSG_BOOK_CLOSE, &CBookWindow::OnClosed},
        {UI_MSG_ITEM_CHANGED, &CBookWindow::OnItemChanged}, {UI_MSG_ITEM_ADDED, &CBookWindow::OnItemAdded},
        {UI_MSG_ITEM_REMOVED, &CBookWindow::OnItemAdded},   {UI_MSG_ITEM_LOST, &CBookWindow::OnItemLost},
        {PrMessageFlag, &CBookWindow::UpdateEscape},
    };

private:
    static bool CanOpen(u32 item) {
        const u32 kind = ItCliGetBookKind(item);
        if (kind < BOOK_KINDS && ConstItemGetBook(kind).layout < BOOK_LAYOUTS)
            return true;
        LogPrintf(LOG_ERROR, "Item %u is not a book that can be opened (kind %u)", item, kind);
        return false;
    }
    intptr_t Load(u32 item, u32 message) {
        constexpr FrameProc layouts[BOOK_LAYOUTS] = {BookSpreadProc, BookModelProc, BookSlotGridProc, BookLetterProc};
        const u32 kind = ItCliGetBookKind(item);
        if (kind != s_book.kind.kind) {
            Close(0);
            message = BOOK_LAYOUT_OPEN;
        }
        s_book.item = item;
        s_book.kind = ConstItemGetBook(kind);
        s_book.filledPages = ItCliGetBookPageMask(item) & ((1u << s_book.kind.pages.size()) - 1);
        if (!Child(0))
            s_book.layout = FrameCreate(frame, SIZES, 0, layouts[s_book.kind.layout]);
        Rearrange();
        return Send(0, message);
    }
    void Arrange(UiPlacer& placer) override { placer.Place(Child(0), MARGINS_CENTRE); }
};

}  // namespace

BookState& BookStateGet() { return s_book; }

BookPageTexts BookState::Texts(u32 page) const {
    BookPageTexts texts;
    if (HasPage(page))
        ItCliGetBookPageTexts(item, page - 1, &texts);
    for (const char16_t** text : {&texts.title, &texts.emptyTitle, &texts.body, &texts.extra})
        if (*text && !**text)
            *text = nullptr;
    return texts;
}

const char16_t* BookState::Title(u32 page) const {
    const BookPageTexts texts = Texts(page);
    return !IsFilled(page) && texts.emptyTitle ? texts.emptyTitle : texts.title;
}

const char16_t* BookState::Name() const { return ItCliGetItemNameEx(item, 0).name; }

u32 BookState::FindItemOfPage(u32 page, u32 after) const {
    return Entry(page).itemModel == ~0u ? 0 : ItCliFindItemByModel(Entry(page).itemModel, after);
}

u32 BookState::FindPageOfItem(u32 carried) const {
    if (u32 model; ItCliGetCollectKey(carried, &model))
        for (u32 page = 1; page < PageCount(); ++page)
            if (Entry(page).itemModel == model)
                return page;
    return 0;
}

void BookState::PutIn(u32 page) const {
    if (const u32 carried = FindItemOfPage(page))
        ItCliBookPutItem(item, carried, page - 1);
}

void BookState::TakeOut(u32 page) const {
    if (HasPage(page))
        ItCliPlaceBookEntry(item, page - 1, BAG_FIRST_FREE, ~0u);
}

intptr_t BookWindowProc(const FrameMsg& msg, FrameArg a, FrameArg b) { return UiCtlInstance<CBookWindow>(msg, a, b); }
