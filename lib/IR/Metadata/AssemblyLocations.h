//===- AssemblyLocations.h - Source locations of inline assembly ----------===//
//
// Errors in inline assembly are found when a program is linked, without its
// source. Clang attaches the location of the assembly text to each call, as an
// integer that only its own source manager can decode. The front end replaces
// it with the location of each statement in the text, which semicolons and line
// breaks separate:
//
//   call void asm "nop;\0A\09mov r1.x, r2.x", ""(), !srcloc !0
//   !0 = !{!"wave.cl:7:11", !"wave.cl:7:15", !"wave.cl:8:11"}
//
//===----------------------------------------------------------------------===//

#ifndef KCLC_IR_METADATA_ASSEMBLYLOCATIONS_H
#define KCLC_IR_METADATA_ASSEMBLYLOCATIONS_H

#include "llvm/ADT/STLExtras.h"
#include "llvm/Support/SourceMgr.h"

namespace llvm {
class CallBase;
class LLVMContext;
class MDNode;
class Module;

namespace KGPU {

/// Replaces the locations in \p M. \p Describe decodes Clang's integer.
void replaceAssemblyLocations(
    Module &M, function_ref<std::vector<std::string>(uint64_t)> Describe);

/// Returns null if \p Call has no locations, as in modules of other front ends.
MDNode *getAssemblyLocations(const CallBase &Call);

/// Reports \p Message for a statement of the text, counted from 0. \p Places
/// may be null.
void reportInAssembly(LLVMContext &Context, const MDNode *Locations,
                      unsigned Part, const Twine &Message,
                      SourceMgr::DiagKind Kind = SourceMgr::DK_Error);

} // namespace KGPU
} // namespace llvm

#endif // KCLC_IR_METADATA_ASSEMBLYLOCATIONS_H
