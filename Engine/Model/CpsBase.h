#pragma once
#include "Engine/Model/CpsApi.h"
#include "Base/rtl/List.h"
#include "Engine/Model/MdlData.h"
#include "Game/Const/ConstColor.h"
#include "Item/ItCli.h"

// A model and what it wears. Things that are model files of their own hang at one of four places; pieces of a figure,
// and costumes that change them, only a composite character can wear (CpsPlayer.h).

constexpr u32 COMPOSITE_LINKS = 4;
enum CompositeItemFlags : u32 {
    COMPOSITE_ITEM_PIECE = 0x4,                   // the item's model is a piece of a figure
    COMPOSITE_ITEM_OF_COSTUME = ITEM_IS_DYED | 0x4 | 0x2,
};
enum : u32 { COMPOSITE_SLOT_BODY_COSTUME = 7, COMPOSITE_SLOT_HEAD_COSTUME = 8, COMPOSITE_SLOT_HEAD = 4 };

class CIComposite : public CRefObject {
public:
    CIComposite();
    ~CIComposite() override;

    void SetSlotItem(u32 slot, u32 item, u32 color);
    void ItemChanged(u32 item);
    u32  GetItem(u32 slot) const { return m_items[slot]; }
    HModel GetSlotModel(u32 slot) const;          // a new handle, or null
    void SetAgentGeometry(u32 agent);
    void QueueUpdate();
    static void ProcessPending(CIComposite* first);       // null: nobody
    static void ItemChangedInAll(u32 item);

    virtual u32  GetItemClassFlags(u32 slot) const;
    virtual void ApplySlot(u32 slot);
    virtual void RefreshSlot(u32 slot);
    virtual void RemoveItem(u32 slot);            // while the slot still holds it
    virtual void Update();
    virtual bool AcceptLinkedModel(HModel linked) const { return true; }
    virtual u32  GetProfession() const;
    virtual bool IsPutTogether() const { return false; }        // which takes long

    HandlePtr<HModel> model;
    u32   definition = 0;                         // of one of the game's own characters
    TLink allLink, pendingLink;

protected:
    bool AreRead(std::span<const u32> files);     // models that it can be put together from at once
    MissingFiles m_missing{[this](u32) { QueueUpdate(); }};     // what an update lacks
    ItemInfo m_slots[COMPOSITE_SLOTS] = {};       // what each slot shows
    u32      m_items[COMPOSITE_SLOTS] = {};       // what was put there
    u32      m_overrides[COMPOSITE_SLOTS] = {};   // the pieces of costumes that are shown instead

private:
    bool UpdateOverride(u32 slot, u32 itemModel);
    void TakeCostumeColor(u32 slot);
    void ReapplyBelowCostume(u32 slot);
    void Assign(u32 slot, bool on);
    void Relink(u32 place);
    void TintLinked(HModel linked, const ItemInfo& slot) const;

    struct Link {
        HandlePtr<HModel> model;
        u32  slot = COMPOSITE_SLOTS;              // whose item it is
        bool isDirty = false;
    } m_links[COMPOSITE_LINKS];
    bool m_isNew = true;                          // no frame has passed since it was made
    std::vector<u32> m_pieces;                    // that it is to be made of, while some of them are still being read
    std::vector<MdlRef<ModelGeometry>> m_held;
};

CIComposite* CompositeGet(HComposite composite);
HComposite CompositeWrap(CIComposite* composite);
std::vector<u32> CompositeAgentPieces(u32 agent, u32 definition);          // model files
