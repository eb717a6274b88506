//===- Texts.cpp - Print expressions for reports --------------------------===//

#include "Analysis/AccessPatterns/Texts.h"
#include "IR/Intrinsics/KGPUIntrinsics.h"
#include "llvm/ADT/Sequence.h"
#include "llvm/ADT/StringExtras.h"
#include "llvm/Analysis/LoopInfo.h"
#include "llvm/Analysis/ScalarEvolutionExpressions.h"
#include "llvm/IR/Instructions.h"
#include "llvm/IR/Operator.h"

using namespace llvm;
using namespace llvm::KGPU;

static std::string getFloatText(const APFloat &Number) {
  SmallString<16> Text;
  Number.toString(Text, /*FormatPrecision=*/0, /*FormatMaxPadding=*/3);
  return std::string(Text);
}

//===----------------------------------------------------------------------===//
// Values
//===----------------------------------------------------------------------===//

static std::string getDimension(const Value *V) {
  const auto *Number = dyn_cast<ConstantInt>(V);
  return Number && Number->getValue().ult(3)
             ? std::string(1, "XYZ"[Number->getZExtValue()])
             : "Invalid Dim";
}

static std::string joinArguments(const CallBase &Call, StringRef Separator,
                                 unsigned Depth) {
  return join(map_range(Call.args(),
                        [=](const Use &U) { return ValueToString(U, Depth); }),
              Separator);
}

static std::string getCallText(const CallBase &Call, unsigned Depth) {
  const Function *Callee = Call.getCalledFunction();
  const unsigned Id = getIntrinsicID(Call);
  if (!Id)
    return ((Callee ? Callee->getName() : "func?") + "(" +
            join(map_range(seq(0u, Call.arg_size()),
                           [](unsigned N) { return "arg" + utostr(N); }),
                 ", ") +
            ")")
        .str();
  const auto Argument = [&](unsigned N) {
    return ValueToString(Call.getArgOperand(N), Depth);
  };
  switch (Id) {
  case Intrinsic::abs:
  case Intrinsic::fabs:
    return "abs(" + Argument(0) + ")";
  case Intrinsic::opencl_get_global_id:
    return getDimension(Call.getArgOperand(0));
  case Intrinsic::opencl_get_global_size:
    return "N" + getDimension(Call.getArgOperand(0));
  case Intrinsic::opencl_get_group_id:
    return "G" + getDimension(Call.getArgOperand(0));
  case Intrinsic::opencl_get_local_id:
    return "L" + getDimension(Call.getArgOperand(0));
  case Intrinsic::opencl_get_local_size:
    return "LN" + getDimension(Call.getArgOperand(0));
  case Intrinsic::kgpu_fceil:
    return (Callee->getName() + "(" + joinArguments(Call, ",", Depth) + ")")
        .str();
  case Intrinsic::kgpu_floor:
    return "floor(" + Argument(0) + ")";
  case Intrinsic::kgpu_image_load:
  case Intrinsic::kgpu_opencl_image_load:
    return "read from image_" + Argument(0);
  case Intrinsic::kgpu_image_store:
    return "write to image_" + Argument(0);
  case Intrinsic::kgpu_imax:
  case Intrinsic::kgpu_max:
  case Intrinsic::kgpu_umax:
    return "max(" + joinArguments(Call, ",", Depth) + ")";
  case Intrinsic::kgpu_imin:
  case Intrinsic::kgpu_min:
  case Intrinsic::kgpu_umin:
    return "min(" + joinArguments(Call, ",", Depth) + ")";
  case Intrinsic::kgpu_mad:
  case Intrinsic::kgpu_smad24:
  case Intrinsic::kgpu_umad24:
    return "mad(" + joinArguments(Call, ", ", Depth) + ")";
  case Intrinsic::kgpu_sad:
    return "sad(" + joinArguments(Call, ", ", Depth) + ")";
  case Intrinsic::kgpu_mul16:
  case Intrinsic::kgpu_smul24:
  case Intrinsic::kgpu_umul16:
  case Intrinsic::kgpu_umul24:
    return "(" + Argument(0) + " mul " + Argument(1) + ")";
  case Intrinsic::kgpu_ldc:
    return "c";
  case Intrinsic::kgpu_texture_getsize:
    return "N";
  default:
    return "? func()";
  }
}

static StringRef getPredicateText(CmpInst::Predicate Predicate) {
  switch (Predicate) {
  case CmpInst::FCMP_OEQ:
  case CmpInst::ICMP_EQ:
    return " == ";
  case CmpInst::FCMP_ONE:
  case CmpInst::ICMP_NE:
    return " != ";
  case CmpInst::FCMP_OGT:
  case CmpInst::ICMP_SGT:
  case CmpInst::ICMP_UGT:
    return " > ";
  case CmpInst::FCMP_OGE:
  case CmpInst::ICMP_SGE:
  case CmpInst::ICMP_UGE:
    return " >= ";
  case CmpInst::FCMP_OLT:
  case CmpInst::ICMP_SLT:
  case CmpInst::ICMP_ULT:
    return " < ";
  case CmpInst::FCMP_OLE:
  case CmpInst::ICMP_SLE:
  case CmpInst::ICMP_ULE:
    return " <= ";
  default:
    return " ? ";
  }
}

static std::string getInstructionText(const Instruction &I, unsigned Depth) {
  const auto Operand = [&](unsigned N) {
    return ValueToString(I.getOperand(N), Depth);
  };
  const auto NameOr = [&](const std::string &Text) {
    return I.hasName() ? I.getName().str() : Text;
  };
  if (isa<BinaryOperator>(I))
    return "(" + Operand(0) + " " + I.getOpcodeName() + " " + Operand(1) + ")";
  if (isa<CastInst>(I))
    return Operand(0);
  if (const auto *Comparison = dyn_cast<CmpInst>(&I))
    return ("(" + Operand(0) + getPredicateText(Comparison->getPredicate()) +
            Operand(1) + ")")
        .str();
  switch (I.getOpcode()) {
  case Instruction::Alloca:
    return NameOr("alloc");
  case Instruction::Call:
    return getCallText(cast<CallBase>(I), Depth);
  case Instruction::ExtractElement:
    return Operand(0) + "[" + Operand(1) + "]";
  case Instruction::GetElementPtr: {
    std::string Text = Operand(0);
    for (const unsigned N : seq(1u, I.getNumOperands()))
      Text += "[" + Operand(N) + "]";
    return Text;
  }
  case Instruction::Load:
    return NameOr(Operand(0));
  case Instruction::PHI:
    return NameOr("phi");
  case Instruction::Store:
    return "";
  default:
    return std::string("? ") + I.getOpcodeName();
  }
}

std::string KGPU::ValueToString(const Value *V, unsigned Depth) {
  constexpr unsigned MaxDepth = 10;
  if (!V)
    return "null";
  if (const auto *Number = dyn_cast<ConstantInt>(V))
    return toString(Number->getValue(), 10, /*Signed=*/true);
  if (const auto *Number = dyn_cast<ConstantFP>(V))
    return getFloatText(Number->getValueAPF());
  if (isa<Constant>(V))
    return "";
  if (isa<Argument>(V))
    return V->getName().str();
  const auto *I = dyn_cast<Instruction>(V);
  const std::string Text =
      I && Depth != MaxDepth ? getInstructionText(*I, Depth + 1) : "";
  return Text.empty() ? "?" : Text;
}

//===----------------------------------------------------------------------===//
// Expressions
//===----------------------------------------------------------------------===//

static std::string getOperationText(const SCEV &S, ScalarEvolution &SE) {
  const auto Get = [&](const SCEV *Operand) {
    return SCEVToString(Operand, SE);
  };
  const auto JoinOperands = [&](StringRef Separator) {
    return "(" +
           join(map_range(cast<SCEVNAryExpr>(S).operands(), Get), Separator) +
           ")";
  };
  switch (S.getSCEVType()) {
  case scConstant:
    return ValueToString(cast<SCEVConstant>(S).getValue());
  case scPtrToInt:
  case scSignExtend:
  case scTruncate:
  case scZeroExtend:
    return Get(cast<SCEVCastExpr>(S).getOperand());
  case scAddExpr:
    return JoinOperands(" + ");
  case scMulExpr:
    return JoinOperands(" * ");
  case scUDivExpr:
    return "(" + Get(cast<SCEVUDivExpr>(S).getLHS()) + " / " +
           Get(cast<SCEVUDivExpr>(S).getRHS()) + ")";
  case scAddRecExpr:
    return ValueToString(
        cast<SCEVAddRecExpr>(S).getLoop()->getInductionVariable(SE));
  case scUnknown:
    return ValueToString(cast<SCEVUnknown>(S).getValue());
  default:
    return "";
  }
}

std::string KGPU::SCEVToString(const SCEV *S, ScalarEvolution &SE) {
  constexpr unsigned MaxOperands = 1000;
  if (!S)
    return "Not Computable";
  const std::string Text =
      S->getExpressionSize() > MaxOperands ? "" : getOperationText(*S, SE);
  return Text.empty() ? "Not Recognizable" : Text;
}

std::string KGPU::getText(const Optional<FloatSum> &Sum, ScalarEvolution &SE) {
  if (!Sum)
    return SCEVToString(nullptr, SE);
  std::vector<std::string> Terms;
  Sum->forEachTerm([&](ArrayRef<const SCEV *> Factors, double Count) {
    std::vector<std::string> Texts;
    if (Count != 1 || Factors.empty())
      Texts.push_back(getFloatText(APFloat(Count)));
    for (const SCEV *Factor : Factors)
      Texts.push_back(SCEVToString(Factor, SE));
    const std::string Product = join(Texts, " * ");
    Terms.push_back(Texts.size() == 1 ? Product : "(" + Product + ")");
  });
  // The terms are ordered by the addresses of their SCEVs, which vary.
  sort(Terms);
  if (Terms.empty())
    return "0";
  return Terms.size() == 1 ? Terms[0] : "(" + join(Terms, " + ") + ")";
}
