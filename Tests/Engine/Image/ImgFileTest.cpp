#include "Base/rtl/Array.h"
#include "Base/rtl/Log.h"
#include "Engine/Graphics/GrImage.h"
#include "Engine/Image/ImgDds.h"
#include "Tests/Engine/Image/ImgReference.h"
#include "Tests/Host/HostTest.h"
#include "Tests/Host/TestFolder.h"

#include <cmath>
#include <cstdlib>
#include <filesystem>
#include <fstream>

namespace {

// An image in one level, in whatever format a file came in.
struct Loaded {
    ImgMipChain chain = nullptr;
    u32*        palette = nullptr;
    ImgFormat   format = IMG_NONE;
    ImgSize     size;
    u32         levels = 0;

    explicit Loaded(const std::vector<u8>& file) {
        GrImageLoadMemory(file.size(), file.data(), &chain, &palette, &format, &size, &levels);
    }
    ~Loaded() { GrImageFree(chain); }

    RefImage Level(u32 level = 0) const {
        RefImage image(format, ImgCalcLevelSize(size, level), palette);
        image.bytes.assign(chain[level], chain[level] + image.bytes.size());
        return image;
    }
};

std::vector<u8> ReadFile(const std::string& name) {
    std::ifstream in(name, std::ios::binary);
    return {std::istreambuf_iterator<char>(in), {}};
}

void WriteFile(const std::string& name, std::span<const u8> data) {
    std::ofstream(name, std::ios::binary)
        .write(reinterpret_cast<const char*>(data.data()), std::streamsize(data.size()));
}

std::vector<u8> Save(const char* type, const RefImage& image) {
    TArray<u8> out;
    const u8* level = image.bytes.data();
    if (!GrImageSaveMemory(out, type, &level, image.palette, image.format, image.size, 1))
        return {};
    return {out.begin(), out.end()};
}

// The mean difference of the channels, where the pixel can be seen.
f64 Difference(const RefImage& a, const RefImage& b, bool withAlpha) {
    f64 sum = 0;
    for (u32 y = 0; y < a.size.height; ++y) {
        for (u32 x = 0; x < a.size.width; ++x) {
            const RefColor p = a.Get(x, y);
            const RefColor q = b.Get(x, y);
            if (!withAlpha || p.alpha > 0)
                sum += std::abs(p.red - q.red) + std::abs(p.green - q.green) + std::abs(p.blue - q.blue);
            if (withAlpha)
                sum += std::abs(p.alpha - q.alpha);
        }
    }
    return sum / a.size.width / a.size.height / (withAlpha ? 4 : 3);
}

RefImage Convert(const RefImage& source, ImgFormat format) {
    RefImage target(format, source.size, format == IMG_P_8 ? RefPalette().data() : nullptr);
    const u8* from = source.bytes.data();
    u8* to = target.bytes.data();
    GrImageBlt(&to, target.palette, format, &from, source.palette, source.format, source.size, 1, 0);
    return target;
}

// The other program reads and writes plain pixels: blue, green, red, alpha.
class OtherProgram {
public:
    OtherProgram() : m_folder(testing::TempDir() + "images." + std::to_string(getpid()) + "/") {
        std::system(("mkdir -p " + m_folder).c_str());
    }
    ~OtherProgram() { std::system(("rm -r " + m_folder).c_str()); }

    std::vector<u8> Write(const RefImage& picture, const std::string& options, const std::string& type) const {
        WriteFile(m_folder + "in", picture.bytes);
        const std::string size = std::to_string(picture.size.width) + "x" + std::to_string(picture.size.height);
        if (!Run("-size " + size + " -depth 8 bgra:" + m_folder + "in " + options + " " + type + ":" + m_folder +
                 "out"))
            return {};
        return ReadFile(m_folder + "out");
    }

    RefImage Read(std::span<const u8> file, const std::string& type, const ImgSize& size) const {
        RefImage picture(IMG_ARGB_8888, size);
        WriteFile(m_folder + "in", file);
        if (!Run(type + ":" + m_folder + "in[0] -auto-orient -depth 8 bgra:" + m_folder + "out"))
            return picture;
        const std::vector<u8> pixels = ReadFile(m_folder + "out");
        EXPECT_EQ(pixels.size(), picture.bytes.size());
        if (pixels.size() == picture.bytes.size())
            picture.bytes = pixels;
        return picture;
    }

private:
    static bool Run(const std::string& arguments) { return std::system(("convert " + arguments).c_str()) == 0; }

    std::string m_folder;
};

}  // namespace

TEST(ImgFile, ReadsWhatAnotherProgramWrites) {
    const OtherProgram program;
    const RefImage picture = RefPicture({24, 13});
    const struct {
        const char* type;
        const char* options;
        ImgFormat   format;
        f64         difference;  // what the format itself loses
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
        const Loaded image(program.Write(picture, c.options, c.type));
        ASSERT_EQ(image.format, c.format);
        ASSERT_EQ(image.size, picture.size);
        EXPECT_LE(Difference(picture, image.Level(), c.hasAlpha), c.difference);
    }
}

TEST(ImgFile, AnotherProgramReadsWhatIsWritten) {
    const OtherProgram program;
    const RefImage picture = RefPicture({24, 13});
    const struct {
        const char* type;
        ImgFormat   format;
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
        const RefImage image = Convert(picture, c.format);
        const std::vector<u8> file = Save(c.type, image);
        ASSERT_FALSE(file.empty());
        const RefImage read = program.Read(file, c.readAs ? c.readAs : c.type, picture.size);
        const bool hasAlpha = c.format == IMG_ARGB_8888 || c.format == IMG_DXT1;
        EXPECT_LE(Difference(image, read, hasAlpha), std::string(c.type) == "jpg" ? 12 : 1);
    }
}

TEST(ImgFile, EveryTypeReadsItsOwnFiles) {
    const RefImage picture = RefPicture({24, 13});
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
        for (u32 i = 0; i < IMG_FORMATS; ++i) {
            const ImgFormat format = ImgFormat(i);
            SCOPED_TRACE(std::string(c.type) + " of format " + std::to_string(i));
            const RefImage image = Convert(picture, format == IMG_R_32F ? IMG_ARGB_8888 : format);
            if (std::find(c.formats.begin(), c.formats.end(), format) == c.formats.end()) {
                // Intensities can be written for other programs.
                if (format != IMG_R_32F) {
                    EXPECT_TRUE(Save(c.type, image).empty());
                }
                continue;
            }
            const Loaded read(Save(c.type, image));
            ASSERT_EQ(read.format, format);
            ASSERT_EQ(read.size, picture.size);
            EXPECT_EQ(read.Level().bytes, image.bytes);
            if (format == IMG_P_8) {
                for (u32 color = 0; color < 255; ++color)
                    EXPECT_EQ(read.palette[color], RefPalette()[color]);
            }
        }
    }
}

// A picture of the screen must not end the game.
TEST(ImgFile, IsNotWrittenToAFullDisk) {
    const TestFolder folder;
    const RefImage image(IMG_XRGB_8888, {8, 8});
    const u8* level = image.bytes.data();
    const std::u16string path = folder.Path(u"picture.jpg");
    HostTestDiskFull(true);
    EXPECT_FALSE(GrImageSaveFile(path.c_str(), &level, nullptr, IMG_XRGB_8888, {8, 8}, 1));
    HostTestDiskFull(false);
    EXPECT_TRUE(std::filesystem::is_empty(folder.native));
    EXPECT_TRUE(GrImageSaveFile(path.c_str(), &level, nullptr, IMG_XRGB_8888, {8, 8}, 1));
    EXPECT_GT(folder.Read("picture.jpg").size(), 100u);
}
