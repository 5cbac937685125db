#pragma once
#include "Engine/Model/CpsApi.h"
#include "Base/rtl/List.h"
#include "Engine/Model/MdlData.h"
#include "Game/Const/ConstColor.h"
#include "Item/ItCli.h"

// A model and the items in its slots. Items with a model file of their own, such as weapons, are attached to the model
// at one of four locations. Only composite characters (CpsPlayer.h) can wear components, and the costumes that replace
// them.

constexpr u32 COMPOSITE_LINKS = 4;
constexpr u32 COMPOSITE_ITEM_FROM_COSTUME = ITEM_IS_DYED | ITEM_COMPOSITE | 0x2;      // flags of what a costume shows

class CIComposite : public CRefObject {
public:
    CIComposite();
    ~CIComposite() override;

    void SetSlotItem(u32 slot, u32 item, u32 color);
    void OnItemChanged(u32 item);
    u32  GetItem(u32 slot) const { return m_itemIds[slot]; }
    HModel GetSlotModel(u32 slot) const;          // a new handle, or null
    void SetAgentGeometry(u32 agent);
    void QueueUpdate();
    // Updates the composites that have changed. If `first` is one of them, it is updated before the others.
    static void ProcessPending(CIComposite* first);
    static void NotifyItemChanged(u32 item);

    virtual u32  GetItemClassFlags(u32 slot) const;
    virtual void ApplySlot(u32 slot);
    virtual void RefreshSlot(u32 slot);
    virtual void RemoveItem(u32 slot);            // called while the slot still has the item
    virtual void Update();
    virtual bool AcceptLinkedModel(HModel linked) const { return true; }
    virtual u32  GetProfession() const;
    virtual bool IsAssembled() const { return false; }          // if so, its first update takes long

    HandlePtr<HModel> model;
    u32   definition = 0;                         // of a creature; 0 for others
    TLink allLink, pendingLink;

protected:
    // Loads part files in the background. While these files or the model itself are loading, returns false and queues
    // another update.
    bool LoadPartFiles(std::span<const u32> files);
    MissingFiles m_missing{[this](u32) { QueueUpdate(); }};     // files that the last update needed
    ItemInfo m_shownItems[COMPOSITE_SLOTS] = {};                // what each slot shows
    u32      m_itemIds[COMPOSITE_SLOTS] = {};                   // the item that is in the slot
    u32      m_costumeComponents[COMPOSITE_SLOTS] = {};         // the component of a costume that is shown instead

private:
    u32  FindCostumeComponent(u32 slot, u32 itemModel) const;
    ItemInfo GetShownItem(u32 slot, u32 item, u32 color) const;
    void UpdateSlotColor(u32 slot, const ItemInfo& shown);
    void ClearSlot(u32 slot, bool hadCostume);
    void ReplaceItem(u32 slot, u32 item, const ItemInfo& shown);
    void CopyCostumeColor(u32 coveredSlot, ItemInfo& shown) const;
    void ReapplyCoveredSlots(u32 costumeSlot);
    void RefreshCoveredSlots(u32 costumeSlot);
    void RefreshCoveredSlot(u32 coveredSlot);

    static constexpr u32 NO_SLOT = COMPOSITE_SLOTS;
    struct Link {                                 // a location of the model, and the item that is attached there
        HandlePtr<HModel> model;
        u32  slot = NO_SLOT;                      // the item's slot
        bool isDirty = false;
    } m_links[COMPOSITE_LINKS];
    void AssignLink(Link& link, u32 slot);
    void UpdateLink(u32 linkIndex);
    void TintLinkedModel(HModel linked, const ItemInfo& item) const;

    bool m_isNew = true;                          // created since the last frame
    std::vector<u32> m_pendingParts;              // part files that replace the current ones once all are loaded
    std::vector<MdlRef<ModelGeometry>> m_loadingParts;          // keeps files in the cache while others are loading
};

CIComposite* CompositeGet(HComposite composite);
HComposite CompositeWrap(CIComposite* composite);
std::vector<u32> CompositeGetAgentParts(u32 agent, u32 definition);                   // model files
