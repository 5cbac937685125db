/*
 * Checks the engine's image file readers and writers against an independent program, the convert
 * command, and against themselves. Reference pixels are converted to a format, saved to memory,
 * and then decoded either by convert or by the engine's own loader. In the other direction,
 * convert writes the files and the engine loads them. Results are compared through RefImage, which
 * decodes pixels without the engine's converters. The convert command must be installed, or the
 * tests that use it fail.
 */
#include "Base/rtl/Array.h"
#include "Base/rtl/Log.h"
#include "Engine/Graphics/GrImage.h"
#include "Engine/Image/ImgDds.h"
#include "Tests/Engine/Image/ImgReference.h"
#include "Tests/Host/HostTest.h"
#include "Tests/Host/TestFolder.h"

#include <gtest/gtest.h>

#include <cmath>
#include <cstdlib>
#include <filesystem>
#include <fstream>

namespace {

// An image that was read from the contents of a file.
struct LoadedImage {
    // Pointers to the levels, starting with level 0. The destructor frees them, so a LoadedImage
    // must not be copied.
    ImgMipChain chain = nullptr;
    u32*        palette = nullptr;
    ImgFormat   format = IMG_NONE;
    ImgSize     size;
    u32         levels = 0;

    // Doesn't report a failed load itself. GetLevel dereferences chain, which starts as null, so
    // tests must assert the format before they call it.
    explicit LoadedImage(const std::vector<u8>& file) {
        GrImageLoadMemory(file.size(), file.data(), &chain, &palette, &format, &size, &levels);
    }
    ~LoadedImage() { GrImageFree(chain); }

    RefImage GetLevel(u32 level = 0) const {
        RefImage image(format, ImgCalcLevelSize(size, level), palette);
        // The constructor of RefImage has already sized the bytes for this format and level size,
        // so that size decides how much is copied.
        image.bytes.assign(chain[level], chain[level] + image.bytes.size());
        return image;
    }
};

// A file that can't be opened gives an empty vector.
std::vector<u8> ReadFile(const std::string& name) {
    std::ifstream in(name, std::ios::binary);
    return {std::istreambuf_iterator<char>(in), {}};
}

void WriteFile(const std::string& name, std::span<const u8> data) {
    // The temporary stream is destroyed at the end of this statement. That flushes and closes the
    // file before another program is started to read it.
    std::ofstream(name, std::ios::binary)
        .write(reinterpret_cast<const char*>(data.data()), std::streamsize(data.size()));
}

// Saves a single level. An empty result means that the engine refused the type or format, and the
// round-trip test relies on that.
std::vector<u8> Save(const char* type, const RefImage& image) {
    TArray<u8> file;
    const u8* level = image.bytes.data();
    if (!GrImageSaveMemory(file, type, &level, image.palette, image.format, image.size, 1))
        return {};
    return {file.begin(), file.end()};
}

// Returns the mean difference of the channels. With alpha, the colours of transparent pixels don't count.
f64 GetDifference(const RefImage& a, const RefImage& b, bool withAlpha) {
    f64 sum = 0;
    for (u32 y = 0; y < a.size.height; ++y) {
        for (u32 x = 0; x < a.size.width; ++x) {
            const RefColor colorA = a.Get(x, y);
            const RefColor colorB = b.Get(x, y);
            // Only the alpha of the first image decides whether colours count, so the reference
            // has to be passed as a.
            if (!withAlpha || colorA.alpha > 0)
                sum += std::abs(colorA.red - colorB.red) + std::abs(colorA.green - colorB.green) +
                       std::abs(colorA.blue - colorB.blue);
            if (withAlpha)
                sum += std::abs(colorA.alpha - colorB.alpha);
        }
    }
    // Pixels that were skipped still count in the divisor. In a 24 x 13 image, one channel that is
    // off by 255 gives 255 / 312 / 3 = 0.27, so a limit of 0 demands equal pixels.
    return sum / a.size.width / a.size.height / (withAlpha ? 4 : 3);
}

// Converts with the engine. The addresses of the two pixel pointers serve as level arrays with one
// entry. Only IMG_P_8 gets a palette.
RefImage Convert(const RefImage& source, ImgFormat format) {
    RefImage target(format, source.size, format == IMG_P_8 ? RefPalette().data() : nullptr);
    const u8* from = source.bytes.data();
    u8* to = target.bytes.data();
    GrImageBlt(&to, target.palette, format, &from, source.palette, source.format, source.size, 1, 0);
    return target;
}

// Reads and writes image files with another program. It exchanges plain pixels with us: blue, green, red, alpha.
class OtherProgram {
public:
    // The process id keeps test programs that run at the same time from overwriting each other's
    // files.
    OtherProgram() : m_folder(testing::TempDir() + "images." + std::to_string(getpid()) + "/") {
        std::system(("mkdir -p " + m_folder).c_str());
    }
    ~OtherProgram() { std::system(("rm -r " + m_folder).c_str()); }

    // The image must be IMG_ARGB_8888, whose bytes have the order that bgra expects. Raw pixels
    // have no header, so size and depth must be given before the input. If convert fails, the
    // result is empty and the caller's check of the loaded format reports it.
    std::vector<u8> Write(const RefImage& image, const std::string& options, const std::string& type) const {
        WriteFile(m_folder + "in", image.bytes);
        const std::string size = std::to_string(image.size.width) + "x" + std::to_string(image.size.height);
        if (!Run("-size " + size + " -depth 8 bgra:" + m_folder + "in " + options + " " + type + ":" + m_folder +
                 "out"))
            return {};
        return ReadFile(m_folder + "out");
    }

    // If convert fails, the returned image is still all zeros, which the caller's limit on the
    // difference rejects.
    RefImage Read(std::span<const u8> file, const std::string& type, const ImgSize& size) const {
        RefImage image(IMG_ARGB_8888, size);
        WriteFile(m_folder + "in", file);
        // The [0] selects the first picture if the file holds several, such as smaller levels.
        // With -auto-orient, a picture that is stored bottom up comes out upright.
        if (!Run(type + ":" + m_folder + "in[0] -auto-orient -depth 8 bgra:" + m_folder + "out"))
            return image;
        const std::vector<u8> pixels = ReadFile(m_folder + "out");
        EXPECT_EQ(pixels.size(), image.bytes.size());
        // Pixels of another size are dropped, because RefImage::Get computes offsets from the
        // image size and would read past a shorter buffer.
        if (pixels.size() == image.bytes.size())
            image.bytes = pixels;
        return image;
    }

private:
    static bool Run(const std::string& arguments) { return std::system(("convert " + arguments).c_str()) == 0; }

    std::string m_folder;
};

}  // namespace

TEST(ImgFile, ReadsFilesWrittenByOtherPrograms) {
    const OtherProgram program;
    const RefImage original = RefTestImage({24, 13});
    const struct {
        const char* type;
        // The pair "-flip -orient BottomLeft" reverses the rows and also marks them as reversed.
        // The picture is unchanged if the reader honours the mark, and upside down if it doesn't.
        const char* options;
        // The format that the loader must report. It has to keep the format of the file instead of
        // converting everything to one.
        ImgFormat   format;
        f64         difference;  // the maximum, because some formats lose detail
        bool        hasAlpha = false;
    } cases[] = {
        {"tga", "-orient TopLeft -alpha off -compress none", IMG_RGB_888, 0},
        {"tga", "-flip -orient BottomLeft -alpha off -compress RLE", IMG_RGB_888, 0},
        {"tga", "-flip -orient BottomLeft -compress none", IMG_ARGB_8888, 0, true},
        {"tga", "-orient TopLeft -compress RLE", IMG_ARGB_8888, 0, true},
        {"tga", "-orient TopLeft -alpha off -type Palette -colors 60", IMG_P_8, 9},
        {"bmp", "-alpha off", IMG_RGB_888, 0},
        {"bmp3", "-alpha off", IMG_RGB_888, 0},
        {"bmp", "", IMG_ARGB_8888, 0, true},
        {"bmp3", "-alpha off -type Palette -colors 60 -compress none", IMG_P_8, 9},
        {"bmp3", "-alpha off -type Palette -colors 60 -compress RLE", IMG_P_8, 9},
        {"pcx", "-alpha off -type TrueColor", IMG_RGB_888, 0},
        {"pcx", "-alpha off -type Palette -colors 60", IMG_P_8, 9},
        {"psd", "-alpha off -compress none", IMG_RGB_888, 0},
        {"psd", "-alpha off -compress RLE", IMG_RGB_888, 0},
        {"dds", "-alpha off -define dds:compression=none -define dds:mipmaps=0", IMG_RGB_888, 0},
        {"dds", "-define dds:compression=none -define dds:mipmaps=0", IMG_ARGB_8888, 0, true},
        {"dds", "-alpha off -define dds:compression=dxt1 -define dds:mipmaps=0", IMG_DXT1, 7},
        {"dds", "-define dds:compression=dxt5 -define dds:mipmaps=0", IMG_DXT5, 6, true},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(std::string(c.type) + " " + c.options);
        const LoadedImage image(program.Write(original, c.options, c.type));
        ASSERT_EQ(image.format, c.format);
        ASSERT_EQ(image.size, original.size);
        EXPECT_LE(GetDifference(original, image.GetLevel(), c.hasAlpha), c.difference);
    }
}

TEST(ImgFile, OtherProgramsCanReadWrittenFiles) {
    const OtherProgram program;
    const RefImage original = RefTestImage({24, 13});
    const struct {
        const char* type;
        ImgFormat   format;
        // The name that convert knows the file type by, if it differs from ours: the engine's
        // "rle" files are read as BMP.
        const char* readAs = nullptr;
    } cases[] = {
        {"tga", IMG_ARGB_8888}, {"tga", IMG_RGB_888}, {"tga", IMG_L_8},  {"tga", IMG_P_8},
        {"psd", IMG_RGB_888},   {"psd", IMG_L_8},     {"dcx", IMG_RGB_888}, {"pcx", IMG_RGB_888},
        {"pcx", IMG_P_8},       {"pcx", IMG_L_8},
        {"bmp", IMG_XRGB_8888}, {"bmp", IMG_RGB_888}, {"bmp", IMG_RGB_565}, {"bmp", IMG_RGB_555}, {"bmp", IMG_P_8},
        {"rle", IMG_P_8, "bmp"}, {"rle", IMG_RGB_888, "bmp"},
        {"dds", IMG_ARGB_8888}, {"dds", IMG_RGB_888}, {"dds", IMG_RGB_565}, {"dds", IMG_DXT1}, {"dds", IMG_DXT3},
        {"dds", IMG_DXT5},
        {"jpg", IMG_XRGB_8888},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(std::string(c.type) + " of format " + std::to_string(c.format));
        const RefImage image = Convert(original, c.format);
        const std::vector<u8> file = Save(c.type, image);
        ASSERT_FALSE(file.empty());
        // The result is compared with the converted image and not with the original, so detail
        // that the format itself can't hold doesn't count as a difference.
        const RefImage read = program.Read(file, c.readAs ? c.readAs : c.type, original.size);
        // For the other formats only the colours are compared. With IMG_DXT1, the colours of
        // transparent pixels must be ignored, since decoders may choose them differently.
        const bool hasAlpha = c.format == IMG_ARGB_8888 || c.format == IMG_DXT1;
        // JPEG is lossy and gets a wider limit. For the rest, 1 leaves room for different rounding
        // when few bits are widened to 8.
        EXPECT_LE(GetDifference(image, read, hasAlpha), std::string(c.type) == "jpg" ? 12 : 1);
    }
}

// Tries each type with every format: the listed ones must come back unchanged, and the others must
// be refused, except IMG_R_32F.
TEST(ImgFile, EveryFileTypeRoundTripsItsFormats) {
    const RefImage original = RefTestImage({24, 13});
    const struct {
        const char*            type;
        std::vector<ImgFormat> formats;
    } cases[] = {
        {"tga", {IMG_ARGB_8888, IMG_ARGB_1555, IMG_RGB_888, IMG_RGB_555, IMG_L_8, IMG_A_8, IMG_P_8}},
        {"psd", {IMG_ARGB_8888, IMG_RGB_888, IMG_L_8, IMG_P_8}},
        {"pcx", {IMG_RGB_888, IMG_L_8, IMG_P_8}},
        {"dcx", {IMG_RGB_888, IMG_L_8, IMG_P_8}},
        {"bmp", {IMG_XRGB_8888, IMG_RGB_888, IMG_RGB_565, IMG_RGB_555, IMG_P_8}},
        {"rle", {IMG_XRGB_8888, IMG_RGB_888, IMG_RGB_565, IMG_RGB_555, IMG_P_8}},
        {"dds", {IMG_ARGB_8888, IMG_XRGB_8888, IMG_ARGB_4444, IMG_ARGB_1555, IMG_RGB_888, IMG_RGB_565, IMG_RGB_555,
                 IMG_AL_88, IMG_AL_44, IMG_AL_8, IMG_L_8, IMG_A_8, IMG_VU_88, IMG_DXT1, IMG_DXT2, IMG_DXT3, IMG_DXT4,
                 IMG_DXT5, IMG_DXTA, IMG_DXTL, IMG_DXTN}},
    };
    for (const auto& c : cases) {
        for (u32 i = 0; i < IMG_FORMAT_COUNT; ++i) {
            const ImgFormat format = ImgFormat(i);
            SCOPED_TRACE(std::string(c.type) + " of format " + std::to_string(i));
            // IMG_R_32F is in no list and is never saved here, so its image is only a placeholder
            // that avoids a conversion to it.
            const RefImage image = Convert(original, format == IMG_R_32F ? IMG_ARGB_8888 : format);
            if (std::find(c.formats.begin(), c.formats.end(), format) == c.formats.end()) {
                // The client can't read this format from such files, but it can write it for other programs.
                if (format != IMG_R_32F) {
                    EXPECT_TRUE(Save(c.type, image).empty());
                }
                continue;
            }
            const LoadedImage read(Save(c.type, image));
            ASSERT_EQ(read.format, format);
            ASSERT_EQ(read.size, original.size);
            // Equal bytes can be demanded even of compressed formats, because the image was
            // already in the format before it was saved.
            EXPECT_EQ(read.GetLevel().bytes, image.bytes);
            if (format == IMG_P_8) {
                // Stops before entry 255, which RefPalette leaves at 0, while all the entries
                // before it are opaque.
                for (u32 color = 0; color < 255; ++color)
                    EXPECT_EQ(read.palette[color], RefPalette()[color]);
            }
        }
    }
}

// A screenshot must not crash the client.
TEST(ImgFile, FailsCleanlyIfDiskIsFull) {
    const TestFolder folder;
    const RefImage image(IMG_XRGB_8888, {8, 8});
    const u8* level = image.bytes.data();
    const std::u16string path = folder.Path(u"picture.jpg");
    // Until the flag is reset, use EXPECT and not ASSERT. A failed ASSERT would leave the test at
    // once, and later tests would run with a full disk.
    HostTestDiskFull(true);
    EXPECT_FALSE(GrImageSaveFile(path.c_str(), &level, nullptr, IMG_XRGB_8888, {8, 8}, 1));
    HostTestDiskFull(false);
    // A failed save must not leave a partial file behind. Saving to the same path then shows that
    // the failure doesn't block a later attempt.
    EXPECT_TRUE(std::filesystem::is_empty(folder.native));
    EXPECT_TRUE(GrImageSaveFile(path.c_str(), &level, nullptr, IMG_XRGB_8888, {8, 8}, 1));
    EXPECT_GT(folder.Read("picture.jpg").size(), 100u);
}
