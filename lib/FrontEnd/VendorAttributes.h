//===- VendorAttributes.h - Attributes that Clang does not know -----------===//
//
// Clang lets attributes be added from outside, but its own code generation
// would not know what to do with new attribute nodes. So they stand in a table
// beside the tree.
//
//===----------------------------------------------------------------------===//

#ifndef KCLC_FRONTEND_VENDORATTRIBUTES_H
#define KCLC_FRONTEND_VENDORATTRIBUTES_H

#include "clang/Basic/SourceLocation.h"
#include "llvm/ADT/DenseMap.h"
#include "llvm/ADT/Optional.h"
#include "llvm/ADT/SmallVector.h"

namespace clang {

class Decl;
class IdentifierInfo;
class Preprocessor;
class Sema;
class Token;

enum class VendorAttribute : uint8_t {
  // On kernels.
  MaxConcurrentSubgroups, ///< Count.
  SchedulerHint,          ///< 0 or 1.
  WavePairMode,           ///< 0, 1 or 2.
  ReqdSubGroupSize,       ///< 0 full, 1 half.
  // On parameters.
  MaxConstantSize, ///< Bytes.
  SubGroupUniform,
  // On variables.
  NoSVM
};

class AttributeTable {
  struct Entry {
    VendorAttribute Kind;
    unsigned Value;
    SourceLocation Place;
  };
  llvm::DenseMap<const Decl *, llvm::SmallVector<Entry, 1>> Entries;

public:
  void add(const Decl *D, VendorAttribute Kind, unsigned Value,
           SourceLocation Place) {
    Entries[D].push_back({Kind, Value, Place});
  }

  /// The attribute's value. It counts from whichever declaration of the same
  /// function or parameter it stands on.
  llvm::Optional<unsigned> get(const Decl *D, VendorAttribute Kind) const;

  /// Reports and drops kernel attributes of a function that is none. Only a
  /// whole declaration shows whether it is a kernel.
  void checkKernelAttributes(Sema &S, const Decl *D);
};

/// Clang has attributes of its own for some of the names, which mean something
/// else, and reads loop hints and the access to images in one form only. So
/// they change on the way to its parser.
class AttributeNames {
  Preprocessor &PP;
  llvm::SmallDenseMap<const IdentifierInfo *, IdentifierInfo *> Names;
  int Depth = -1;       ///< Open brackets behind "__attribute__"; -1 elsewhere.
  bool IsFirst = false; ///< A name may come next.

public:
  explicit AttributeNames(Preprocessor &PP) : PP(PP) {}

  /// To be called with all tokens of the program in turn.
  void replace(Token &T);

private:
  void fillNames();
  bool isAccess(const Token &T) const;
  void callMacro(Token &T, StringRef Name);
};

/// A local variable keeps its broadcast mode as a section of this name with the
/// mode's number behind it, so that code generation carries it to the IR.
constexpr char BroadcastSection[] = "kgpu.broadcast.";

/// To be called before attributes are parsed, on any thread: Clang fills its
/// list of them on first use, without a lock.
void registerVendorAttributes();

} // namespace clang

#endif // KCLC_FRONTEND_VENDORATTRIBUTES_H
