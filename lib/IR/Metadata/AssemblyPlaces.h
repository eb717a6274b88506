//===- AssemblyPlaces.h - Where assembly stands in the source ---*- C++ -*-===//
//
// Mistakes in the assembly of a kernel show at the link, which has no source.
// Clang notes on each call where its text stands, as numbers that only the
// compile understands. The front end replaces them by one place for each part
// of the text, which a semicolon or a line's end parts from the next:
//
//   call void asm "nop;\0A\09mov r1.x, r2.x", ""(), !srcloc !0
//   !0 = !{!"wave.cl:7:11", !"wave.cl:7:15", !"wave.cl:8:11"}
//
//===----------------------------------------------------------------------===//

#ifndef KCLC_IR_METADATA_ASSEMBLYPLACES_H
#define KCLC_IR_METADATA_ASSEMBLYPLACES_H

#include "llvm/ADT/STLExtras.h"
#include "llvm/Support/SourceMgr.h"

namespace llvm {
class CallBase;
class LLVMContext;
class MDNode;
class Module;

namespace KGPU {

/// \p Describe gets Clang's number for the start of the text.
void replaceAssemblyPlaces(
    Module &M, function_ref<std::vector<std::string>(uint64_t)> Describe);

/// Null for a call without places, as in modules of other front ends.
MDNode *getAssemblyPlaces(const CallBase &Call);

/// Reports \p Message about a part of the text, counted from 0. \p Places may
/// be null.
void reportInAssembly(LLVMContext &Context, const MDNode *Places, unsigned Part,
                      const Twine &Message,
                      SourceMgr::DiagKind Kind = SourceMgr::DK_Error);

} // namespace KGPU
} // namespace llvm

#endif // KCLC_IR_METADATA_ASSEMBLYPLACES_H
