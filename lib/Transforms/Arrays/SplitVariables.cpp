//===- SplitVariables.cpp - Split private structures with arrays ----------===//
//
// SROA keeps all of a private structure in memory if one access to it has a
// variable index. This pass moves the bytes that each such access can reach to
// a variable of their own, so that SROA can promote the others to registers:
//
//   %s = alloca { i32, [16 x i32] }       %n = alloca i32
//                                         %a = alloca [16 x i32]
//   %p = getelementptr %s, 0, 0       =>  (uses of %n)
//   %q = getelementptr %s, 0, 1, %i       %q = getelementptr %a, 0, %i
//
// An index reaches the elements that its known range allows. If the array is a
// member, it reaches the elements of this member, unless the program accesses
// the structure as flat memory (FlatStructures.h). Elements that no access can
// reach are removed: of int a[64], a[i & 15] leaves 16.
//
// Without this, a ring buffer with its indexes in the same structure runs 7
// times as long, and a generator of random numbers twice.
//
//===----------------------------------------------------------------------===//

#include "Analysis/IntegerRanges.h"
#include "Passes.h"
#include "Support/CFGAnalyses.h"
#include "Transforms/Arrays/ArrayPasses.h"
#include "Transforms/Arrays/FlatStructures.h"
#include "llvm/ADT/MapVector.h"
#include "llvm/Analysis/ValueTracking.h"
#include "llvm/IR/GetElementPtrTypeIterator.h"
#include "llvm/IR/IRBuilder.h"
#include "llvm/IR/IntrinsicInst.h"
#include "llvm/IR/Module.h"

using namespace llvm;

static constexpr int64_t WordSize = 4;

namespace {
class SplitVariables : public FunctionPass {
public:
  static char ID;
  SplitVariables() : FunctionPass(ID) {}

  bool runOnFunction(Function &F) override;
  void getAnalysisUsage(AnalysisUsage &AU) const override {
    KGPU::setPreservesCFG(AU);
  }
};

/// Bytes of a variable, from Begin up to End.
struct Bytes {
  int64_t Begin = 0, End = 0;
  Align Alignment = {}; ///< The highest that any access to them needs.

  bool empty() const { return Begin >= End; }
  bool operator==(const Bytes &Other) const {
    return Begin == Other.Begin && End == Other.End;
  }
  void add(const Bytes &Other) {
    *this = empty()
                ? Other
                : Bytes{std::min(Begin, Other.Begin), std::max(End, Other.End),
                        std::max(Alignment, Other.Alignment)};
  }
};

/// The offsets that a pointer may have.
struct Position {
  int64_t First, Last; ///< Equal if the offset is constant.
  Bytes Limit;         ///< Accesses with variable offsets remain in these.

  bool isConstant() const { return First == Last; }
  void setUnknown() {
    constexpr int64_t Far = int64_t(1) << 48;
    First = -Far;
    Last = Far;
  }
};

/// An operand with a constant offset, and the bytes that are accessed through
/// it.
struct Root {
  Use *Operand;
  int64_t Offset;
  Bytes Accessed;
  bool HasVariable = false;
};

/// A memcpy or memset that may access several parts.
struct LongAccess {
  MemIntrinsic *Call;
  bool IsSource;
  Bytes Accessed;
};

/// Consecutive bytes that get a variable of their own.
struct Part {
  /// The first byte of the variable. Those before the range are padding, so
  /// that accesses remain aligned.
  int64_t getStart() const {
    return alignDown(Range.Begin, Range.Alignment.value());
  }

  Bytes Range;
  bool HasVariable = false; ///< Has accesses with variable offsets.
  AllocaInst *Variable = nullptr;
};

class VariableSplitter {
public:
  VariableSplitter(AllocaInst &Variable, const KGPU::FlatStructures &Flat)
      : Variable(Variable), Flat(Flat),
        Layout(Variable.getModule()->getDataLayout()),
        All{0, int64_t(Layout.getTypeAllocSize(Variable.getAllocatedType())),
            std::min(
                Variable.getAlign(),
                std::max(Align(WordSize), Layout.getABITypeAlign(
                                              Variable.getAllocatedType())))} {}
  /// Whether accesses with variable indexes leave a part of the variable.
  bool canSplit();
  void split();

private:
  bool visitUsers(Instruction &Pointer, const Position &At, Bytes *Group);
  bool visitUser(Use &U, const Position &At, Bytes *Group);
  bool visitCall(Use &U, const Position &At, Bytes *Group);
  bool visitJoin(Use &U, const Position &At, Bytes *Group);
  Position advance(const GEPOperator &Address, const Position &From) const;
  void access(Use &U, const Position &At, uint64_t Size, Align Alignment,
              Bytes *Group);
  bool isDerived(const Value *Pointer) const;

  void findParts();
  Type *getType(const Bytes &Range) const;
  Value *getAddress(IRBuilder<> &B, const Part &P, int64_t Offset,
                    Type *Ty) const;
  void splitAccess(const LongAccess &Access);

  AllocaInst &Variable;
  const KGPU::FlatStructures &Flat;
  const DataLayout &Layout;
  const Bytes All;
  std::vector<Root> Roots;
  SmallVector<LongAccess, 4> LongAccesses;
  /// PHIs, selects and comparisons, with the bytes that their operands may
  /// point to.
  MapVector<Instruction *, Bytes> Joins;
  /// Pointers with constant offsets. Each follows its operand.
  SmallSetVector<Instruction *, 16> Constant;
  SmallPtrSet<const Instruction *, 16> Variables; ///< All other pointers.
  SmallVector<Instruction *, 4> Lifetimes;
  SmallVector<Part, 4> Parts; ///< In the order of their bytes.
};
} // namespace

char SplitVariables::ID;
INITIALIZE_PASS(SplitVariables, "kgpu-split-variables",
                "Split private structures with arrays", false, false)

FunctionPass *llvm::createSplitVariablesPass() { return new SplitVariables; }

//===----------------------------------------------------------------------===//
// Bytes that accesses can reach
//===----------------------------------------------------------------------===//

/// The range of \p Index as a signed number.
static ConstantRange getSignedRange(const Value &Index,
                                    const DataLayout &Layout) {
  return KGPU::getIntegerRange(Index).intersectWith(
      ConstantRange::fromKnownBits(computeKnownBits(&Index, Layout),
                                   /*IsSigned=*/true),
      ConstantRange::Signed);
}

/// Returns the position of \p Address, whose base is at \p From.
Position VariableSplitter::advance(const GEPOperator &Address,
                                   const Position &From) const {
  Position At = From;
  for (auto Step = gep_type_begin(Address), End = gep_type_end(Address);
       Step != End; ++Step) {
    if (StructType *Structure = Step.getStructTypeOrNull()) {
      const auto N = cast<ConstantInt>(Step.getOperand())->getZExtValue();
      const int64_t Offset =
          Layout.getStructLayout(Structure)->getElementOffset(N);
      At.First += Offset;
      At.Last += Offset;
      // A last member with one element may stand for an array of any length.
      const auto *Array = dyn_cast<ArrayType>(Structure->getElementType(N));
      if (At.isConstant() && Array && Array->getNumElements() > 1 &&
          !Flat.contain(*Structure))
        At.Limit = {At.First,
                    At.First + int64_t(Layout.getTypeAllocSize(
                                   Structure->getElementType(N))),
                    All.Alignment};
      continue;
    }
    const int64_t Size = Layout.getTypeAllocSize(Step.getIndexedType());
    if (const auto *Known = dyn_cast<ConstantInt>(Step.getOperand())) {
      At.First += Size * Known->getSExtValue();
      At.Last += Size * Known->getSExtValue();
      continue;
    }
    const ConstantRange Range = getSignedRange(*Step.getOperand(), Layout);
    constexpr int64_t MaxIndex = 1 << 24;
    if (Range.isEmptySet() || Range.getSignedMin().slt(-MaxIndex) ||
        Range.getSignedMax().sgt(MaxIndex)) {
      At.setUnknown();
    } else {
      At.First += Size * Range.getSignedMin().getSExtValue();
      At.Last += Size * Range.getSignedMax().getSExtValue();
    }
  }
  // A program can step out of a member, but only by a constant.
  if (At.isConstant() && (At.First < At.Limit.Begin || At.First > At.Limit.End))
    At.Limit = All;
  return At;
}

/// Records an access of \p Size bytes at \p At. \p Group has the bytes that
/// operand of a root accesses, or is null if \p U is a root.
void VariableSplitter::access(Use &U, const Position &At, uint64_t Size,
                              Align Alignment, Bytes *Group) {
  if (!Group) {
    Roots.push_back(
        {&U, At.First, {At.First, At.First + int64_t(Size), Alignment}});
    return;
  }
  const Bytes Accessed = {std::max(At.First, At.Limit.Begin),
                          std::min(At.Last + int64_t(Size), At.Limit.End),
                          Alignment};
  Group->add(Accessed.empty() ? At.Limit : Accessed);
}

bool VariableSplitter::visitUsers(Instruction &Pointer, const Position &At,
                                  Bytes *Group) {
  return all_of(Pointer.uses(),
                [&](Use &U) { return visitUser(U, At, Group); });
}

/// Visits a user of a pointer to \p At. Returns false if the variable can't be
/// split. \p Group as for access().
bool VariableSplitter::visitUser(Use &U, const Position &At, Bytes *Group) {
  auto &User = *cast<Instruction>(U.getUser());
  switch (User.getOpcode()) {
  case Instruction::Load:
  case Instruction::Store: {
    Type *Ty = getLoadStoreType(&User);
    // The pointer may be known to have a higher alignment than the type needs.
    access(U, At, Layout.getTypeStoreSize(Ty),
           std::min(getLoadStoreAlignment(&User), Layout.getABITypeAlign(Ty)),
           Group);
    return !User.isVolatile() && !User.isAtomic() &&
           U.get() == getPointerOperand(&User);
  }
  case Instruction::Call:
    return visitCall(U, At, Group);
  case Instruction::PHI:
  case Instruction::Select:
  case Instruction::ICmp:
    return visitJoin(U, At, Group);
  case Instruction::BitCast:
  case Instruction::GetElementPtr:
    break;
  default:
    return false;
  }
  const auto *Address = dyn_cast<GEPOperator>(&User);
  if (User.getType()->isVectorTy())
    return false;
  const Position Next = Address ? advance(*Address, At) : At;
  if (!Group && (!Address || Address->hasAllConstantIndices())) {
    Constant.insert(&User);
    return visitUsers(User, Next, nullptr);
  }
  Variables.insert(&User);
  if (Group)
    return visitUsers(User, Next, Group);
  Bytes Accessed;
  if (!visitUsers(User, Next, &Accessed))
    return false;
  Roots.push_back({&U, At.First, Accessed.empty() ? Next.Limit : Accessed,
                   /*HasVariable=*/true});
  return true;
}

bool VariableSplitter::visitCall(Use &U, const Position &At, Bytes *Group) {
  auto *Call = dyn_cast<IntrinsicInst>(U.getUser());
  if (!Call)
    return false;
  if (Call->isLifetimeStartOrEnd()) {
    Lifetimes.push_back(Call);
    return true;
  }
  auto *Memory = dyn_cast<MemIntrinsic>(Call);
  if (!Memory || Memory->isVolatile())
    return false;
  const auto *Length = dyn_cast<ConstantInt>(Memory->getLength());
  if (!Length || Length->getValue().ugt(All.End))
    return false;
  const int64_t Size = Length->getZExtValue();
  const auto *Copy = dyn_cast<MemTransferInst>(Memory);
  const bool IsWithin =
      Copy && getUnderlyingObject(Copy->getRawSource(), /*MaxLookup=*/0) ==
                  getUnderlyingObject(Copy->getRawDest(), /*MaxLookup=*/0);
  if (Group || IsWithin || !Size)
    access(U, At, Size,
           std::min(Memory->getParamAlign(U.getOperandNo()).valueOrOne(),
                    Align(WordSize)),
           Group);
  else
    LongAccesses.push_back(
        {Memory, Copy && U.getOperandNo() == 1, {At.First, At.First + Size}});
  return true;
}

/// Operands of a PHI, a select or a comparison have to remain in one part.
bool VariableSplitter::visitJoin(Use &U, const Position &At, Bytes *Group) {
  auto &User = *cast<Instruction>(U.getUser());
  if (Group)
    Group->add(At.Limit);
  else
    Roots.push_back({&U, At.First, At.Limit, /*HasVariable=*/true});
  const auto [Known, IsNew] = Joins.insert({&User, At.Limit});
  if (!IsNew)
    return Known->second == At.Limit;
  if (isa<ICmpInst>(User))
    return true;
  Variables.insert(&User);
  Position Next = At;
  Next.setUnknown();
  Bytes Accessed;
  return visitUsers(User, Next, &Accessed);
}

bool VariableSplitter::isDerived(const Value *Pointer) const {
  const auto *I = dyn_cast<Instruction>(Pointer);
  return I == &Variable ||
         (I &&
          (Variables.count(I) || Constant.count(const_cast<Instruction *>(I))));
}

//===----------------------------------------------------------------------===//
// Parts
//===----------------------------------------------------------------------===//

/// Merges roots whose bytes overlap. SROA splits parts without variable
/// offsets, so adjacent ones are merged, too.
void VariableSplitter::findParts() {
  SmallVector<Part, 16> Ranges;
  for (const Root &R : Roots)
    Ranges.push_back({R.Accessed, R.HasVariable});
  llvm::sort(Ranges, [](const Part &A, const Part &B) {
    return A.Range.Begin < B.Range.Begin;
  });
  for (const Part &P : Ranges) {
    Part *Last = Parts.empty() ? nullptr : &Parts.back();
    if (Last && (P.Range.Begin < Last->Range.End ||
                 (!P.HasVariable && !Last->HasVariable))) {
      Last->Range.add(P.Range);
      Last->HasVariable |= P.HasVariable;
    } else {
      Parts.push_back(P);
    }
  }
  // Copies transfer whole words faster.
  if (!LongAccesses.empty())
    for (unsigned N = 0; N != Parts.size(); ++N)
      Parts[N].Range.End = std::min<int64_t>(
          alignTo(Parts[N].Range.End, WordSize),
          N + 1 == Parts.size() ? All.End : Parts[N + 1].Range.Begin);
  // A copy to other memory also needs the bytes in between.
  Bytes Copied;
  for (const LongAccess &Access : LongAccesses)
    if (Access.IsSource)
      Copied.add(Access.Accessed);
  if (Copied.empty())
    return;
  SmallVector<Part, 4> Old = std::move(Parts);
  Parts.clear();
  int64_t End = Copied.Begin;
  for (const Part &P : Old) {
    if (P.Range.Begin > End && End < Copied.End)
      Parts.push_back({{End, std::min(P.Range.Begin, Copied.End)}});
    Parts.push_back(P);
    End = std::max(End, P.Range.End);
  }
  if (End < Copied.End)
    Parts.push_back({{End, Copied.End}});
}

bool VariableSplitter::canSplit() {
  if (Variable.isArrayAllocation() ||
      !visitUsers(Variable, {0, 0, All}, nullptr) || Variables.empty())
    return false;
  for (const auto &Entry : Joins)
    for (const Value *Operand : Entry.first->operands())
      if (Operand->getType()->isPointerTy() && !isDerived(Operand))
        return false;
  if (any_of(LongAccesses, [&](const LongAccess &Access) {
        return isa<MemTransferInst>(Access.Call) &&
               isDerived(Access.Call->getArgOperand(!Access.IsSource));
      }))
    return false;
  // Code that never runs may have a constant index out of bounds.
  if (any_of(Roots, [&](const Root &R) { return R.Accessed.End > All.End; }))
    return false;
  findParts();
  if (Parts.empty() || Parts.front().Range.Begin < 0 ||
      Parts.back().Range.End > All.End)
    return false;
  return Parts.size() > 1 || Parts[0].Range.End - Parts[0].getStart() < All.End;
}

/// Returns the type of the member or elements at \p Range, or else an array.
Type *VariableSplitter::getType(const Bytes &Range) const {
  const int64_t Size = Range.End - Range.Begin;
  int64_t Begin = Range.Begin;
  for (Type *Ty = Variable.getAllocatedType(); Begin >= 0;) {
    if (!Begin && int64_t(Layout.getTypeAllocSize(Ty)) == Size)
      return Ty;
    if (auto *Structure = dyn_cast<StructType>(Ty)) {
      if (Begin >= int64_t(Layout.getTypeAllocSize(Ty)))
        break;
      const StructLayout &Members = *Layout.getStructLayout(Structure);
      const unsigned N = Members.getElementContainingOffset(Begin);
      Begin -= Members.getElementOffset(N);
      Ty = Structure->getElementType(N);
    } else if (auto *Array = dyn_cast<ArrayType>(Ty)) {
      Type *Element = Array->getElementType();
      const int64_t ElementSize = Layout.getTypeAllocSize(Element);
      if (!ElementSize)
        break;
      if (Begin % ElementSize == 0 && Size % ElementSize == 0)
        return ArrayType::get(Element, Size / ElementSize);
      Begin %= ElementSize;
      Ty = Element;
    } else {
      break;
    }
  }
  LLVMContext &Context = Variable.getContext();
  return Range.Begin % WordSize == 0 && Size % WordSize == 0
             ? ArrayType::get(Type::getInt32Ty(Context), Size / WordSize)
             : ArrayType::get(Type::getInt8Ty(Context), Size);
}

/// Emits the address of the byte \p Offset of the old variable, which is in \p
/// P, as a pointer of type \p Ty.
Value *VariableSplitter::getAddress(IRBuilder<> &B, const Part &P,
                                    int64_t Offset, Type *Ty) const {
  Value *Address = P.Variable;
  if (Offset != P.getStart()) {
    Type *Element = P.Variable->getAllocatedType();
    APInt Distance(Layout.getIndexTypeSizeInBits(P.Variable->getType()),
                   Offset - P.getStart(), /*isSigned=*/true);
    SmallVector<Value *, 4> Indexes;
    for (const APInt &Index : Layout.getGEPIndicesForOffset(Element, Distance))
      Indexes.push_back(B.getInt32(Index.getSExtValue()));
    // A variable index may lead back to the part.
    const bool IsInside = P.Range.Begin <= Offset && Offset <= P.Range.End;
    const auto Advance = [&](Type *Ty, ArrayRef<Value *> Indexes) {
      Address = IsInside ? B.CreateInBoundsGEP(Ty, Address, Indexes)
                         : B.CreateGEP(Ty, Address, Indexes);
    };
    Advance(P.Variable->getAllocatedType(), Indexes);
    if (Distance != 0) {
      Address = B.CreateBitCast(Address, B.getInt8PtrTy());
      Advance(B.getInt8Ty(), B.getInt32(Distance.getSExtValue()));
    }
  }
  return B.CreateBitCast(Address, Ty);
}

/// Moves the constant indexes before the first variable one from \p R, a GEP,
/// to its base, which may be in another part otherwise.
static void skipConstantIndexes(Root &R, const DataLayout &Layout) {
  auto *Address = dyn_cast<GetElementPtrInst>(R.Operand->getUser());
  if (!Address)
    return;
  SmallVector<Value *, 4> Indexes(Address->indices());
  auto *First = find_if(
      Indexes, [](const Value *Index) { return !isa<ConstantInt>(Index); });
  if (First == Indexes.begin())
    return;
  const ArrayRef<Value *> Skipped(Indexes.begin(), First);
  Type *Ty = GetElementPtrInst::getIndexedType(Address->getSourceElementType(),
                                               Skipped);
  R.Offset +=
      Layout.getIndexedOffsetInType(Address->getSourceElementType(), Skipped);
  IRBuilder<> B(Address);
  SmallVector<Value *, 4> Remaining{B.getInt32(0)};
  Remaining.append(First, Indexes.end());
  auto *New = GetElementPtrInst::Create(Ty, UndefValue::get(Ty->getPointerTo()),
                                        Remaining, "", Address);
  New->setIsInBounds(Address->isInBounds());
  New->setDebugLoc(Address->getDebugLoc());
  New->takeName(Address);
  Address->replaceAllUsesWith(New);
  Address->eraseFromParent();
  R.Operand = &New->getOperandUse(GetElementPtrInst::getPointerOperandIndex());
}

/// Replaces \p Access with one for each part.
void VariableSplitter::splitAccess(const LongAccess &Access) {
  IRBuilder<> B(Access.Call);
  auto *Copy = dyn_cast<MemTransferInst>(Access.Call);
  for (const Part &P : Parts) {
    const int64_t Begin = std::max(P.Range.Begin, Access.Accessed.Begin),
                  End = std::min(P.Range.End, Access.Accessed.End),
                  Distance = Begin - Access.Accessed.Begin;
    if (Begin >= End)
      continue;
    Value *Mine = getAddress(B, P, Begin, B.getInt8PtrTy());
    const Align MyAlign =
        commonAlignment(P.Variable->getAlign(), Begin - P.getStart());
    if (!Copy) {
      B.CreateMemSet(Mine, cast<MemSetInst>(Access.Call)->getValue(),
                     End - Begin, MyAlign);
      continue;
    }
    const auto Advance = [&](Value *Pointer) {
      return Distance ? B.CreateInBoundsGEP(B.getInt8Ty(), Pointer,
                                            B.getInt32(Distance))
                      : Pointer;
    };
    if (Access.IsSource)
      B.CreateMemCpy(
          Advance(Copy->getRawDest()),
          commonAlignment(Copy->getDestAlign().valueOrOne(), Distance), Mine,
          MyAlign, End - Begin);
    else
      B.CreateMemCpy(
          Mine, MyAlign, Advance(Copy->getRawSource()),
          commonAlignment(Copy->getSourceAlign().valueOrOne(), Distance),
          End - Begin);
  }
  Access.Call->eraseFromParent();
}

void VariableSplitter::split() {
  IRBuilder<> B(&Variable);
  for (Part &P : Parts) {
    const int64_t Start = P.getStart();
    P.Variable = B.CreateAlloca(getType({Start, P.Range.End}), nullptr,
                                Variable.getName());
    P.Variable->setAlignment(commonAlignment(Variable.getAlign(), Start));
  }
  // The incoming values of a PHI, which are the same for each edge of a block.
  DenseMap<const Value *, Value *> Incoming;
  for (Root &R : Roots) {
    skipConstantIndexes(R, Layout);
    const Part &P = *partition_point(
        Parts, [&](const Part &P) { return P.Range.End <= R.Accessed.Begin; });
    auto *User = cast<Instruction>(R.Operand->getUser());
    Value *Old = *R.Operand;
    Value *New = Incoming.lookup(Old);
    if (!New || !isa<PHINode>(User)) {
      B.SetInsertPoint(isa<PHINode>(User) ? &Variable : User);
      New = getAddress(B, P, R.Offset, Old->getType());
    }
    if (isa<PHINode>(User))
      Incoming[Old] = New;
    R.Operand->set(New);
  }
  for (const LongAccess &Access : LongAccesses)
    splitAccess(Access);
  for (Instruction *Lifetime : Lifetimes)
    Lifetime->eraseFromParent();
  for (Instruction *Pointer : reverse(Constant))
    Pointer->eraseFromParent();
  Variable.eraseFromParent();
}

bool SplitVariables::runOnFunction(Function &F) {
  if (skipFunction(F))
    return false;
  SmallVector<AllocaInst *, 4> Variables;
  for (Instruction &I : F.getEntryBlock())
    if (auto *Variable = dyn_cast<AllocaInst>(&I))
      if (Variable->getAllocatedType()->isAggregateType())
        Variables.push_back(Variable);
  if (Variables.empty())
    return false;
  const KGPU::FlatStructures Flat(*F.getParent());
  bool Changed = false;
  for (AllocaInst *Variable : Variables) {
    VariableSplitter Splitter(*Variable, Flat);
    if (!Splitter.canSplit())
      continue;
    Splitter.split();
    Changed = true;
  }
  return Changed;
}
