#pragma once

// The process's command line: the program's path, then its options.
const char16_t* OsCmdGetCommandLine();
const char16_t* OsCmdGetOptions();          // without the program's path

// The characters that separate the words of a command line. A word in double quotes may contain them.
inline constexpr char16_t OsCmdSeparators[] = u" \"\t\r\n\x1A";
