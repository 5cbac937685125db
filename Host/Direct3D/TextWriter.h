#pragma once
#include "Host/Direct3D/ShaderText.h"

// Translates the instructions that vertex and pixel shaders have in common to GLSL. Each becomes one statement on
// variables of type vec4.
class TextWriter {
public:
    explicit TextWriter(const ShaderCode& code);

    // Returns false if the instruction is specific to vertex or pixel shaders.
    bool WriteArithmetic(const ShaderInstruction& instruction);
    // Returns a source operand with its swizzle and modifier. `row` is added to the register's number, to read the rows
    // of a matrix.
    std::string SourceText(const ShaderParameter& source, u32 row = 0) const;
    // Assigns an expression of type vec4 to the components that the destination's mask selects.
    void Assign(const ShaderParameter& destination, const std::string& value);
    std::string RegisterName(const ShaderParameter& parameter) const;
    void Add(const std::string& text) { m_text += text; }
    const std::string& Text() const { return m_text; }

private:
    std::string ConstantText(const ShaderParameter& source, u32 row) const;

    const ShaderCode& m_code;
    std::string m_text;
    std::vector<const ShaderInstruction*> m_definitions;    // for each constant register, its def instruction or null
};

extern const char* const SharedFunctionsText;         // GLSL functions that the statements call
std::string TemporariesText(const ShaderCode& code);  // declares the temporary registers that the shader uses
u32 CountConstants(const ShaderCode& code);           // the constant registers that have to be sent, starting from 0
