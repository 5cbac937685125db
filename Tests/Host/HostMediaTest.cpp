/*
 * Checks text drawing, JPEG encoding and MP3 decoding against results that are known without the
 * code under test. The font test restricts fontconfig to chosen fonts, so that widths and pixels
 * are fixed numbers. The JPEG test decodes the encoder's output with libjpeg and compares it with
 * a generated picture, and the MP3 test measures single frequencies in the decoded samples.
 */
#include "Host/HostFont.h"
#include "Host/HostJpeg.h"
#include "Host/HostMp3.h"
#include "Tests/Host/Mp3Tones.h"
#include "Tests/Host/TestFolder.h"

#include <gtest/gtest.h>

#include <cmath>
#include <cstdio>
#include <fontconfig/fontconfig.h>
#include <jpeglib.h>
#include <numbers>
#include <span>

namespace {

// Makes these the only installed fonts, so that the width and pixels of text are known.
void InstallOnlyFonts(const TestFolder& folder, std::initializer_list<const char*> fileNames) {
    // An existing folder is no error here, so a second call with the same test folder adds its
    // fonts to those of the first.
    std::filesystem::create_directory(folder.native + "/fonts");
    for (const char* name : fileNames)
        std::filesystem::copy("/usr/share/fonts/truetype/dejavu/" + std::string(name), folder.native + "/fonts");
    folder.Write("fonts.conf", "<?xml version='1.0'?><fontconfig><dir>" + folder.native + "/fonts</dir><cachedir>" +
                                   folder.native + "/cache</cachedir></fontconfig>");
    setenv("FONTCONFIG_FILE", (folder.native + "/fonts.conf").c_str(), 1);
    // Fontconfig keeps its configuration once loaded. Without this call, the fonts of an earlier
    // InstallOnlyFonts would stay in use.
    FcInitReinitialize();
}

// Returns the amplitude of one frequency in a sound.
f64 MeasureLevel(const std::vector<s16>& samples, f64 rate, f64 frequency) {
    // Correlates the sound with a cosine and a sine, like one term of a Fourier transform. Using
    // both makes the result independent of the phase in which the tone begins.
    f64 real = 0, imaginary = 0;
    for (size_t i = 0; i < samples.size(); ++i) {
        f64 angle = 2 * std::numbers::pi * frequency * f64(i) / rate;
        real += samples[i] * std::cos(angle);
        imaginary += samples[i] * std::sin(angle);
    }
    // Over n samples, a tone of amplitude A adds up to about A * n / 2, so the factor 2 / n gives
    // A again. The samples must not be empty.
    return 2 * std::sqrt(real * real + imaginary * imaginary) / f64(samples.size());
}

}  // namespace

TEST(HostFont, MeasuresAndDrawsText) {
    TestFolder folder;
    InstallOnlyFonts(folder, {});
    struct Deleter { void operator()(HostFont* font) { HostFontDestroy(font); } };
    using Font = std::unique_ptr<HostFont, Deleter>;
    Font emptyFont(HostFontCreate(nullptr, 20, false, false));
    EXPECT_EQ(HostFontWidth(emptyFont.get(), u"abc", 3), 0u);

    InstallOnlyFonts(folder, {"DejaVuSansMono.ttf"});
    Font underlined(HostFontCreate(nullptr, 20, false, true));
    Font monospaced(HostFontCreate("Courier New", -20, false, false));
    // A positive height is that of the whole line, so 20 stays 20. A negative one is the size of
    // the characters alone, so -20 gives a taller line of 24 pixels.
    EXPECT_EQ(HostFontHeight(underlined.get()), 20u);
    EXPECT_EQ(HostFontHeight(monospaced.get()), 24u);
    // Each character is 0.602 x 20 pixels wide. A surrogate pair is one character.
    EXPECT_EQ(HostFontWidth(monospaced.get(), u"iW\U0001D7F6", 4), 36u);
    // The result counts UTF-16 units, not characters: 35 pixels hold "iW", and 36 also hold the
    // surrogate pair, which makes 4 units. A pair is never split.
    EXPECT_EQ(HostFontFit(monospaced.get(), u"iW\U0001D7F6x", 5, 35), 2u);
    EXPECT_EQ(HostFontFit(monospaced.get(), u"iW\U0001D7F6x", 5, 36), 4u);

    // The character "full block" fills its whole cell. Only the part inside the clip rectangle is drawn over the image.
    // On a scaled desktop, a unit has several pixels.
    std::vector<u8> pixels(40 * 30 * 3);
    HostSurface surface = {pixels.data(), 40, 30, 120, 3};
    // Both clip rectangles lie inside the cell, which covers about 4 to 16 units across and 2 to
    // 26 down, so every pixel in them must be filled.
    const struct { f64 scale; HostRect clip; } cases[] = {{1, {5, 6, 12, 20}}, {2, {5, 3, 12, 10}}};
    for (const auto& c : cases) {
        std::ranges::fill(pixels, u8(9));
        surface.scale = c.scale;
        HostFontDraw(surface, monospaced.get(), 4, 2, &c.clip, 0x102030, u"\u2588", 1);
        for (u32 y = 0; y < 30; ++y) {
            for (u32 x = 0; x < 40; ++x) {
                // At scale 2, pixel 23 is column 11.5 and still inside the right edge of 12, but
                // pixel 24 is outside.
                const f64 column = x / c.scale, row = y / c.scale;
                const bool isInside =
                    column >= c.clip.left && column < c.clip.right && row >= c.clip.top && row < c.clip.bottom;
                const u8* pixel = &pixels[(y * 40 + x) * 3];
                // The surface stores blue first, so color 0x102030 puts 0x30 into byte 0 and 0x10
                // into byte 2. The 9 proves that a pixel wasn't touched.
                ASSERT_EQ(pixel[0], isInside ? 0x30 : 9) << x << ',' << y;
                ASSERT_EQ(pixel[2], isInside ? 0x10 : 9) << x << ',' << y;
            }
        }
    }
    surface.scale = 1;
    HostFontDraw(surface, monospaced.get(), -500, 100, nullptr, 0, u"outside", 7);

    std::fill(pixels.begin(), pixels.end(), 0);
    HostFontDraw(surface, underlined.get(), 0, 0, nullptr, 0xFFFFFF, u"  ", 2);
    // Spaces leave the first byte of a row at 0, so each row with 255 there belongs to the
    // underline, which must be one pixel thick.
    u32 lineRows = 0;
    for (u32 y = 0; y < 30; ++y)
        lineRows += pixels[y * 120] == 255;
    EXPECT_EQ(lineRows, 1u) << "spaces are underlined, too";
}

TEST(HostJpeg, EncodedImagesMatchTheOriginal) {
    // Neither size is a multiple of 16, so the blocks at the right and bottom edges are only
    // partly filled.
    constexpr u32 width = 123, height = 77;
    std::vector<u8> pixels(width * height * 4);
    for (u32 i = 0; i < width * height; ++i) {
        // The largest values are 122 * 2 = 244 and 76 * 3 = 228, so no gradient wraps around. A
        // jump would increase the loss of compression.
        pixels[i * 4] = u8(i % width * 2);
        pixels[i * 4 + 1] = u8(i / width * 3);
        pixels[i * 4 + 2] = u8(200 - i / width);
    }
    std::vector<u8> file;
    HostWrite write = [](void* user, const void* data, u32 size) {
        auto* output = static_cast<std::vector<u8>*>(user);
        output->insert(output->end(), static_cast<const u8*>(data), static_cast<const u8*>(data) + size);
    };
    ASSERT_TRUE(HostJpegEncode(pixels.data(), width, height, width * 4, 95, write, &file));

    jpeg_decompress_struct jpeg = {};
    jpeg_error_mgr errors;
    jpeg.err = jpeg_std_error(&errors);
    jpeg_create_decompress(&jpeg);
    jpeg_mem_src(&jpeg, file.data(), file.size());
    jpeg_read_header(&jpeg, TRUE);
    // Reading the header sets default output parameters, so the color order has to be chosen after
    // it and before decompression starts.
    jpeg.out_color_space = JCS_EXT_BGRX;
    jpeg_start_decompress(&jpeg);
    ASSERT_EQ(jpeg.output_width, width);
    ASSERT_EQ(jpeg.output_height, height);
    // A factor of 2 in both directions for brightness means that the color components are stored
    // at a lower resolution.
    EXPECT_EQ(jpeg.comp_info[0].h_samp_factor, 2);
    EXPECT_EQ(jpeg.comp_info[0].v_samp_factor, 2);
    std::vector<u8> decoded(pixels.size());
    while (jpeg.output_scanline < height) {
        JSAMPROW row = &decoded[size_t(jpeg.output_scanline) * width * 4];
        jpeg_read_scanlines(&jpeg, &row, 1);
    }
    jpeg_destroy_decompress(&jpeg);
    u64 totalDifference = 0;
    for (size_t i = 0; i < pixels.size(); ++i)
        totalDifference += i % 4 == 3 ? 0 : u64(std::abs(decoded[i] - pixels[i]));
    EXPECT_LT(f64(totalDifference) / (width * height * 3), 2.0);

    // libjpeg allows at most 65500 pixels per side. The sizes must be rejected before pixels are
    // read, because the buffer is smaller than a row of 65501 pixels.
    for (auto [badWidth, badHeight] : {std::pair(0u, 5u), std::pair(5u, 0u), std::pair(65501u, 1u)})
        EXPECT_FALSE(HostJpegEncode(pixels.data(), badWidth, badHeight, 0, 95, write, &file));
}

TEST(HostMp3, DecodesFrameByFrame) {
    struct { std::span<const u8> data; u32 rate, channels, frameCount; } cases[] = {
        {kMp3Tone44, 44100, 2, 6}, {kMp3Tone22, 22050, 1, 7}};
    for (const auto& c : cases) {
        u32 rate = 0, channels = 0;
        HostMp3* mp3 = HostMp3Open(c.data.data(), c.data.size(), rate, channels);
        ASSERT_NE(mp3, nullptr);
        EXPECT_EQ(rate, c.rate);
        EXPECT_EQ(channels, c.channels);
        // MPEG-1 rates start at 32000 and have 1152 samples per channel in a frame, lower rates
        // 576.
        const u32 frameSamples = (rate >= 32000 ? 1152 : 576) * channels;
        std::vector<s16> firstChannel, frame(frameSamples);
        EXPECT_EQ(HostMp3Next(mp3, frame.data(), frameSamples * 2 - 1), -1) << "the buffer is too small";
        u32 frameCount = 0;
        // Only 0 ends the loop. An error of -1 enters it and fails the size check.
        while (s32 bytes = HostMp3Next(mp3, frame.data(), frameSamples * 2)) {
            ASSERT_EQ(bytes, s32(frameSamples * 2));
            ++frameCount;
            for (u32 i = 0; i < frameSamples; i += channels)
                firstChannel.push_back(frame[i]);
        }
        EXPECT_EQ(HostMp3Next(mp3, frame.data(), frameSamples * 2), 0);
        HostMp3Close(mp3);
        EXPECT_EQ(frameCount, c.frameCount);
        // Uses the fourth and fifth frames, since the tone is distorted near its start and end. At
        // least five frames must have been decoded.
        std::vector<s16> middle(firstChannel.begin() + frameSamples / channels * 3,
                                firstChannel.begin() + frameSamples / channels * 5);
        EXPECT_NEAR(MeasureLevel(middle, rate, 1000), 16000, 1000);
        // A frequency that isn't in the tone must stay below a tenth of its level, which noise or
        // a wrong rate would exceed.
        EXPECT_LT(MeasureLevel(middle, rate, 1300), 1600);
    }
    u32 rate, channels;
    EXPECT_EQ(HostMp3Open("no sound in here", 16, rate, channels), nullptr);
    EXPECT_EQ(HostMp3Open(nullptr, 0, rate, channels), nullptr);
}
