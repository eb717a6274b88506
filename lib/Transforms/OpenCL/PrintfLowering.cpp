//===- PrintfLowering.cpp - Lower printf to stores to a buffer ------------===//
//
// A call of printf stores a record with the index of the call and its
// arguments, except for most constants, from which the host prints the text:
//
//   r = printf("%d", x)   ->   p = _printf_acquire_buffer(buffer, 8)
//                              if (p >= 0)
//                                store the index and x at buffer + p
//                              r = p >> 31
//
// All calls share the function that allocates the record. It returns the offset
// of the record in the buffer, or -1 if there is no buffer or it is full.
//
//===----------------------------------------------------------------------===//

#include "Transforms/OpenCL/PrintfLowering.h"
#include "Formats/CLPrintf.h"
#include "IR/AddressSpaces.h"
#include "IR/Intrinsics/KGPUIntrinsics.h"
#include "Passes.h"
#include "Support/Recovery.h"
#include "Transforms/OpenCL/PrintfMetadata.h"
#include "llvm/ADT/StringExtras.h"
#include "llvm/IR/IRBuilder.h"
#include "llvm/IR/InstIterator.h"
#include "llvm/IR/Module.h"
#include "llvm/Pass.h"
#include "llvm/Transforms/Utils/BasicBlockUtils.h"

using namespace llvm;

namespace {

class PrintfLoweringPass : public ModulePass {
public:
  static char ID;
  explicit PrintfLoweringPass(std::string *Metadata = nullptr)
      : ModulePass(ID), Metadata(Metadata ? *Metadata : UnusedMetadata) {}

  bool runOnModule(Module &M) override;

private:
  std::string UnusedMetadata;
  std::string &Metadata;
};

/// Lowers the calls of a module, and defines the functions that they need.
class PrintfWriter {
public:
  explicit PrintfWriter(Module &M)
      : M(M), B(M.getContext()), Buffer(B.getInt8PtrTy(GLOBAL_ADDR_SPACE)) {}

  /// Returns the result of the call: 0, or -1 if the record wasn't written.
  Value *writeRecord(CallInst &Printf, const PrintfMetadataWriter::Call &Call);
  /// Has to be called after the last record.
  void finish();

private:
  Value *convertArgument(Value *V);
  void write(Value *V);
  void store(Value *Element);
  void copyText(Value *From);
  void defineCopyText(Function &F);
  void defineAcquire(Function &F);
  Value *getAddress(Value *Base, Value *Offset) {
    return B.CreateGEP(B.getInt8Ty(), Base, Offset);
  }
  Value *getWordAddress(Value *Base, unsigned Offset) {
    return B.CreateBitCast(getAddress(Base, B.getInt32(Offset)),
                           B.getInt32Ty()->getPointerTo(GLOBAL_ADDR_SPACE));
  }

  Module &M;
  IRBuilder<> B;
  PointerType *const Buffer;
  Function *Acquire = nullptr;
  /// The address of the current record, and the offset of its next value.
  Value *Record = nullptr;
  unsigned Offset = 0;
  SmallVector<std::pair<StoreInst *, unsigned>, 32> Stores;
  /// Whether the sizes of all records are multiples of four, so that the
  /// records are aligned.
  bool AllWords = true;
};

} // namespace

char PrintfLoweringPass::ID;
INITIALIZE_PASS(PrintfLoweringPass, "kgpu-printf-lowering",
                "OpenCL Printf Lowering", false, false)

ModulePass *llvm::createPrintfLoweringPass(std::string &Metadata) {
  return new PrintfLoweringPass(&Metadata);
}

/// Converts \p V to the type that records contain: pointers to integers, and
/// double to float.
Value *PrintfWriter::convertArgument(Value *V) {
  Type *Ty = V->getType();
  if (Ty->isPointerTy())
    return B.CreatePtrToInt(
        V, B.getIntNTy(M.getDataLayout().getTypeSizeInBits(Ty)), "_p2i");
  if (!Ty->getScalarType()->isDoubleTy())
    return V;
  Type *Float = Ty->getWithNewType(B.getFloatTy());
  const auto *Extended = dyn_cast<FPExtInst>(V);
  return B.CreateFPCast(Extended ? Extended->getOperand(0) : V, Float);
}

void PrintfWriter::store(Value *Element) {
  Type *Ty = Element->getType();
  Value *To = B.CreateBitCast(getAddress(Record, B.getInt32(Offset)),
                              Ty->getPointerTo(GLOBAL_ADDR_SPACE));
  Stores.push_back({B.CreateAlignedStore(Element, To, Align(1)), Offset});
  Offset += Ty->getPrimitiveSizeInBits() / 8;
}

void PrintfWriter::write(Value *V) {
  const auto *Vector = dyn_cast<FixedVectorType>(V->getType());
  if (!Vector)
    return store(V);
  for (unsigned I = 0; I < Vector->getNumElements(); ++I)
    store(B.CreateExtractElement(V, I));
}

/// Calls a function that copies the string at \p From to the record. There is
/// one for each address space.
void PrintfWriter::copyText(Value *From) {
  From = B.CreateBitCast(
      From, B.getInt8PtrTy(From->getType()->getPointerAddressSpace()));
  FunctionCallee Callee = M.getOrInsertFunction(
      "_printf_copy_text" + utostr(From->getType()->getPointerAddressSpace()),
      B.getVoidTy(), Buffer, From->getType());
  B.CreateCall(Callee, {getAddress(Record, B.getInt32(Offset)), From});
  Offset += CLPrintf::MaxStringLength;
  auto &F = *cast<Function>(Callee.getCallee());
  const IRBuilderBase::InsertPointGuard Guard(B);
  if (F.empty())
    defineCopyText(F);
}

/// The loop copies characters up to the terminating zero, or as many as a
/// record can contain. A null pointer is an empty string.
void PrintfWriter::defineCopyText(Function &F) {
  F.setLinkage(GlobalValue::InternalLinkage);
  auto *Entry = BasicBlock::Create(M.getContext(), "entry", &F),
       *Next = BasicBlock::Create(M.getContext(), "next", &F),
       *Done = BasicBlock::Create(M.getContext(), "done", &F);
  B.SetInsertPoint(Entry);
  B.CreateStore(B.getInt8(0), F.getArg(0));
  B.CreateCondBr(B.CreateIsNull(F.getArg(1)), Done, Next);
  B.SetInsertPoint(Next);
  PHINode *Index = B.CreatePHI(B.getInt32Ty(), 2);
  Value *Character =
      B.CreateLoad(B.getInt8Ty(), getAddress(F.getArg(1), Index));
  B.CreateStore(Character, getAddress(F.getArg(0), Index));
  Value *NextIndex = B.CreateAdd(Index, B.getInt32(1));
  Index->addIncoming(B.getInt32(0), Entry);
  Index->addIncoming(NextIndex, Next);
  B.CreateCondBr(
      B.CreateOr(
          B.CreateIsNull(Character),
          B.CreateICmpEQ(NextIndex, B.getInt32(CLPrintf::MaxStringLength))),
      Done, Next);
  B.SetInsertPoint(Done);
  B.CreateRetVoid();
}

Value *PrintfWriter::writeRecord(CallInst &Printf,
                                 const PrintfMetadataWriter::Call &Call) {
  B.SetInsertPoint(&Printf);
  Value *Address = B.CreateCall(KGPU::getDeclaration(
      &M, Intrinsic::kgpu_get_printf_buffer_reg, {Buffer}));
  FunctionCallee Callee = M.getOrInsertFunction(
      "_printf_acquire_buffer", B.getInt32Ty(), Buffer, B.getInt32Ty());
  Acquire = cast<Function>(Callee.getCallee());
  Value *Start = B.CreateCall(Callee, {Address, B.getInt32(Call.RecordSize)});
  Value *IsAllocated = B.CreateICmpSGE(Start, B.getInt32(0));

  B.SetInsertPoint(SplitBlockAndInsertIfThen(IsAllocated, &Printf, false));
  Record = getAddress(Address, Start);
  Offset = 0;
  write(B.getInt32(Call.Index));
  for (const auto &Argument : Call.RuntimeArguments)
    if (Argument.IsText)
      copyText(Argument.V);
    else
      write(convertArgument(Argument.V));
  AllWords &= Call.RecordSize % 4 == 0;

  B.SetInsertPoint(&Printf);
  return B.CreateAShr(Start, 31);
}

/// Allocates records by compare-and-swap, so that one that doesn't fit takes no
/// space. It sets the overflow flag, after which all further records are
/// dropped.
void PrintfWriter::defineAcquire(Function &F) {
  auto Block = [&](const char *Name) {
    return BasicBlock::Create(M.getContext(), Name, &F);
  };
  BasicBlock *Entry = Block("entry"), *Open = Block("open"),
             *Check = Block("check"), *Take = Block("take"),
             *Done = Block("done"), *Full = Block("full"),
             *Closed = Block("closed");
  Value *Base = F.getArg(0), *Size = F.getArg(1);
  const auto WordAt = [&](size_t Offset) {
    return getWordAddress(Base, Offset);
  };
  const auto Read = [&](Value *Address) {
    return B.CreateLoad(B.getInt32Ty(), Address, /*isVolatile=*/true);
  };
  B.SetInsertPoint(Entry);
  B.CreateCondBr(B.CreateIsNull(Base), Closed, Open);

  B.SetInsertPoint(Open);
  Value *Capacity = Read(WordAt(offsetof(Printf_BufferHeader, Capacity)));
  Value *Overflow = WordAt(offsetof(Printf_BufferHeader, Overflow));
  Value *UsedAddress = WordAt(offsetof(Printf_BufferHeader, used_bytes));
  Value *First = Read(UsedAddress);
  B.CreateCondBr(B.CreateIsNull(Read(Overflow)), Check, Closed);

  B.SetInsertPoint(Check);
  PHINode *Used = B.CreatePHI(B.getInt32Ty(), 2);
  Value *Start = B.CreateAdd(Used, B.getInt32(sizeof(Printf_BufferHeader)));
  B.CreateCondBr(B.CreateICmpULE(B.CreateAdd(Start, Size), Capacity), Take,
                 Full);

  B.SetInsertPoint(Take);
  Value *Exchange = B.CreateAtomicCmpXchg(
      UsedAddress, Used, B.CreateAdd(Used, Size), MaybeAlign(4),
      AtomicOrdering::Monotonic, AtomicOrdering::Monotonic);
  Used->addIncoming(First, Open);
  Used->addIncoming(B.CreateExtractValue(Exchange, 0), Take);
  B.CreateCondBr(B.CreateExtractValue(Exchange, 1), Done, Check);

  B.SetInsertPoint(Done);
  B.CreateRet(Start);
  B.SetInsertPoint(Full);
  B.CreateStore(B.getInt32(1), Overflow);
  B.CreateBr(Closed);
  B.SetInsertPoint(Closed);
  B.CreateRet(B.getInt32(-1));
}

void PrintfWriter::finish() {
  if (!Acquire)
    return;
  defineAcquire(*Acquire);
  Acquire->setLinkage(GlobalValue::InternalLinkage);
  if (AllWords)
    for (auto [Store, Offset] : Stores)
      Store->setAlignment(commonAlignment(Align(4), Offset));
}

bool PrintfLoweringPass::runOnModule(Module &M) {
  KCLC_ASSERT(M.getDataLayout().isLittleEndian() && "LittleEndian is expected");
  SmallVector<CallInst *, 16> Calls;
  for (Function &F : M)
    for (Instruction &I : instructions(F))
      if (KGPU::getIntrinsicID(I) == Intrinsic::kgpu_printf)
        Calls.push_back(cast<CallInst>(&I));
  if (Calls.empty())
    return false;

  PrintfMetadataWriter Entries(Metadata);
  PrintfWriter Writer(M);
  SmallVector<Optional<PrintfMetadataWriter::Call>, 0> Records;
  for (const CallInst *Printf : Calls)
    Records.push_back(Entries.add(*Printf));
  // In reverse order, since lowering a call splits its block and moves all
  // instructions after it to a new one.
  for (; !Calls.empty(); Records.pop_back()) {
    CallInst *Printf = Calls.pop_back_val();
    Value *Result = ConstantInt::getSigned(Printf->getType(), -1);
    if (const auto &Record = Records.back())
      Result = Writer.writeRecord(*Printf, *Record);
    Printf->replaceAllUsesWith(Result);
    Printf->eraseFromParent();
  }
  // Removes unused constant expressions. They would keep the strings alive,
  // whose addresses need constant registers.
  for (GlobalVariable &G : M.globals())
    G.removeDeadConstantUsers();
  Writer.finish();
  return true;
}
