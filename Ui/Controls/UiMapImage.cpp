/*
 * Shows a map's picture in front of a loading caption, both filling a frame that asks to be
 * square. Creation builds the children and then calls SetMap, which UI_MAP_IMAGE_SET also uses
 * later to exchange the picture; the caption itself isn't touched again.
 */
#include "Ui/Controls/UiMapImage.h"
#include "Base/Patcher/DnRequest.h"
#include "Engine/Controls/CtlImg.h"
#include "Engine/Controls/CtlText.h"
#include "Game/Const/ConstMission.h"
#include "Ui/UiCtlHelpers.h"
#include "Ui/UiMesh.h"
#include "Ui/UiSkin.h"

namespace {

enum : u32 { CHILD_IMAGE, CHILD_CAPTION };

// Map 0 means any map. For a number that isn't a map, the image is empty.
void SetMap(HFrame frame, u32 map) {
    // For numbers from MAP_COUNT on, this is sent without a material, which leaves the caption
    // uncovered.
    CtlImage image = {.width = 256, .height = 256};
    UiMaterial material;
    if (map < MAP_COUNT) {
        const u32 file = map ? ConstMissionGet(map).imageFile : UI_FILE_ANY_MAP;
        if (file)
            DnRequestFiles(1, &file, DN_HIGH);
        // A map without an image file gets a plain white area, unlike an invalid number.
        material = file ? UiMaterialFromFile(file) : UiMaterialFromColor(UI_WHITE);
        // The image only borrows the pointer; material owns it and has to live until the message
        // below has been sent.
        image.material = material.get();
    }
    FrameSendMessage(FrameGetChild(frame, CHILD_IMAGE), CTL_IMG_SET, &image);
}

// The caption is behind the image, so it is visible until the image is loaded.
void Create(const FrameMsg& msg, u32 map) {
    HFrame image = FrameCreate(msg.frame, FRAME_STYLE_FILL, CHILD_IMAGE, CtlImgProc);
    FrameSetPriority(image, 1);
    if (!(msg.style & UI_MAP_IMAGE_NO_BORDER))
        FrameAddProc(image, UiWindowFrameProc);
    if (!(msg.style & UI_MAP_IMAGE_NO_CAPTION)) {
        constexpr u32 textLoading = 691;
        constexpr GrColor color = 0xFFE6E6E6;
        HFrame caption = FrameCreate(msg.frame, FRAME_STYLE_FILL | UI_STYLE_CENTRED_LINE, CHILD_CAPTION, CtlTextProc,
                                     TextEncodeId(textLoading));
        FrameSetFont(caption, UI_FONT_HEADING);
        CtlTextSetColor(caption, color);
    }
    SetMap(msg.frame, map);
}

}  // namespace

intptr_t UiMapImageProc(const FrameMsg& msg, FrameArg a, FrameArg b) {
    switch (msg.message) {
    case FRAME_MSG_CREATE: Create(msg, a.Ref<FrameArg>().U32()); break;
    case FRAME_MSG_MEASURE: {
        const auto& measure = a.Ref<FrameMeasureMsg>();
        // With 300 x 200 units available, the result is 200 x 200.
        const f32 side = std::min(measure.width, measure.height);
        *measure.size = {side, side};
        return 0;
    }
    case UI_MAP_IMAGE_SET: SetMap(msg.frame, a.U32()); return 0;
    }
    return FrameDefaultProc(msg, a, b);
}
