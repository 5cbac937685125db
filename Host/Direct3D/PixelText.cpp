#include "Host/Direct3D/TextWriter.h"

// Up to version 1.3, the number of a texture instruction's destination also selects the texture and its coordinate.
// Later versions have separate registers for them.
static bool HasImplicitCoordinates(const ShaderCode& code) {
    return code.version <= 0x0103;
}

// Declares the constants and inputs. An input that the vertex program doesn't write becomes a constant with the value
// that Direct3D uses in this case.
std::string FragmentHeadText(const FragmentKey& key, const FragmentInputs& inputs) {
    std::string text =
        "#version 330 core\n"
        "#extension GL_ARB_separate_shader_objects : require\n"
        "layout(location = 0) out vec4 result;\n";
    text += GlslText("uniform vec4 ps[%u];\n", PixelSystemCount);
    if (inputs.constantCount)
        text += GlslText("uniform vec4 pc[%u];\n", inputs.constantCount);
    const auto declareInput = [&](u32 linkBit, u32 location, const std::string& variable, const char* missingValue) {
        const bool isUsed = inputs.links & linkBit, isMissing = key.missing & linkBit;
        if (isUsed && isMissing)
            text += GlslText("const %s = %s;\n", variable.c_str(), missingValue);
        else if (isUsed)
            text += GlslText("layout(location = %u) in %s;\n", location, variable.c_str());
    };
    // The index is the input's location. The inputs' bits in `links` are consecutive, beginning with LinkColor0.
    static constexpr struct { const char* variable; const char* missingValue; } colorInputs[] = {
        {"vec4 D0", "vec4(1.0)"}, {"vec4 D1", "vec4(0.0)"}, {"float Fog", "1.0"},
    };
    for (u32 i = 0; i < std::size(colorInputs); ++i)
        declareInput(LinkColor0 << i, i, colorInputs[i].variable, colorInputs[i].missingValue);
    // The texture coordinates and the samplers
    for (u32 i = 0; i < 8; ++i) {
        declareInput(LinkCoordinate0 << i, LinkLocationCoordinate0 + i, GlslText("vec4 T%u", i),
                     "vec4(0.0, 0.0, 0.0, 1.0)");
        if (inputs.units & 1 << i)
            text += GlslText("uniform %s S%u;\n", key.cubes >> i & 1 ? "samplerCube" : "sampler2D", i);
    }
    return text;
}

// Returns the end of the main function, which applies the fog and then the alpha test to the colour. With fog, the
// colour is always clamped first; without fog, only if `isClamped` is set. The alpha test compares whole numbers from 0
// to 255, as Direct3D does.
std::string FragmentTailText(const FragmentKey& key, const char* color, bool isClamped) {
    std::string text = GlslText("    vec3 fogColor = ps[%u].rgb;\n"
                                "    float minVisibility = ps[%u].w;\n", PixelSystemFog, PixelSystemFog);
    if (isClamped)
        text += GlslText("    result = clamp(%s, 0.0, 1.0);\n", color);
    else
        text += GlslText("    bool hasFog = minVisibility == 0.0;\n"
                         "    result = hasFog ? clamp(%s, 0.0, 1.0) : %s;\n", color, color);
    text += "    result.rgb = mix(fogColor, result.rgb, max(Fog, minVisibility));\n";
    if (key.alphaTest)
        text += GlslText("    vec4 test = ps[%u];\n"
                         "    float reference = test.x, ifLess = test.y, ifEqual = test.z, ifGreater = test.w;\n"
                         "    float alpha = floor(clamp(result.a, 0.0, 1.0) * 255.0 + 0.5);\n"
                         "    float passes = alpha < reference ? ifLess : alpha > reference ? ifGreater : ifEqual;\n"
                         "    if (passes == 0.0)\n"
                         "        discard;\n", PixelSystemAlpha);
    return text + "}\n";
}

std::string FragmentSampleText(const FragmentKey& key, u32 unit, const std::string& coordinate, const char* bias) {
    const bool isCube = key.cubes >> unit & 1;
    return GlslText("texture(S%u, (%s).%s%s)", unit, coordinate.c_str(), isCube ? "xyz" : "xy", bias);
}

// Returns a bit for the texture unit that the instruction reads, or 0 if it reads none.
static u32 GetUsedUnitBit(const ShaderInstruction& instruction, u32 version) {
    switch (instruction.opcode) {
    case OpTex:
        return 1 << (version == 0x0200 ? instruction.sources[1].number : instruction.destination.number);
    case OpTexbem: case OpTexbeml: case OpTexreg2ar: case OpTexreg2gb: case OpTexreg2rgb: case OpTexm3x2tex:
    case OpTexm3x3tex: case OpTexm3x3spec: case OpTexm3x3vspec: case OpTexdp3tex:
        return 1 << instruction.destination.number;
    }
    return 0;
}

// Returns true if the instruction reads the texture coordinate with the same number as its destination register. Up to
// version 1.3, all texture instructions do. In later versions, only texkill does, because it has no sources.
static bool ReadsCoordinateOfDestination(const ShaderInstruction& instruction, const ShaderCode& code) {
    if (instruction.destination.type != RegisterTexture)
        return false;
    if (HasImplicitCoordinates(code))
        return IsTextureInstruction(instruction.opcode);
    return instruction.opcode == OpTexkill;
}

// Finds out which colours, texture coordinates, texture units and constants a shader reads.
FragmentInputs GetPixelShaderInputs(const ShaderCode& code) {
    FragmentInputs inputs;
    inputs.links = LinkFog;
    inputs.constantCount = CountConstants(code);
    // Since version 1.4, the registers t0 to t7 contain the texture coordinates.
    const bool areCoordinatesRegisters = !HasImplicitCoordinates(code);
    for (const ShaderInstruction& instruction : code.instructions) {
        inputs.units |= GetUsedUnitBit(instruction, code.version);
        if (ReadsCoordinateOfDestination(instruction, code))
            inputs.links |= LinkCoordinate0 << instruction.destination.number;
        for (u32 i = 0; i < instruction.sourceCount; ++i) {
            const ShaderParameter& source = instruction.sources[i];
            if (source.type == RegisterInput)
                inputs.links |= LinkColor0 << source.number;
            if (source.type == RegisterTexture && areCoordinatesRegisters)
                inputs.links |= LinkCoordinate0 << source.number;
        }
    }
    return inputs;
}

namespace {

class PixelWriter {
public:
    PixelWriter(const ShaderCode& code, const FragmentKey& key) : m_code(code), m_key(key), m_writer(code) {}

    std::string Text() {
        for (const ShaderInstruction& instruction : m_code.instructions) {
            const bool isWritten = HasImplicitCoordinates(m_code) ? WriteOldTextureInstruction(instruction)
                                                                  : WriteTextureInstruction(instruction);
            if (!isWritten && !m_writer.WriteArithmetic(instruction))
                WriteConditional(instruction);
        }
        return m_writer.Text();
    }

private:
    std::string SampleText(u32 unit, const std::string& coordinate, const char* bias = "") const {
        return FragmentSampleText(m_key, unit, coordinate, bias);
    }

    std::string CoordinateText(u32 stage) const {
        return GlslText(m_key.projected >> stage & 1 ? "(T%u / T%u.w)" : "T%u", stage, stage);
    }

    // Multiplies the x and y of `offset` by the stage's matrix for bump mapping.
    std::string BumpOffsetText(u32 stage, const std::string& offset) const {
        std::string matrix = GlslText("ps[%u]", PixelSystemBump + stage);
        return "vec2(dot(" + matrix + ".xz, " + offset + ".xy), dot(" + matrix + ".yw, " + offset + ".xy))";
    }

    void Assign(const ShaderInstruction& instruction, const std::string& value) {
        m_writer.Assign(instruction.destination, value);
    }

    // Returns the dot product of the instruction's source and its stage's coordinate.
    std::string DotProductText(const ShaderInstruction& instruction) const {
        const std::string source = instruction.sourceCount ? m_writer.SourceText(instruction.sources[0]) : "";
        return GlslText("dot(T%u.xyz, ", instruction.destination.number) + source + ".rgb)";
    }

    // Writes texbem, which shifts the coordinate by the source's x and y, and texbeml, which also multiplies the result
    // by a luminance that depends on the source's blue. For stage 1 and source t0, texbem becomes:
    //   t1 = texture(S1, T1.xy + vec2(dot(ps[5].xz, t0.xy), dot(ps[5].yw, t0.xy)))
    void WriteBumpMapping(const ShaderInstruction& instruction) {
        const u32 stage = instruction.destination.number;
        const std::string source = m_writer.SourceText(instruction.sources[0]);
        std::string value = SampleText(
            stage, "vec4(" + CoordinateText(stage) + ".xy + " + BumpOffsetText(stage, source) + ", 0.0, 0.0)");
        if (instruction.opcode == OpTexbeml) {
            const std::string scale = GlslText("ps[%u].x", PixelSystemLuminance + stage);
            const std::string offset = GlslText("ps[%u].y", PixelSystemLuminance + stage);
            value += " * vec4(vec3(clamp(" + source + ".b * " + scale + " + " + offset + ", 0.0, 1.0)), 1.0)";
        }
        Assign(instruction, value);
    }

    // Writes texm3x3spec or texm3x3vspec, which read a cube texture in the direction of a reflection. Both complete a
    // multiplication by a 3 x 3 matrix, which results in the normal. The vector towards the camera comes from a
    // constant (texm3x3spec) or from the coordinates' fourth components (texm3x3vspec). For stage 3 and source t0,
    // texm3x3vspec becomes:
    //   vec3 normal2 = vec3(row0, row1, dot(T3.xyz, t0.rgb));
    //   vec3 camera2 = vec3(T1.w, T2.w, T3.w);
    //   t3 = texture(S3, 2.0 * dot(normal2, camera2) / dot(normal2, normal2) * normal2 - camera2)
    void WriteReflection(const ShaderInstruction& instruction) {
        const u32 stage = instruction.destination.number;
        const std::string cameraText = instruction.opcode == OpTexm3x3spec
                                           ? m_writer.SourceText(instruction.sources[1]) + ".xyz"
                                           : GlslText("vec3(T%u.w, T%u.w, T%u.w)", stage - 2, stage - 1, stage);
        const std::string normal = GlslText("normal%u", m_nameCount), camera = GlslText("camera%u", m_nameCount);
        ++m_nameCount;
        m_writer.Add("    vec3 " + normal + " = vec3(" + m_rows[0] + ", " + m_rows[1] + ", " +
                     DotProductText(instruction) + ");\n");
        m_writer.Add("    vec3 " + camera + " = " + cameraText + ";\n");
        const std::string reflection = "2.0 * dot(" + normal + ", " + camera + ") / dot(" + normal + ", " + normal +
                                       ") * " + normal + " - " + camera;
        Assign(instruction, SampleText(stage, "vec4(" + reflection + ", 0.0)"));
    }

    // Multiplying by a matrix takes one instruction per row, which calculates a dot product. All but the last are named
    // "pad" and only store their product. The last one also uses the stored products. Returns false for other
    // instructions.
    bool WriteMatrixInstruction(const ShaderInstruction& instruction) {
        const u32 stage = instruction.destination.number;
        const std::string product = DotProductText(instruction);
        switch (instruction.opcode) {
        case OpTexm3x2pad: case OpTexm3x3pad: {
            const std::string name = GlslText("row%u", m_nameCount);
            ++m_nameCount;
            m_writer.Add("    float " + name + " = " + product + ";\n");
            m_rows.push_back(name);
            return true;
        }
        case OpTexm3x2tex:
            Assign(instruction, SampleText(stage, "vec4(" + m_rows[0] + ", " + product + ", 0.0, 0.0)"));
            break;
        case OpTexm3x3:
            Assign(instruction, "vec4(" + m_rows[0] + ", " + m_rows[1] + ", " + product + ", 1.0)");
            break;
        case OpTexm3x3tex:
            Assign(instruction,
                   SampleText(stage, "vec4(" + m_rows[0] + ", " + m_rows[1] + ", " + product + ", 0.0)"));
            break;
        case OpTexm3x3spec: case OpTexm3x3vspec:
            WriteReflection(instruction);
            break;
        default:
            return false;
        }
        // The matrix is complete, and the next "pad" begins a new one.
        m_rows.clear();
        return true;
    }

    // Writes a texture instruction of versions 1.1 to 1.3. Returns false for other instructions.
    bool WriteOldTextureInstruction(const ShaderInstruction& instruction) {
        const u32 stage = instruction.destination.number;
        const std::string source = instruction.sourceCount ? m_writer.SourceText(instruction.sources[0]) : "";
        switch (instruction.opcode) {
        case OpTexcoord:
            Assign(instruction, GlslText("vec4(clamp(T%u.xyz, 0.0, 1.0), 1.0)", stage));
            return true;
        case OpTexkill:
            m_writer.Add(GlslText("    if (any(lessThan(T%u.xyz, vec3(0.0))))\n        discard;\n", stage));
            return true;
        case OpTex:
            Assign(instruction, SampleText(stage, CoordinateText(stage)));
            return true;
        case OpTexbem: case OpTexbeml:
            WriteBumpMapping(instruction);
            return true;
        case OpTexreg2ar: Assign(instruction, SampleText(stage, source + ".arrr")); return true;
        case OpTexreg2gb: Assign(instruction, SampleText(stage, source + ".gbbb")); return true;
        case OpTexreg2rgb: Assign(instruction, SampleText(stage, source + ".rgbb")); return true;
        case OpTexdp3:
            Assign(instruction, "vec4(" + DotProductText(instruction) + ")");
            return true;
        case OpTexdp3tex:
            Assign(instruction, SampleText(stage, "vec4(" + DotProductText(instruction) + ", 0.0, 0.0, 0.0)"));
            return true;
        }
        return WriteMatrixInstruction(instruction);
    }

    // Returns the value that texld reads in version 1.4. The destination's number selects the texture. The texture
    // stage's state decides whether a coordinate is divided by w.
    std::string SampleText14(const ShaderInstruction& instruction) const {
        const ShaderParameter& source = instruction.sources[0];
        std::string coordinate = m_writer.SourceText(source);
        const bool isProjected = source.type == RegisterTexture && m_key.projected >> source.number & 1;
        if (isProjected)
            coordinate += " / " + coordinate + ".w";
        return SampleText(instruction.destination.number, coordinate);
    }

    // Returns the value that texld reads in version 2.0. The second source selects the texture. The instruction itself
    // says what w is used for.
    std::string SampleText20(const ShaderInstruction& instruction) const {
        const std::string coordinate = m_writer.SourceText(instruction.sources[0]);
        const u32 unit = instruction.sources[1].number;
        if (instruction.control == ControlProjected)
            return SampleText(unit, coordinate + " / " + coordinate + ".w");
        if (instruction.control == ControlBias)
            return SampleText(unit, coordinate, (", " + coordinate + ".w").c_str());
        return SampleText(unit, coordinate);
    }

    // Writes a texture instruction of versions 1.4 and 2.0. Returns false for other instructions.
    bool WriteTextureInstruction(const ShaderInstruction& instruction) {
        const ShaderParameter* sources = instruction.sources;
        switch (instruction.opcode) {
        case OpTexcoord:
            Assign(instruction, m_writer.SourceText(sources[0]));
            return true;
        case OpTexkill:
            m_writer.Add("    if (any(lessThan(" + m_writer.RegisterName(instruction.destination) +
                         ".xyz, vec3(0.0))))\n        discard;\n");
            return true;
        case OpTex:
            Assign(instruction, m_code.version == 0x0200 ? SampleText20(instruction) : SampleText14(instruction));
            return true;
        case OpBem: {
            const std::string offset =
                BumpOffsetText(instruction.destination.number, m_writer.SourceText(sources[1]));
            Assign(instruction, "vec4(" + m_writer.SourceText(sources[0]) + ".xy + " + offset + ", 0.0, 0.0)");
            return true;
        }
        }
        return false;
    }

    // Writes a cnd instruction. Up to version 1.3, its condition is always the alpha of r0.
    void WriteConditional(const ShaderInstruction& instruction) {
        std::string condition = m_writer.SourceText(instruction.sources[0]);
        std::string ifGreater = m_writer.SourceText(instruction.sources[1]);
        std::string otherwise = m_writer.SourceText(instruction.sources[2]);
        if (m_code.version <= 0x0103)
            Assign(instruction, "(r0.a > 0.5 ? " + ifGreater + " : " + otherwise + ")");
        else
            Assign(instruction, "mix(" + otherwise + ", " + ifGreater + ", greaterThan(" + condition + ", vec4(0.5)))");
    }

    const ShaderCode& m_code;
    const FragmentKey& m_key;
    TextWriter m_writer;
    std::vector<std::string> m_rows; // the variables with the products of a matrix's first rows
    u32 m_nameCount = 0;             // numbers variables, so that each has a different name
};

} // namespace

std::string PixelTextMake(const ShaderCode& code, const FragmentKey& key) {
    FragmentInputs inputs = GetPixelShaderInputs(code);
    const bool isVersion2 = code.version == 0x0200;
    std::string text = FragmentHeadText(key, inputs) + SharedFunctionsText + "void main() {\n" + TemporariesText(code);
    if (isVersion2)
        text += "    vec4 oC = vec4(0.0);\n";
    if (HasImplicitCoordinates(code)) {
        // The registers t0 to t3 receive what the texture instructions read.
        for (u32 i = 0; i < 4; ++i)
            text += GlslText("    vec4 t%u = vec4(0.0);\n", i);
    } else {
        // The registers t0 to t7 contain the texture coordinates.
        for (u32 i = 0; i < 8; ++i) {
            if (inputs.links & LinkCoordinate0 << i)
                text += GlslText("    vec4 t%u = T%u;\n", i, i);
        }
    }
    text += PixelWriter(code, key).Text();
    // The results of version 2.0 aren't clamped, because floating-point targets can store any value. All other targets
    // clamp them anyway.
    return text + FragmentTailText(key, isVersion2 ? "oC" : "r0", !isVersion2);
}
