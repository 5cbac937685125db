/*
 * Runs command lines through the parser and compares the outcome with short texts. Parse builds a
 * new parser for each line and turns the options and errors into one string, so that a test case
 * is just a pair of input and expected text. The file test writes its option files into a
 * temporary folder first and names them with @ on the command line. The last test covers the Param
 * functions, which take no parser object and keep their options for the whole process.
 */
#include "Base/Platform/Cmd.h"
#include "Base/Platform/Param.h"
#include "Base/rtl/Str.h"
#include "Tests/Host/TestFolder.h"

#include <gtest/gtest.h>

namespace {

enum : u32 { NoSound = 1, NoUi, Fps, Name, On, Case, Size, Input, Output };
// The two entries without a name must stay last, because Parse leaves them out by passing a
// smaller count. Output stands before Input so that the test can tell filling by requirement from
// filling by position.
const CmdDefinition s_definitions[] = {
    {CmdSwitch, u"nosound", NoSound},
    {CmdSwitch, u"noui", NoUi},
    {CmdUnsigned, u"fps", Fps},
    {CmdString, u"name", Name},
    {CmdSwitch | CmdDefaultOn, u"on", On},
    {CmdSwitch | CmdCaseSensitive, u"Case", Case},
    {CmdFloat, u"size", Size},
    {CmdString | CmdOptional, nullptr, Output},
    {CmdString | CmdRequired, nullptr, Input},
};

// Parses a command line. Returns the options that it has set and the error messages, as one string.
std::string Parse(const std::u16string& line, bool withPositional = false) {
    const u32 count = u32(std::size(s_definitions)) - (withPositional ? 0 : 2);
    const HandlePtr<HCmdParser> parser(CmdParserCreate(s_definitions, count));
    std::string allMessages;
    CmdProcs procs;
    procs.user = &allMessages;
    // The lambda has no captures, so the string reaches it through the user pointer. The first
    // message gets \"! \" in front and later ones a comma, which gives \"! A, B\".
    procs.error = [](const char16_t* text, CmdError, const char16_t*, const char16_t*, void* user) {
        auto& messages = *static_cast<std::string*>(user);
        messages += (messages.empty() ? "! " : ", ") + StrToUtf8(text);
    };
    const bool isValid = CmdParse(parser.get(), procs, line.c_str());
    std::string result;
    const auto append = [&](const std::string& text) { result += (result.empty() ? "" : " ") + text; };
    // The options are listed in a fixed order and not in that of the command line: \"-fps60
    // -noui\" gives \"noui fps60\".
    for (const auto& [id, word] : {std::pair(NoSound, "nosound"), {NoUi, "noui"}, {Case, "case"}}) {
        if (CmdGetSwitch(parser.get(), id))
            append(word);
    }
    // This switch is on by default, so only the unusual state is shown.
    if (!CmdGetSwitch(parser.get(), On))
        append("off");
    if (const u32 fps = CmdGetUnsigned(parser.get(), Fps))
        append("fps" + std::to_string(fps));
    // Ten times the value as an integer avoids the formatting of fractions: 1.5 becomes
    // \"size15\".
    if (CmdGetFloat(parser.get(), Size) != 0)
        append("size" + std::to_string(int(CmdGetFloat(parser.get(), Size) * 10)));
    // Input and Output are only read if the parser got their definitions. An empty string is left
    // out, so -name \"\" looks the same as no name.
    for (const u32 id : {u32(Name), u32(Input), u32(Output)}) {
        if ((id == Name || withPositional) && *CmdGetString(parser.get(), id))
            append("<" + StrToUtf8(CmdGetString(parser.get(), id)) + ">");
    }
    if (!allMessages.empty())
        append(allMessages);
    // An invalid value alone doesn't make CmdParse fail: \"-fps 60x\" gives a message and fps60,
    // but no FAILED. An unknown option does.
    return isValid ? result : result + " FAILED";
}

} // namespace

TEST(Cmd, ParsesAllOptionSyntaxes) {
    // Some rows show rules that are easy to break. After \"-nosound\", the rest \"ui\" selects
    // noui, which begins with the same \"no\". A plain \"-on\" turns a default-on switch off. A
    // string option takes the next argument even if that starts with a dash. Parsing stops at the
    // first unknown option, so a later -nosound has no effect.
    struct { const char16_t* line; const char* result; } cases[] = {
        {u"", ""},
        {u"-nosound -noui", "nosound noui"},
        {u"/NOSOUND/noui", "nosound noui"},
        {u"-nosoundui", "nosound noui"},
        {u"-nosound-", ""},
        {u"-nosound+ -on-", "nosound off"},
        {u"-nosound=+", "nosound"},
        {u"-on", "off"},
        {u"-fps 60", "fps60"},
        {u"-fps=60", "fps60"},
        {u"-fps:60", "fps60"},
        {u"-fps60", "fps60"},
        {u"-fps60 -noui", "noui fps60"},
        {u"-fps60=5", "fps5"},                  // the value after the equals sign is used
        {u"-fps 60x", "fps60 ! Argument fps invalid value: 60x"},
        {u"-size 1.5", "size15"},
        {u"-Case", "case"},
        {u"-case -noui", " ! Invalid argument: case, Too many arguments: -case FAILED"},
        {u"-name \"a b=c\" -noui", "noui <a b=c>"},
        {u"\"-name=a -b\" -noui", "noui <a -b>"},
        {u"-name \"\"", ""},
        {u"-name -noui", "<-noui>"},
        {u"-noui -foo -nosound", "noui ! Invalid argument: foo, Too many arguments: -foo FAILED"},
        {u"-nosound=x", "! Argument nosound invalid value: x"},
        {u"-", ""},
        {u"-noui extra", "noui ! Too many arguments: extra FAILED"},
        {u"-name", ""},
    };
    for (const auto& c : cases) {
        const std::string result = Parse(c.line);
        // An expected text may start with a space, which is skipped here.
        EXPECT_EQ(result, *c.result == ' ' ? c.result + 1 : c.result) << StrToUtf8(c.line);
    }
}

TEST(Cmd, FillsRequiredArgumentsFirst) {
    // A single argument goes to Input, although Output comes first in the definitions. Only a
    // missing Input is an error. With \"a b c\", both are filled and c is left over.
    struct { const char16_t* line; const char* result; } cases[] = {
        {u"in -noui out", "noui <in> <out>"},
        {u"in", "<in>"},
        {u"-noui", "noui ! Too few arguments FAILED"},
        {u"a b c", "<a> <b> ! Too many arguments: c FAILED"},
    };
    for (const auto& c : cases)
        EXPECT_EQ(Parse(c.line, true), c.result) << StrToUtf8(c.line);
}

TEST(Cmd, ParsesOptionsFromFiles) {
    const TestFolder folder;
    const std::u16string utf16 = u"\uFEFF-noui -name Zoë";
    std::string little, big;
    for (const char16_t c : utf16) {
        // The same text in both byte orders: a dash, 0x2D, becomes 2D 00 in one file and 00 2D in
        // the other. The mark U+FEFF at the start tells them apart.
        little += {char(c), char(c >> 8)};
        big += {char(c >> 8), char(c)};
    }
    folder.Write("little", little);
    folder.Write("big", big + "!");         // the incomplete character at the end is ignored
    folder.Write("plain", "-noui\r\n-fps");
    folder.Write("self", "-noui @" + folder.native + "/self");
    folder.Write("ab", "-nosound");         // this name must not be treated as the number of an archive file
    std::string previous = "-nosound";
    // Builds a chain: nest0 holds the option, and each later file refers to the one before it.
    // Reading nest7 opens eight files and must work. Reading nest8 would open nine and must fail,
    // as must the file that names itself.
    for (int i = 0; i < 9; ++i) {
        folder.Write("nest" + std::to_string(i), previous);
        previous = "@" + folder.native + "/nest" + std::to_string(i);
    }
    struct { const char16_t *name, *suffix; const char* result; } cases[] = {
        {u"little", u"", "noui <Zoë>"},
        {u"big", u"", "noui <Zoë>"},
        {u"plain", u" 60", "noui fps60"},       // the value of the file's last option may follow the file
        {u"ab", u"", "nosound"},
        {u"nest7", u"", "nosound"},
    };
    for (const auto& c : cases)
        EXPECT_EQ(Parse(u"@" + folder.Path(c.name) + c.suffix), c.result) << StrToUtf8(c.name);
    for (const char16_t* name : {u"self", u"nest8", u"missing", u""}) {
        // Options before the bad file keep their effect and those after it are not read, so fps5
        // must appear and nosound must not.
        const std::string result = Parse(u"-fps 5 @" + folder.Path(name) + u" -nosound");
        EXPECT_NE(result.find("! Invalid file: "), std::string::npos) << result;
        EXPECT_NE(result.find("fps5"), std::string::npos);
        EXPECT_EQ(result.find("nosound"), std::string::npos);
    }
}

TEST(Param, StoresOptionsByIndex) {
    // Longer than the parameter can hold: 259 of the 400 characters are kept.
    const std::u16string name(400, u'x');
    // The unknown -foo ends the parsing, so -mute is never reached and its flag stays false.
    ParamParse((u"-windowed -fps=72 -port 80 -email \"ann@b.c\" -password s3cret -character " + name + u" -foo -mute")
                   .c_str());
    EXPECT_TRUE(ParamGetFlag(ParamWindowed));
    EXPECT_FALSE(ParamGetFlag(ParamMute));
    EXPECT_EQ(ParamGetInt(ParamFps), 72u);
    EXPECT_EQ(ParamGetInt(ParamPort), 80u);
    EXPECT_EQ(std::u16string(ParamGetString(ParamEmail)), u"ann@b.c");
    EXPECT_EQ(StrLenW(ParamGetString(ParamCharacter)), 259u);
    ParamWipePassword();
    EXPECT_EQ(std::u16string(ParamGetString(ParamPassword)), u"");
    EXPECT_FALSE(ParamGetFlag(ParamFqdn));
    ParamSetFlag(ParamFqdn, true);
    EXPECT_TRUE(ParamGetFlag(ParamFqdn));
    ParamParse(u"");
}
