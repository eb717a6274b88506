//===- VendorAttributes.h - Support the vendor's attributes -----*- C++ -*-===//
//
// Clang supports plugins that parse attributes, but its AST and code generator
// only handle its own. So the values of most of these are stored in a table
// outside of the AST.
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
    SourceLocation Loc;
  };
  llvm::DenseMap<const Decl *, llvm::SmallVector<Entry, 1>> Entries;

public:
  void add(const Decl *D, VendorAttribute Kind, unsigned Value,
           SourceLocation Loc) {
    Entries[D].push_back({Kind, Value, Loc});
  }

  /// Returns the value of the attribute on any declaration of the same
  /// function, parameter or variable.
  llvm::Optional<unsigned> get(const Decl *D, VendorAttribute Kind) const;

  /// Reports and removes attributes that only kernels can have, if \p D isn't
  /// one. Has to be called for complete declarations, since `__kernel` may
  /// follow the attributes.
  void checkKernelAttributes(Sema &S, const Decl *D);
};

/// Rewrites the names of attributes before the parser gets them. Some mean
/// something else to Clang, and it only accepts one form of loop hints and
/// image accesses.
class AttributeNames {
  Preprocessor &PP;
  llvm::SmallDenseMap<const IdentifierInfo *, IdentifierInfo *> Names;
  int Depth = -1;         ///< Of parentheses in __attribute__; -1 outside.
  bool MayBeName = false; ///< Whether a name may follow.

public:
  explicit AttributeNames(Preprocessor &PP) : PP(PP) {}

  /// Has to be called for each token of the program, in order.
  void replace(Token &T);

private:
  void fillNames();
  bool isAccess(const Token &T) const;
  void callMacro(Token &T, StringRef Name);
};

/// The broadcast mode of a local variable is passed through Clang's code
/// generator as a section: this prefix with the number of the mode.
constexpr char BroadcastSection[] = "kgpu.broadcast.";

/// Has to be called before parsing begins, on any thread: Clang initialises its
/// list of attribute plugins on first use, without a lock.
void registerVendorAttributes();

} // namespace clang

#endif // KCLC_FRONTEND_VENDORATTRIBUTES_H
