/*
 * Two controls that each draw one image as a quad: one from a material, the other from a cell of
 * an image list. TCtlInstance creates the object with its frame and passes messages to OnMessage.
 * A setter stores the new image and invalidates the image layer; the quad is only added when the
 * frame rebuilds that layer and sends FRAME_MSG_CONTENT_BUILT. Setting another image or list also
 * calls FrameUpdateSize, because FRAME_MSG_MEASURE answers from the stored data.
 */
#include "Engine/Controls/CtlImg.h"

#include "Engine/Controls/CtlInstance.h"
#include "Engine/Frame/FrInput.h"
#include "Engine/Graphics/GrModel.h"
#include "Engine/Graphics/GrTrans.h"

namespace {

constexpr u32 IMAGE_LAYER = 4;

class CtlImg {
public:
    explicit CtlImg(const FrameMsg& msg) : m_frame(msg.frame) {}

    intptr_t OnMessage(const FrameMsg& msg, FrameArg a, FrameArg b) {
        switch (msg.message) {
        case FRAME_MSG_CREATE:
            FrameSetMouseFlags(m_frame, 0, ~0u);        // the mouse goes through the image to the frame behind it
            // The create parameter is a pointer inside a FrameArg. If it is null, the control
            // starts without a material and with a size of 0 by 0.
            if (const auto* image = a.Ref<FrameArg>().Ptr<CtlImage>())
                Set(*image);
            break;
        case FRAME_MSG_MEASURE: *a.Ref<FrameMeasureMsg>().size = {m_image.width, m_image.height}; return 0;
        case FRAME_MSG_CONTENT_BUILT:
            if (a.Ref<FrameContentMsg>().layers & 1u << IMAGE_LAYER && m_material)
                Draw(a.Ref<FrameContentMsg>().client);
            break;
        // Without an argument, a default CtlImage drops the material and sets the size to 0 by 0.
        // The transforms stay, and apply to the next image.
        case CTL_IMG_SET: Set(a ? a.Ref<CtlImage>() : CtlImage{}); return 0;
        case CTL_IMG_SET_TRANSFORMS: {
            const auto& transforms = a.Ref<CtlImageTransforms>();
            // Copies the array, so the sender needn't keep its own. The size doesn't depend on the
            // transforms, so only the layer is invalidated.
            m_transforms.assign(transforms.transforms, transforms.transforms + transforms.count);
            FrameInvalidateLayers(m_frame, 1u << IMAGE_LAYER);
            return 0;
        }
        }
        return FrameDefaultProc(msg, a, b);
    }

private:
    void Set(const CtlImage& image) {
        m_image = image;
        // Draw uses this handle. m_image.material remains the caller's, who may have closed it by
        // then.
        m_material.reset(image.material ? HandleDuplicate(image.material) : nullptr);
        FrameInvalidateLayers(m_frame, 1u << IMAGE_LAYER);
        FrameUpdateSize(m_frame);
    }

    void Draw(const FrameRect& rect) const {
        HGrModel model = nullptr;
        FrameAddImageQuad(m_frame, rect, m_material.get(), m_image.extent, m_image.origin, IMAGE_LAYER, &model);
        const HandlePtr<HGrModel> modelOwner(model);
        for (const CtlImageTransform& transform : m_transforms) {
            // The scope is opened anew for each transform, so that one slot's matrix isn't
            // multiplied into the next.
            const GrTransScope texture(GR_TRANS_TEXTURE);
            GrTransMultiply(GR_TRANS_TEXTURE, transform.rows[0], transform.rows[1], transform.rows[2]);
            GrModelSetTexTransform(model, transform.slot);
        }
    }

    HFrame                 m_frame;
    CtlImage               m_image;
    HandlePtr<HGrMaterial> m_material;
    std::vector<CtlImageTransform> m_transforms;
};

class CtlImageList {
public:
    explicit CtlImageList(const FrameMsg& msg) : m_frame(msg.frame) {}

    intptr_t OnMessage(const FrameMsg& msg, FrameArg a, FrameArg b) {
        switch (msg.message) {
        case FRAME_MSG_CREATE:
            FrameSetMouseFlags(m_frame, 0, ~0u);
            if (const auto* cell = a.Ref<FrameArg>().Ptr<CtlImageCell>())
                Set(*cell);
            break;
        case FRAME_MSG_MEASURE:
            if (m_list)
                *a.Ref<FrameMeasureMsg>().size = FrameImageListGetCellSize(m_list.get());
            return 0;
        case FRAME_MSG_CONTENT_BUILT: {
            const auto& content = a.Ref<FrameContentMsg>();
            const bool isImageLayerBuilt = content.layers & 1u << IMAGE_LAYER;
            // Cell ~0u draws nothing, but the control still measures as large as a cell of its
            // list.
            const bool hasImage = m_list && m_cell != ~0u;
            if (isImageLayerBuilt && hasImage)
                FrameAddImageListQuad(m_frame, content.client, m_list.get(), m_cell, IMAGE_LAYER);
            break;
        }
        case CTL_IMAGE_LIST_GET: b.Ref<CtlImageCell>() = {m_list.get(), m_cell}; return 0;
        case CTL_IMAGE_LIST_SET_CELL:
            // The size comes from the list and not from the cell, so another cell only needs a
            // redraw.
            m_cell = a.U32();
            FrameInvalidateLayers(m_frame, 1u << IMAGE_LAYER);
            return 0;
        case CTL_IMAGE_LIST_SET: Set(a.Ref<CtlImageCell>()); return 0;
        }
        return FrameDefaultProc(msg, a, b);
    }

private:
    void Set(const CtlImageCell& cell) {
        m_list.reset(cell.list ? HandleDuplicate(cell.list) : nullptr);
        m_cell = cell.cell;
        FrameInvalidateLayers(m_frame, 1u << IMAGE_LAYER);
        FrameUpdateSize(m_frame);
    }

    HFrame                     m_frame;
    HandlePtr<HFrameImageList> m_list;
    u32                        m_cell = ~0u;
};

} // namespace

intptr_t CtlImgProc(const FrameMsg& msg, FrameArg a, FrameArg b) { return TCtlInstance<CtlImg>::Proc(msg, a, b); }
intptr_t CtlImageListProc(const FrameMsg& msg, FrameArg a, FrameArg b) {
    return TCtlInstance<CtlImageList>::Proc(msg, a, b);
}
