#pragma once
#include "Host/Direct3D/ShaderText.h"

// Writes the instructions that vertex and pixel shaders share: one statement for each, on vec4 variables.
class TextWriter {
public:
    explicit TextWriter(const ShaderCode& code);

    // False: the instruction belongs to one kind of shader only.
    bool Arithmetic(const ShaderInstruction& instruction);
    // A parameter's value, its swizzle and modifier applied. row: that many registers further on.
    std::string Source(const ShaderParameter& from, u32 row = 0) const;
    // Sets the masked components from a vec4 expression.
    void Assign(const ShaderParameter& to, const std::string& value);
    std::string Name(const ShaderParameter& parameter) const;
    void Add(const std::string& text) { m_text += text; }
    const std::string& Text() const { return m_text; }

private:
    std::string Constant(const ShaderParameter& from, u32 row) const;

    const ShaderCode& m_code;
    std::string m_text;
    std::vector<const ShaderInstruction*> m_defined;     // by register: the def that gives its value
};

extern const char* const TextFunctions;              // what the statements call
std::string TextTemporaries(const ShaderCode& code); // the declarations of r0 and on, as far as they are used
u32 TextConstants(const ShaderCode& code);           // registers to send, from 0
