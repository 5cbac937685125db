#pragma once
#include "Base/rtl/Handle.h"

// A command-line parser. A table defines the options.
//
// "-word" and "/word" change a switch from its default. "-word+" turns the switch on, and "-word-" turns it off.
// "-word=value", "-word:value", "-wordvalue" and "-word value" set a value. Options can be written together without
// spaces. If one begins like the previous one, it can leave out the shared letters: "-nosoundui" means
// "-nosound -noui". "@file" is replaced by the contents of that file.

using HCmdParser = THandle<class CCmdParser>*;

enum CmdType : u32 {
    CmdNamed = 0,
    CmdOptional = 1,            // a positional argument
    CmdRequired = 2,            // a positional argument

    CmdSwitch = 0x0000,
    CmdFloat = 0x0100,
    CmdSigned = 0x0200,
    CmdString = 0x0300,
    CmdUnsigned = 0x0400,

    CmdDefaultOn = 0x20000,
    CmdCaseSensitive = 0x1000000,
};

struct CmdDefinition {
    u32 type;
    const char16_t* word;       // null for a positional argument
    u32 id;
};

enum class CmdError : u32 { InvalidArgument, InvalidFile, InvalidValue, TooFewArguments, TooManyArguments };

struct CmdProcs {
    void (*error)(const char16_t* message, CmdError error, const char16_t* argument, const char16_t* value,
                  void* user) = nullptr;
    bool (*extraArgument)(const char16_t* argument, void* user) = nullptr;      // return false to reject it
    void* user = nullptr;
};

HCmdParser CmdParserCreate(const CmdDefinition* definitions, u32 count);        // closed with HandleClose
// Stops and returns false at the first unknown option, unreadable file or surplus argument. The options before it take
// effect. Invalid values are only reported. If `text` is null, parses the command line of the process.
bool CmdParse(HCmdParser parser, const CmdProcs& procs, const char16_t* text);
bool CmdGetSwitch(HCmdParser parser, u32 id);
u32  CmdGetUnsigned(HCmdParser parser, u32 id);
f32  CmdGetFloat(HCmdParser parser, u32 id);
const char16_t* CmdGetString(HCmdParser parser, u32 id);
