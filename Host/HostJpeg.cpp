/*
 * Compresses 32-bit pixels to JPEG with libjpeg, which calls back into the functions here.
 * Compressed bytes collect in a fixed buffer inside the destination manager and go to the caller's
 * function whenever it fills and once at the end. A libjpeg error jumps back into the encoder,
 * which then returns false, though some output may already have been delivered.
 */
#include "Host/HostJpeg.h"

#include <cstdio>
#include <jpeglib.h>

#include <csetjmp>

namespace {

struct Output {
    jpeg_destination_mgr manager;         // must be first: the library passes a pointer to it
    HostWrite            write;
    void*                user;
    u8                   buffer[16384];

    void Start() {
        manager.next_output_byte = buffer;
        manager.free_in_buffer = sizeof(buffer);
    }
};

struct Failure {
    jpeg_error_mgr manager;
    std::jmp_buf   returnPoint;
};

void OnBegin(j_compress_ptr jpeg) {
    reinterpret_cast<Output*>(jpeg->dest)->Start();
}

// The whole buffer is full here, whatever free_in_buffer says. A file of 40,000 bytes takes this
// path twice, leaving 7,232 bytes for OnEnd.
boolean OnBufferFull(j_compress_ptr jpeg) {
    auto* output = reinterpret_cast<Output*>(jpeg->dest);
    output->write(output->user, output->buffer, sizeof(output->buffer));
    output->Start();
    return TRUE;
}

void OnEnd(j_compress_ptr jpeg) {
    auto* output = reinterpret_cast<Output*>(jpeg->dest);
    output->write(output->user, output->buffer, u32(sizeof(output->buffer) - output->manager.free_in_buffer));
}

// Must not return, because libjpeg can't continue after an error.
[[noreturn]] void OnError(j_common_ptr jpeg) {
    std::longjmp(reinterpret_cast<Failure*>(jpeg->err)->returnPoint, 1);
}

void OnMessage(j_common_ptr) {}

}  // namespace

bool HostJpegEncode(const u8* pixels, u32 width, u32 height, u32 pitch, u32 quality, HostWrite write, void* user) {
    if (!width || !height || width > JPEG_MAX_DIMENSION || height > JPEG_MAX_DIMENSION)
        return false;
    // Zeroed so that jpeg_destroy_compress also works if jpeg_create_compress fails.
    jpeg_compress_struct jpeg = {};
    Failure failure = {};
    jpeg.err = jpeg_std_error(&failure.manager);
    failure.manager.error_exit = OnError;
    failure.manager.output_message = OnMessage;
    if (setjmp(failure.returnPoint)) {
        jpeg_destroy_compress(&jpeg);
        return false;
    }
    jpeg_create_compress(&jpeg);
    Output output = {{nullptr, 0, OnBegin, OnBufferFull, OnEnd}, write, user, {}};
    jpeg.dest = &output.manager;
    jpeg.image_width = width;
    jpeg.image_height = height;
    jpeg.input_components = 4;
    jpeg.in_color_space = JCS_EXT_BGRX;
    jpeg_set_defaults(&jpeg);             // colour at half resolution in both directions
    // Must follow jpeg_set_defaults, which resets the quality. TRUE limits quantization values to
    // 255, as baseline requires.
    jpeg_set_quality(&jpeg, int(quality), TRUE);
    jpeg_start_compress(&jpeg, TRUE);
    while (jpeg.next_scanline < height) {
        // Computed as size_t, since the offset in a large image can exceed 32 bits.
        JSAMPROW row = const_cast<u8*>(pixels + size_t(jpeg.next_scanline) * pitch);
        jpeg_write_scanlines(&jpeg, &row, 1);
    }
    jpeg_finish_compress(&jpeg);
    jpeg_destroy_compress(&jpeg);
    return true;
}
