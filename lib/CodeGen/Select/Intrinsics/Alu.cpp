//===- Alu.cpp - Select arithmetic intrinsics -----------------------------===//
//
// Selects arithmetic intrinsics that are a single instruction, or nearly so:
// special functions such as the reciprocal and the sine, absolute value,
// minimum and maximum, saturating and halving additions, 16-bit
// multiplications, comparisons and selects, and also pixel kills. A clamp to
// [0, 1] can be folded into the instruction that defines its operand, if that
// is in the same block, can saturate and has no other user.
//
// Multiply-adds are in Products.cpp, most operations on bits in Bits.cpp, and
// conversions in Conversions.cpp.
//
//===----------------------------------------------------------------------===//

#include "CodeGen/Select/Intrinsics/Handlers.h"

using namespace llvm;

// A clamp folded by KGPUSelectDestModIntrinsic reaches the instruction only through this function:
// Flags.Saturate becomes Mod::Sat here. A handler that leaves its ResultFlags unnamed drops the
// clamp, so its intrinsic must stay out of the list in AllowClamp.
static uint64_t getMods(KGPUFastISel &S, const CallInst &I, ResultFlags Flags) {
  return S.GetDefaultModsAndMakeUniform(I) | (Flags.Saturate ? Mod::Sat : 0);
}

/// The register of an argument; bytes are extended to 16 bits.
static Register getSource(KGPUFastISel &S, const Value *V) {
  Register Reg = S.getKGPURegForValue(V);
  // The extension is signed so that absolute value and negation still see a negative byte: 0xFF
  // becomes 0xFFFF, which is -1 in 16 bits, where zero extension would give 255.
  return V->getType()->isIntegerTy(8) ? S.extendByte(Reg, /*Signed=*/true)
                                      : Reg;
}

//===----------------------------------------------------------------------===//
// One source
//===----------------------------------------------------------------------===//

namespace {
// The opcodes of one function for f16 (Half) and f32 (Full). KGPUHandleUnaryIntrinsic picks
// between them by the result type.
struct UnaryOpcodes {
  unsigned Half, Full;
  /// Whether this is a special function (EFU), which only reads general
  /// registers.
  bool IsEFU;
};
} // namespace

// An intrinsic routed to KGPUHandleUnaryIntrinsic needs a case here, as other IDs end in the
// unreachable default. The last member must be true for special functions, or their source is not
// passed through enforceEFUArg.
static UnaryOpcodes getUnaryOpcodes(unsigned ID) {
  switch (ID) {
  case Intrinsic::cos:
    return {KGPU::HCOSr, KGPU::FCOSr, true};
  case Intrinsic::sin:
    return {KGPU::HSINr, KGPU::FSINr, true};
  case Intrinsic::sqrt:
    return {KGPU::HSQRTr, KGPU::FSQRTr, true};
  case Intrinsic::exp2:
    return {KGPU::HEXP2Hr, KGPU::FEXP2r, true};
  case Intrinsic::log2:
    return {KGPU::HLOG2Hr, KGPU::FLOG2r, true};
  case Intrinsic::kgpu_rcp:
    return {KGPU::HRCPr, KGPU::FRCPr, true};
  case Intrinsic::kgpu_rsq:
    return {KGPU::HRSQHr, KGPU::FRSQr, true};
  case Intrinsic::kgpu_fceil:
    return {KGPU::HFCEILr, KGPU::FCEILr, false};
  case Intrinsic::kgpu_floor:
    return {KGPU::HFLOORr, KGPU::FLOORr, false};
  case Intrinsic::kgpu_sign:
    return {KGPU::HFSGNr, KGPU::FSGNr, false};
  case Intrinsic::kgpu_trunc:
    return {KGPU::HFTRUNCr, KGPU::FTRUNCr, false};
  default:
    KCLC_UNREACHABLE("Not a function of one source");
  }
}

bool llvm::KGPUHandleUnaryIntrinsic(KGPUFastISel &S, const CallInst &I,
                                    ResultFlags Flags) {
  EVT VT = S.getLegalType(I.getType());
  KCLC_ASSERT(VT == MVT::f16 || VT == MVT::f32);
  UnaryOpcodes Opcodes = getUnaryOpcodes(getCalledIntrinsic(&I));
  Register Src = S.getKGPURegForValue(I.getArgOperand(0));
  // This has to come before the emit, which reads whatever register is left in Src.
  if (Opcodes.IsEFU)
    S.enforceEFUArg(Src);
  S.emit(VT == MVT::f16 ? Opcodes.Half : Opcodes.Full, S.getKGPURegForValue(&I),
         {Src}, getMods(S, I, Flags));
  return true;
}

// Absolute value and negation are modifiers on the source of a single instruction, so only the
// modifiers depend on the mode. The mode is argument 1 of kgpu_absneg and kgpu_iabsneg and must be
// a constant; other intrinsics handled here keep mode 0, the absolute value.
bool llvm::KGPUHandleAbsNegIntrinsic(KGPUFastISel &S, const CallInst &I,
                                     ResultFlags Flags) {
  // Indexed by the mode: 0 sets Abs0, 1 sets Neg0 and 2 sets both. The assertion on Mode below
  // keeps the index within these three entries.
  static const uint64_t SourceMods[] = {Mod::Abs0, Mod::Neg0,
                                        Mod::Abs0 | Mod::Neg0};
  uint64_t Mode = 0;
  unsigned ID = getCalledIntrinsic(&I);
  if (ID == Intrinsic::kgpu_absneg || ID == Intrinsic::kgpu_iabsneg)
    Mode = getConstantArg(I, 1).getZExtValue();
  KCLC_ASSERT(Mode < 3 && "Unknown mode in absneg intrinsic");
  EVT VT = S.getLegalType(I.getType());
  KCLC_ASSERT(!VT.isVector() && VT != MVT::i64 &&
              "Absneg not supported for type");
  // Types other than f32, f16 and i32 fall through to the 16-bit integer opcode. That suits i16,
  // and also i8 because getSource has widened the byte; i64 would land there too, hence the
  // assertion above.
  unsigned Opcode = VT == MVT::f32   ? KGPU::FABSNEGr
                    : VT == MVT::f16 ? KGPU::HFABSNEGr
                    : VT == MVT::i32 ? KGPU::IABSNEGr
                                     : KGPU::HIABSNEGr;
  S.emit(Opcode, S.getKGPURegForValue(&I), {getSource(S, I.getArgOperand(0))},
         getMods(S, I, Flags) | SourceMods[Mode]);
  return true;
}

//===----------------------------------------------------------------------===//
// Two sources
//===----------------------------------------------------------------------===//

namespace {
// An operation as opcodes for 16 and 32 bits plus the modifiers that set it apart from others with
// the same opcodes. An empty Half means that there is no 16-bit form.
struct BinaryOperation {
  ALU2OpcodeSet Half, Full;
  uint64_t Mods = 0;
};
} // namespace

static BinaryOperation getBinaryOperation(unsigned ID) {
  switch (ID) {
  case Intrinsic::kgpu_imax:
    return {ALU2(HIMAX), ALU2(IMAX)};
  case Intrinsic::kgpu_imin:
    return {ALU2(HIMIN), ALU2(IMIN)};
  case Intrinsic::kgpu_umax:
    return {ALU2(HUMAX), ALU2(UMAX)};
  case Intrinsic::kgpu_umin:
    return {ALU2(HUMIN), ALU2(UMIN)};
  case Intrinsic::kgpu_max:
    return {ALU2(HFMAX), ALU2(FMAX)};
  case Intrinsic::kgpu_min:
    return {ALU2(HFMIN), ALU2(FMIN)};
  // The saturating and halving forms are the plain addition or subtraction with Mod::Sat or
  // Mod::Shr. Signed and unsigned forms need different opcodes because their limits differ: in 16
  // bits, 30000 + 10000 saturates to 32767 when signed, but fits when unsigned, where the limit is
  // 65535.
  case Intrinsic::kgpu_iadd_sat:
    return {ALU2(HIADD), ALU2(IADD), Mod::Sat};
  case Intrinsic::kgpu_iadd_shr:
    return {ALU2(HIADD), ALU2(IADD), Mod::Shr};
  case Intrinsic::kgpu_isub_sat:
    return {ALU2(HISUB), ALU2(ISUB), Mod::Sat};
  case Intrinsic::kgpu_isub_shr:
    return {ALU2(HISUB), ALU2(ISUB), Mod::Shr};
  case Intrinsic::kgpu_uadd_sat:
    return {ALU2(HUADD), ALU2(UADD), Mod::Sat};
  case Intrinsic::kgpu_uadd_shr:
    return {ALU2(HUADD), ALU2(UADD), Mod::Shr};
  case Intrinsic::kgpu_usub_sat:
    return {ALU2(HUSUB), ALU2(USUB), Mod::Sat};
  case Intrinsic::kgpu_usub_shr:
    return {ALU2(HUSUB), ALU2(USUB), Mod::Shr};
  // The results of these always have 32 bits.
  case Intrinsic::kgpu_mul16:
    return {{}, ALU2(IMUL16)};
  case Intrinsic::kgpu_umul16:
    return {{}, ALU2(UMUL16)};
  case Intrinsic::kgpu_umull16:
    return {{}, ALU2(UMULL)};
  case Intrinsic::kgpu_add_div2:
    return {{}, ALU2(FADDDIV2)};
  case Intrinsic::kgpu_add_mul2:
    return {{}, ALU2(FADDMUL2)};
  default:
    KCLC_UNREACHABLE("Not an operation on two sources");
  }
}

bool llvm::KGPUHandleBinaryIntrinsic(KGPUFastISel &S, const CallInst &I,
                                     ResultFlags Flags) {
  EVT VT = S.getLegalType(I.getType());
  BinaryOperation Operation = getBinaryOperation(getCalledIntrinsic(&I));
  const ALU2OpcodeSet &Set =
      VT.getSizeInBits() == 32 ? Operation.Full : Operation.Half;
  // Catches the empty Half sets of operations such as kgpu_mul16, which have no register form to
  // build.
  KCLC_ASSERT(!VT.isVector() && Set.rr && "Unsupported type");
  // Mod::Sat can come from either side: from the table for kgpu_iadd_sat, or from getMods when a
  // clamp was folded into, say, kgpu_max.
  S.BuildALU2MI(I, Set, S.getKGPURegForValue(&I),
                getMods(S, I, Flags) | Operation.Mods);
  return true;
}

bool llvm::KGPUHandleDotProductIntrinsic(KGPUFastISel &S, const CallInst &I,
                                         ResultFlags) {
  unsigned ID = getCalledIntrinsic(&I);
  // An ID other than kgpu_dp2 and kgpu_dp3 is taken to be the product of four components, without
  // a check.
  unsigned Opcode = ID == Intrinsic::kgpu_dp2   ? KGPU::PSEUDO_DP2rr
                    : ID == Intrinsic::kgpu_dp3 ? KGPU::PSEUDO_DP3rr
                                                : KGPU::PSEUDO_DP4rr;
  S.emit(Opcode, S.getKGPURegForValue(&I),
         {S.getKGPURegForValue(I.getArgOperand(0)),
          S.getKGPURegForValue(I.getArgOperand(1))},
         S.GetDefaultModsAndMakeUniform(I));
  return true;
}

bool llvm::KGPUHandleGetBitIntrinsic(KGPUFastISel &S, const CallInst &I,
                                     ResultFlags) {
  EVT VT = S.getLegalType(I.getArgOperand(0)->getType());
  KCLC_ASSERT(VT == MVT::i16 || VT == MVT::i32);
  bool IsFull = VT == MVT::i32;
  Register Dst = S.getKGPURegForValue(&I);
  Register A = S.getKGPURegForValue(I.getArgOperand(0));
  Register B = S.getKGPURegForValue(I.getArgOperand(1));
  // The two sources may not both stay in constant registers. Moving one of them is enough, so A is
  // left where it is.
  if (S.isConstReg(A) && S.isConstReg(B))
    S.enforceGPR(B, VT);
  uint64_t Mods = S.GetDefaultModsAndMakeUniform(I);
  unsigned Opcode = IsFull ? KGPU::GETBITrr : KGPU::HGETBITrr;
  // If the result lives in a predicate register, the instruction writes it directly and needs no
  // copy. Otherwise the bit is first produced in a register as wide as the source.
  if (S.getRegClassFor(Dst) == &KGPU::PredRCRegClass) {
    S.emit(Opcode, Dst, {A, B}, Mods | Mod::PredicateResult);
    return true;
  }
  Register Bit =
      S.emit(Opcode, IsFull ? &KGPU::FullRCRegClass : &KGPU::HalfRCRegClass,
             {A, B}, Mods);
  // The width of the source and that of the result are independent. For an i32 source and a half
  // Dst, Bit is a full register and must be converted to 16 bits before the copy.
  S.generateConvertIfNeeded(S.isHalfReg(Dst) ? MVT::i16 : MVT::i32, Bit);
  S.FastEmit_copy(Dst, Bit);
  return true;
}

bool llvm::KGPUHandleCompareIntrinsic(KGPUFastISel &S, const CallInst &I,
                                      ResultFlags) {
  // Argument 2 is cast without translation, so it must hold the numeric value of a
  // CmpInst::Predicate, for example 32 for ICMP_EQ. Arguments 2 and 3 must both be constants.
  auto Predicate = CmpInst::Predicate(getConstantArg(I, 2).getZExtValue());
  // A zero in argument 3 asks for a true result with all bits set.
  S.KGPUFastEmitCompare(I, Predicate, S.getKGPURegForValue(&I),
                        I.getArgOperand(0), I.getArgOperand(1),
                        /*AllOnes=*/getConstantArg(I, 3).isZero());
  return true;
}

bool llvm::KGPUHandleFractIntrinsic(KGPUFastISel &S, const CallInst &I,
                                    ResultFlags) {
  S.generateFract(S.getLegalType(I.getType()), S.getKGPURegForValue(&I),
                  S.getKGPURegForValue(I.getArgOperand(0)));
  return true;
}

//===----------------------------------------------------------------------===//
// Three sources
//===----------------------------------------------------------------------===//

bool llvm::KGPUHandleCheckpointIntrinsic(KGPUFastISel &S, const CallInst &I,
                                         ResultFlags) {
  KCLC_ASSERT(!I.getType()->isVectorTy() && "No vector support");
  SmallVector<SrcOpd, 3> Sources;
  for (unsigned N = 0; N != 3; ++N) {
    Register Reg = S.getKGPURegForValue(I.getArgOperand(N));
    // Each source is moved according to its own type, since the arguments need not have the type
    // of the result.
    S.enforceGPR(Reg, S.getLegalType(I.getArgOperand(N)->getType()));
    Sources.push_back(Reg);
  }
  S.emit(I.getType()->isIntegerTy() ? KGPU::ICHKPTrr : KGPU::FCHKPTrr,
         S.getKGPURegForValue(&I), Sources, S.GetDefaultModsAndMakeUniform(I));
  return true;
}

/// Arguments: the condition and the values for true and false. In kgpu_fselx
/// and kgpu_iselx, a flag follows: the condition's sign decides if it is set,
/// else whether the condition is 0.
bool llvm::KGPUHandleSelectIntrinsic(KGPUFastISel &S, const CallInst &I,
                                     ResultFlags) {
  const Value *Cond = I.getArgOperand(0);
  EVT VT = S.getLegalType(I.getType());
  bool IsFull = VT.getScalarSizeInBits() == 32;
  Register Dst = S.getKGPURegForValue(&I);
  Register C = S.getKGPURegForValue(Cond);
  S.enforceGPR(C, S.getLegalType(Cond->getType()));
  Register A = S.getKGPURegForValue(I.getArgOperand(1));
  Register B = S.getKGPURegForValue(I.getArgOperand(2));
  // The operands are ordered A, C, B, with the condition in the middle. ByValue takes A if C is
  // not 0, while BySign takes A if C is at least 0. With C = -2, ByValue gives A and BySign gives
  // B.
  unsigned ByValue = IsFull ? KGPU::BSELECTrrr : KGPU::HBSELECTrrr;
  // The condition's type picks the floating-point or integer form, and the result's width picks
  // the size. The distinction matters for -0.0, whose bits would be a negative number if read as
  // an integer.
  unsigned BySign = Cond->getType()->isFPOrFPVectorTy()
                        ? (IsFull ? KGPU::FSELECTrrr : KGPU::HFSELECTrrr)
                        : (IsFull ? KGPU::ISELECTrrr : KGPU::HISELECTrrr);
  switch (getCalledIntrinsic(&I)) {
  case Intrinsic::kgpu_iselge:
  case Intrinsic::kgpu_selge:
    S.emit(BySign, Dst, {A, C, B}, Mod::Default);
    return true;
  case Intrinsic::kgpu_iselgt:
    // BySign cannot express "greater than 0", as it also takes A for 0. The comparison therefore
    // turns C into a truth value, 0 if C is 0 or negative, and ByValue after the switch tests
    // that.
    C = S.emit(IsFull ? KGPU::ICMP32ri : KGPU::ICMP16ri, S.getRegClassFor(C),
               {C, 0, CMP_GT}, Mod::Default);
    break;
  case Intrinsic::kgpu_selgt:
    C = S.emit(IsFull ? KGPU::FCMP32ri : KGPU::FCMP16ri, S.getRegClassFor(C),
               {C, S.getZero(VT), CMP_GT}, Mod::Default);
    break;
  default:
    if (!getConstantArg(I, 3).isZero()) {
      // Sign extension keeps a negative byte negative for BySign: 0x80 becomes 0xFF80. Extended
      // with zeros it would be 128, and A would be chosen instead of B.
      if (VT == MVT::i8)
        C = S.extendByte(C, /*Signed=*/true);
      S.emit(BySign, Dst, {A, C, B}, Mod::Default);
      return true;
    }
  }
  S.emit(ByValue, Dst, {A, C, B}, Mod::Default);
  return true;
}

//===----------------------------------------------------------------------===//
// Other operations
//===----------------------------------------------------------------------===//

bool KGPUFastISel::AllowClamp(const Instruction &I) {
  // This also rejects vectors, for which isFloatingPointTy is false.
  if (!I.getType()->isFloatingPointTy())
    return false;
  // List an intrinsic here only if its handler turns Flags.Saturate into Mod::Sat. Otherwise
  // KGPUSelectDestModIntrinsic emits nothing for the clamp and the value stays unclamped. Leaving
  // one out merely costs an extra instruction.
  switch (getCalledIntrinsic(&I)) {
  case Intrinsic::kgpu_absneg:
  case Intrinsic::kgpu_add_div2:
  case Intrinsic::kgpu_add_mul2:
  case Intrinsic::kgpu_fceil:
  case Intrinsic::kgpu_floor:
  case Intrinsic::kgpu_trunc:
  case Intrinsic::kgpu_mad:
  case Intrinsic::kgpu_max:
  case Intrinsic::kgpu_min:
    return true;
  default:
    // Ordinary instructions are recognized by their opcode instead.
    return I.getOpcode() == Instruction::FAdd ||
           I.getOpcode() == Instruction::FSub ||
           I.getOpcode() == Instruction::FMul;
  }
}

bool llvm::KGPUSelectDestModIntrinsic(KGPUFastISel &S, const CallInst &I,
                                      ResultFlags) {
  const Value *V = I.getArgOperand(0);
  Register Dst = S.getKGPURegForValue(&I);
  auto *Producer = dyn_cast<Instruction>(V);
  // With a second user the fold would be wrong: if the producer yields 1.5, the clamp wants 1.0
  // but the other user still needs 1.5.
  if (Producer && Producer->hasOneUse() &&
      Producer->getParent() == I.getParent() && S.AllowClamp(*Producer)) {
    // The producer must be selected after this point, since its handler has to find both the flag
    // and the new register. It then writes the clamped value straight into Dst, and the clamp
    // itself emits nothing.
    S.info(*Producer).Saturate = true;
    S.UpdateValueMap(Producer, Dst);
    return true;
  }
  EVT VT = S.getLegalType(V->getType());
  Register Src = S.getKGPURegForValue(V);
  S.enforceGPR(Src, VT);
  // The maximum of a value and itself is that value, so only Mod::Sat has an effect: 1.5 becomes
  // 1.0 and -0.25 becomes 0.
  S.emit(VT == MVT::f16 ? KGPU::HFMAXrr : KGPU::FMAXrr, Dst, {Src, Src},
         S.GetDefaultModsAndMakeUniform(I) | Mod::Sat);
  return true;
}

/// Scales a vector of three components. One instruction repeats itself for each
/// result and reads the whole vector every time; until register allocation,
/// VECTOR represents the repetitions. The hardware only scales halves, so
/// floats are converted.
bool llvm::KGPUSelectScaleIntrinsic(KGPUFastISel &S, const CallInst &I,
                                    ResultFlags) {
  constexpr unsigned Components = 3;
  const Register Dst = S.getKGPURegForValue(&I),
                 Src = S.getKGPURegForValue(I.getArgOperand(0));
  const bool IsHalf = I.getType()->getScalarType()->isHalfTy();
  // Halves are written straight to Dst. Floats need temporary half registers, which the last loop
  // converts back into Dst.
  const Register Result =
      IsHalf ? Dst
             : S.createResultRegs(&KGPU::HalfRCRegClass, Components,
                                  KGPURI::RegMustVec);
  // The repeated instruction steps through its results, so they are marked as a vector of three
  // registers that belong together.
  KGPURI::setRegHint(S.MRI, Result, KGPURI::RegMustVec, Components);
  SmallVector<Register, Components> Sources;
  for (unsigned N = 0; N != Components; ++N) {
    Register Reg = next(Src, N);
    // Every source must end up in a general half register: floats are converted, and halves held
    // in another register class are copied.
    if (!IsHalf)
      Reg = S.emit(KGPU::CVTr, &KGPU::HalfRCRegClass,
                   {Reg, cvt(KGPU_DT_F32, KGPU_DT_F16)}, Mod::Default);
    else if (S.getRegClassFor(Reg) != &KGPU::HalfRCRegClass)
      Reg = S.emit(KGPU::HIMOVrr, &KGPU::HalfRCRegClass, {Reg}, Mod::Default);
    Sources.push_back(Reg);
  }
  MachineInstrBuilder MIB = S.emit(KGPU::VECTORr);
  // The first result is written before the next repetition reads the sources.
  for (unsigned N = 0; N != Components; ++N)
    MIB.addDef(next(Result, N), RegState::EarlyClobber);
  // The operand list of VECTOR is positional. There are four result slots, so the unused one is
  // filled with the null register and marked dead.
  MIB.addDef(KGPU::HW_NULL0, RegState::Dead);
  // Each source likewise takes four slots, its register and three null registers, which makes
  // twelve source registers for the three components.
  for (Register Reg : Sources)
    MIB.addReg(Reg)
        .addReg(KGPU::HW_NULL0)
        .addReg(KGPU::HW_NULL0)
        .addReg(KGPU::HW_NULL0);
  // The immediates begin with the number of repetitions, 3, and the opcode to be repeated.
  MIB.addImm(Components).addImm(KGPU::SCALErrr).addImm(0).addImm(0);
  for (unsigned N = 0; N != Components && !IsHalf; ++N)
    S.emit(KGPU::CVTr, next(Dst, N),
           {next(Result, N), cvt(KGPU_DT_F16, KGPU_DT_F32)}, Mod::Default);
  return true;
}

bool llvm::KGPUHandleKillIntrinsic(KGPUFastISel &S, const CallInst &I,
                                   ResultFlags) {
  // The condition has to be in a predicate register, which getPredicate supplies. The instruction
  // defines no result.
  S.emit(KGPU::KILLFIBER, {S.getPredicate(I.getArgOperand(0))},
         S.GetDefaultModsAndMakeUniform(I));
  return true;
}

// Unlike the tables above, an unlisted ID is not treated as unreachable: the function returns
// false without having emitted an instruction.
bool llvm::KGPUHandleDX11Intrinsic(KGPUFastISel &S, const CallInst &I,
                                   ResultFlags) {
  uint64_t Mods = S.GetDefaultModsAndMakeUniform(I);
  switch (getCalledIntrinsic(&I)) {
  case Intrinsic::kgpu_bfrev:
    S.emit(KGPU::BFREVr, S.getKGPURegForValue(&I),
           {S.getKGPURegForValue(I.getArgOperand(0))}, Mods);
    return true;
  case Intrinsic::kgpu_clzs:
    S.emit(KGPU::CLZSr, S.getKGPURegForValue(&I),
           {S.getKGPURegForValue(I.getArgOperand(0))}, Mods);
    return true;
  case Intrinsic::kgpu_mgen:
    S.BuildALU2MI(I, ALU2(MGEN), S.getKGPURegForValue(&I), Mods);
    return true;
  case Intrinsic::kgpu_chmask:
    // This and CHSH have neither sources nor a result, so no register is requested for the call.
    S.emit(KGPU::CHMASK, {}, Mods);
    return true;
  case Intrinsic::kgpu_chsh:
    S.emit(KGPU::CHSH, {}, Mods);
    return true;
  default:
    return false;
  }
}
