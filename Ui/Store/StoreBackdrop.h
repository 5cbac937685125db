#pragma once
#include "Base/rtl/SmoothedValue.h"
#include "Engine/Frame/Frame.h"
#include "Engine/Model/MdlApi.h"
#include "Ui/Store/StoreFiles.h"

// The background of the store's pages: a colour and transparent scenery, which change with the page and the selected
// entry.
class StoreBackdrop {
public:
    struct Style {
        u32  model;
        Vec3 color;                               // red, green and blue, from 0 to 255
    };

    StoreBackdrop();
    ~StoreBackdrop();

    void SetStyle(const Style& pageStyle, u32 entry);    // some entries have their own style and music
    void Draw(HFrame frame, f32 seconds);

private:
    void DrawModel(u32 i, f32 seconds);

    HandlePtr<HModel>   m_models[STORE_MODEL_COUNT];
    SmoothedValue<f32>  m_weights[STORE_MODEL_COUNT];
    SmoothedValue<Vec3> m_color = {1};
};
