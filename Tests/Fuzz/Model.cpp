/*
 * Feeds arbitrary bytes to the readers and expanders of model data and ignores what they return,
 * so it finds inputs that make them crash.
 */
#include "Engine/Model/CpsData.h"
#include "Engine/Model/MdlDecomp.h"
#include "Engine/Model/MdlLoad.h"

// Reads a chunk of a model file, compressed or not, or the list of character parts. The first byte selects which.
extern "C" int LLVMFuzzerTestOneInput(const u8* data, size_t size) {
    if (size == 0)
        return 0;
    const std::span<const u8> body(data + 1, size - 1);
    MdlGeometryContent geometry;
    geometry.textureNames.resize(4, u"texture");
    geometry.programNames.resize(2, u"program");
    MdlDefinitionFile definition;
    definition.soundNames.resize(2);
    definition.effectNames.resize(2);
    MdlWriter out;
    // A first byte of 9 gives 9 % 7 = 2, which expands the rest as geometry. Cases 2 and 3 pass
    // the expanded bytes on to the plain readers, but only if the expansion succeeds.
    switch (data[0] % 7) {
    case 0: MdlReadGeometry(body, geometry); break;
    case 1: MdlReadDefinition(body, definition); break;
    case 2:
        if (MdlExpandGeometry(body, out))
            MdlReadGeometry(out.bytes, geometry);
        break;
    case 3: {
        MdlAnimationList animations;
        MdlWriter lateSounds;
        if (MdlExpandDefinition(body, u"a", animations, out, lateSounds))
            MdlReadDefinition(out.bytes, definition);
        break;
    }
    case 4: {
        MsReader in(body);
        MdlExpandCloths(in, 1, out);
        break;
    }
    case 5: MdlReadNames(body); break;
    case 6: CompositeDataParse(body); break;
    }
    return 0;
}
