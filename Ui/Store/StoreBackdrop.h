#pragma once
#include "Base/rtl/SmoothedValue.h"
#include "Engine/Frame/Frame.h"
#include "Engine/Model/MdlApi.h"
#include "Ui/Store/StoreFiles.h"

// Behind the pages of the store: a colour and faint scenery, which change with the page and the chosen entry.
class StoreBackdrop {
public:
    struct Look {
        u32  model;
        Vec3 color;                               // red, green, blue; to 255
    };

    StoreBackdrop();
    ~StoreBackdrop();

    void Aim(const Look& ofPage, u32 entry);      // some entries have a look and music of their own
    void Draw(HFrame frame, f32 seconds);

private:
    HandlePtr<HModel>   m_models[STORE_MODELS];
    SmoothedValue<f32>  m_weights[STORE_MODELS];
    SmoothedValue<Vec3> m_color = {1};
};
