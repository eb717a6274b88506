//===- LanguageTypes.cpp - Declare types and constants on demand ----------===//

#include "FrontEnd/Language/LanguageTypes.h"
#include "clang/AST/ASTContext.h"
#include "clang/Sema/Sema.h"
#include "llvm/ADT/StringSwitch.h"

using namespace clang;

//===----------------------------------------------------------------------===//
// Constants
//===----------------------------------------------------------------------===//

namespace {

struct Constant {
  llvm::StringLiteral Name;
  int Value;
};

struct Enumeration {
  llvm::StringLiteral Name; ///< Empty for constants without a type.
  ArrayRef<Constant> Constants;
};

/// The lowest bits of the fields in a sampler's value.
enum { AddressBit = 0, NormalizedBit = 3, FilterBit = 4, MipFilterBit = 6 };

constexpr Constant ChannelOrders[] = {
    {"CLK_A", 0x0},      {"CLK_R", 0x1},         {"CLK_Rx", 0x2},
    {"CLK_RG", 0x3},     {"CLK_RGX", 0x4},       {"CLK_RGx", 0x4},
    {"CLK_RA", 0x5},     {"CLK_RGB", 0x6},       {"CLK_RGBX", 0x7},
    {"CLK_RGBx", 0x7},   {"CLK_RGBA", 0x8},      {"CLK_ARGB", 0x9},
    {"CLK_BGRA", 0xA},   {"CLK_INTENSITY", 0xB}, {"CLK_LUMINANCE", 0xC},
    {"CLK_ABGR", 0xD},   {"CLK_DEPTH", 0xE},     {"CLK_sRGB", 0xF},
    {"CLK_sRGBx", 0x10}, {"CLK_sRGBA", 0x11},    {"CLK_sBGRA", 0x12}};

/// No image has these formats, but programs compare with them.
constexpr Constant ForeignFormats[] = {{"CLK_DEPTH_STENCIL", 0x10BE},
                                       {"CLK_UNORM_INT24", 0x10DF}};

constexpr Constant ChannelTypes[] = {{"CLK_SNORM_INT8", 0},
                                     {"CLK_SNORM_INT16", 1},
                                     {"CLK_UNORM_INT8", 2},
                                     {"CLK_UNORM_INT16", 3},
                                     {"CLK_UNORM_SHORT_565", 4},
                                     {"CLK_UNORM_SHORT_555", 5},
                                     {"CLK_UNORM_INT_101010", 6},
                                     {"CLK_UNORM_SHORT_101010", 6},
                                     {"CLK_SIGNED_INT8", 7},
                                     {"CLK_SIGNED_INT16", 8},
                                     {"CLK_SIGNED_INT32", 9},
                                     {"CLK_UNSIGNED_INT8", 10},
                                     {"CLK_UNSIGNED_INT16", 11},
                                     {"CLK_UNSIGNED_INT32", 12},
                                     {"CLK_HALF_FLOAT", 13},
                                     {"CLK_FLOAT", 14},
                                     {"CLK_FLOAT_10F_11F_11F", 15},
                                     {"CLK_UNSIGNED_SHORT_101010", 16},
                                     {"CLK_UNORM_INT4", 17},
                                     {"CLK_UNORM_INT32", 18},
                                     {"__CLK_VALID_IMAGE_TYPE_COUNT", 19},
                                     {"__CLK_INVALID_IMAGE_TYPE", 19},
                                     {"__CLK_VALID_IMAGE_TYPE_MASK_BITS", 5},
                                     {"__CLK_VALID_IMAGE_TYPE_MASK", 31}};

constexpr Constant SamplerWord[] = {
    {"__CLK_ADDRESS_BASE", AddressBit},
    {"__CLK_ADDRESS_BITS", 3},
    {"__CLK_ADDRESS_MASK", 7 << AddressBit},
    {"CLK_ADDRESS_NONE", 0 << AddressBit},
    {"CLK_ADDRESS_CLAMP", 1 << AddressBit},
    {"CLK_ADDRESS_CLAMP_TO_EDGE", 2 << AddressBit},
    {"CLK_ADDRESS_REPEAT", 3 << AddressBit},
    {"CLK_ADDRESS_MIRRORED_REPEAT", 4 << AddressBit},
    {"__CLK_NORMALIZED_BASE", NormalizedBit},
    {"__CLK_NORMALIZED_BITS", 1},
    {"__CLK_NORMALIZED_MASK", 1 << NormalizedBit},
    {"CLK_NORMALIZED_COORDS_FALSE", 0 << NormalizedBit},
    {"CLK_NORMALIZED_COORDS_TRUE", 1 << NormalizedBit},
    {"__CLK_FILTER_BASE", FilterBit},
    {"__CLK_FILTER_BITS", 2},
    {"__CLK_FILTER_MASK", 3 << FilterBit},
    {"CLK_FILTER_NEAREST", 0 << FilterBit},
    {"CLK_FILTER_LINEAR", 1 << FilterBit},
    {"CLK_FILTER_ANISOTROPIC", 2 << FilterBit},
    {"KSTR_CLK_FILTER_BICUBIC", 3 << FilterBit},
    {"__CLK_MIP_BASE", MipFilterBit},
    {"__CLK_MIP_BITS", 2},
    {"__CLK_MIP_MASK", 3 << MipFilterBit},
    {"CLK_MIP_NEAREST", 0 << MipFilterBit},
    {"CLK_MIP_LINEAR", 1 << MipFilterBit},
    {"CLK_MIP_ANISOTROPIC", 2 << MipFilterBit},
    {"__CLK_SAMPLER_BITS", 8},
    {"__CLK_SAMPLER_MASK", 255},
    {"__CLK_ANISOTROPIC_RATIO_BITS", 5},
    {"__CLK_ANISOTROPIC_RATIO_MASK", INT32_MIN >> 4}};

constexpr Constant Fences[] = {{"CLK_LOCAL_MEM_FENCE", 1},
                               {"CLK_GLOBAL_MEM_FENCE", 2},
                               {"CLK_IMAGE_MEM_FENCE", 4}};

constexpr Constant MemoryOrders[] = {{"memory_order_relaxed", 0},
                                     {"memory_order_acquire", 2},
                                     {"memory_order_release", 3},
                                     {"memory_order_acq_rel", 4},
                                     {"memory_order_seq_cst", 5}};

constexpr Constant MemoryScopes[] = {
    {"memory_scope_work_item", 0},   {"memory_scope_device", 2},
    {"memory_scope_work_group", 3},  {"memory_scope_all_svm_devices", 4},
    {"memory_scope_all_devices", 4}, {"memory_scope_sub_group", 5}};

constexpr Constant EnqueueFlags[] = {{"CLK_ENQUEUE_FLAGS_NO_WAIT", 0},
                                     {"CLK_ENQUEUE_FLAGS_WAIT_KERNEL", 1},
                                     {"CLK_ENQUEUE_FLAGS_WAIT_WORK_GROUP", 2}};

constexpr Constant EnqueueResults[] = {{"CLK_SUCCESS", 0},
                                       {"CLK_ENQUEUE_FAILURE", 1},
                                       {"CLK_INVALID_QUEUE", 2},
                                       {"CLK_INVALID_NDRANGE", 3},
                                       {"CLK_INVALID_EVENT_WAIT_LIST", 4},
                                       {"CLK_DEVICE_QUEUE_FULL", 5},
                                       {"CLK_INVALID_ARG_SIZE", 6},
                                       {"CLK_EVENT_ALLOCATION_FAILURE", 7},
                                       {"CLK_OUT_OF_RESOURCES", 8}};

constexpr Constant RoundingModes[] = {{"__kDefaultRoundingMode", 0},
                                      {"__kRoundToNearestEven", 1},
                                      {"__kRoundTowardNegativeInf", 2},
                                      {"__kRoundTowardInf", 3},
                                      {"__kRoundTowardZero", 4}};

constexpr Constant SaturationModes[] = {{"__kUnsaturated", 0},
                                        {"__kSaturated", 1}};

constexpr Constant ConstantLoads[] = {{"KSTR_CLK_CONST_LOAD_SYNC", 0}};

constexpr Constant ShuffleWidths[] = {
    {"CLK_SUB_GROUP_SHUFFLE_WIDTH_WAVE_SIZE_KSTR", 0},
    {"CLK_SUB_GROUP_SHUFFLE_WIDTH_W4_KSTR", 4},
    {"CLK_SUB_GROUP_SHUFFLE_WIDTH_W8_KSTR", 8}};

constexpr Constant LocalMemoryControl[] = {{"BROADCAST_ENABLE_DEFAULT", 0},
                                           {"BROADCAST_ENABLE_FORCE", 1},
                                           {"BROADCAST_NEVER", 2}};

const Enumeration Enumerations[] = {
    {"", Fences},
    {"", ChannelOrders},
    {"", ForeignFormats},
    {"", EnqueueResults},
    {"", ConstantLoads},
    {"memory_order", MemoryOrders},
    {"memory_scope", MemoryScopes},
    {"clk_channel_type", ChannelTypes},
    {"clk_sampler_type", SamplerWord},
    {"kernel_enqueue_flags_t", EnqueueFlags},
    {"__clRoundingMode", RoundingModes},
    {"__clSaturationMode", SaturationModes},
    {"kstr_sub_group_shuffle_width_modes_t", ShuffleWidths},
    {"kstr_local_memory_control_modes_t", LocalMemoryControl}};

} // namespace

static EnumDecl *createEnum(ASTContext &C, const IdentifierInfo *Name) {
  EnumDecl *Enum = EnumDecl::Create(
      C, C.getTranslationUnitDecl(), SourceLocation(), SourceLocation(),
      const_cast<IdentifierInfo *>(Name), nullptr, false, false, false);
  Enum->setImplicit();
  Enum->startDefinition();
  Enum->completeDefinition(C.UnsignedIntTy, C.UnsignedIntTy, 32, 0);
  return Enum;
}

static NamedDecl *createConstant(ASTContext &C, const IdentifierInfo &Name) {
  for (const Enumeration &E : Enumerations)
    for (const Constant &Candidate : E.Constants)
      if (Name.getName() == Candidate.Name)
        return EnumConstantDecl::Create(
            C, createEnum(C, nullptr), SourceLocation(),
            const_cast<IdentifierInfo *>(&Name), C.IntTy, nullptr,
            llvm::APSInt::get(Candidate.Value).extOrTrunc(32));
  return nullptr;
}

//===----------------------------------------------------------------------===//
// Types
//===----------------------------------------------------------------------===//

/// Returns an incomplete structure, so that uses of the type are errors that
/// contain \p TagName.
static QualType createUnusable(ASTContext &C, const Twine &TagName) {
  SmallString<64> Storage;
  RecordDecl *Tag = RecordDecl::Create(
      C, TTK_Struct, C.getTranslationUnitDecl(), SourceLocation(),
      SourceLocation(), &C.Idents.get(TagName.toStringRef(Storage)));
  Tag->setImplicit();
  return C.getRecordType(Tag);
}

static QualType createReserved(ASTContext &C, StringRef Name) {
  return createUnusable(C, "__Reserved_Name__Do_not_use_" + Name);
}

static QualType getElementType(ASTContext &C, StringRef Name) {
  return llvm::StringSwitch<QualType>(Name)
      .Case("char", C.CharTy)
      .Case("uchar", C.UnsignedCharTy)
      .Case("short", C.ShortTy)
      .Case("ushort", C.UnsignedShortTy)
      .Case("int", C.IntTy)
      .Case("uint", C.UnsignedIntTy)
      .Case("long", C.LongTy)
      .Case("ulong", C.UnsignedLongTy)
      .Case("half", C.HalfTy)
      .Case("float", C.FloatTy)
      .Default(QualType());
}

/// Returns the type of names such as float4. Reserved names, such as bool2,
/// float5 and quad3, are types that can't be used.
static QualType getVectorType(ASTContext &C, StringRef Name,
                              bool HasWideVectors) {
  const StringRef Element = Name.rtrim("0123456789");
  unsigned Width;
  if (Name.drop_front(Element.size()).getAsInteger(10, Width))
    return QualType();
  const bool IsUsual =
      Width == 2 || Width == 3 || Width == 4 || Width == 8 || Width == 16;
  const QualType Type = getElementType(C, Element);
  if (Element == "double" && IsUsual)
    return createUnusable(C, "__Unsupported_Type__Do_not_use_" + Name +
                                 "_on_this_device");
  if (!Type.isNull()) {
    const bool IsLong = Element.endswith("long");
    if (IsUsual ||
        (HasWideVectors && (Width == 32 || (Width == 64 && !IsLong))))
      return C.getExtVectorType(Type, Width);
    if (Width == 64 && IsLong)
      return QualType();
  }
  const bool IsReserved =
      !Type.isNull() || Element == "double" || Element == "quad";
  if ((IsReserved && Width >= 2 &&
       (Width <= 16 || Width == 32 || Width == 64)) ||
      (Element == "bool" && IsUsual && Width != 3))
    return createReserved(C, Name);
  return QualType();
}

/// Whether \p Name is a reserved matrix type, such as float4x4.
static bool isMatrixName(StringRef Name) {
  if (!Name.consume_front("float") && !Name.consume_front("double"))
    return false;
  return llvm::StringSwitch<bool>(Name)
      .Cases("2x2", "2x3", "3x2", "2x4", "4x2", "3x4", "4x3", true)
      .Cases("3x3", "4x4", "8x8", "16x16", true)
      .Default(false);
}

static QualType createStructure(ASTContext &C, StringRef Name,
                                std::initializer_list<const char *> Fields,
                                QualType FieldType) {
  RecordDecl *Record = C.buildImplicitRecord(Name);
  Record->startDefinition();
  for (const char *Field : Fields) {
    FieldDecl *D = FieldDecl::Create(
        C, Record, SourceLocation(), SourceLocation(), &C.Idents.get(Field),
        FieldType, nullptr, nullptr, false, ICIS_NoInit);
    D->setAccess(AS_public);
    Record->addDecl(D);
  }
  Record->completeDefinition();
  return C.getRecordType(Record);
}

QualType clang::getLanguageType(ASTContext &C, const IdentifierInfo &Id,
                                bool HasWideVectors) {
  const StringRef Name = Id.getName();
  if (isDigit(Name.back()))
    return isMatrixName(Name) ? createReserved(C, Name)
                              : getVectorType(C, Name, HasWideVectors);
  // Unsigned scalars: the other scalar types are keywords.
  if (Name.startswith("u") && !getElementType(C, Name).isNull())
    return getElementType(C, Name);
  const QualType Known =
      llvm::StringSwitch<QualType>(Name)
          .Cases("size_t", "uintptr_t", C.getSizeType())
          .Cases("ptrdiff_t", "intptr_t", C.getPointerDiffType())
          .Cases("cl_mem_fence_flags", "clk_profiling_info", C.UnsignedIntTy)
          .Default(QualType());
  if (!Known.isNull())
    return Known;
  if (Name == "kstr_box_size_t")
    return C.getExtVectorType(C.FloatTy, 2);
  // A structure, since Clang passes it to enqueue_kernel by address.
  if (Name == "ndrange_t")
    return createStructure(C, "_ndrange_t", {"words"},
                           C.getExtVectorType(C.UnsignedIntTy, 16));
  if (Name == "cl_image_format_t")
    return createStructure(
        C, "_cl_image_format_t",
        {"num_channels", "channel_order", "channel_data_type"},
        C.UnsignedIntTy);
  if (Name == "quad" || Name == "complex" || Name == "imaginary")
    return createReserved(C, Name);
  for (const Enumeration &E : Enumerations)
    if (Name == E.Name)
      return C.getEnumType(createEnum(C, &Id));
  return QualType();
}

NamedDecl *clang::declareLanguageName(Sema &S, const IdentifierInfo &Name,
                                      bool HasWideVectors) {
  ASTContext &C = S.Context;
  NamedDecl *Result = nullptr;
  const QualType Type = getLanguageType(C, Name, HasWideVectors);
  if (!Type.isNull()) {
    TypedefDecl *Typedef = C.buildImplicitTypedef(Type, Name.getName());
    // Diagnostics then use the name of the vector type.
    if (Type->isExtVectorType())
      S.ExtVectorDecls.push_back(Typedef);
    Result = Typedef;
  } else {
    Result = createConstant(C, Name);
  }
  if (Result)
    S.PushOnScopeChains(Result, S.TUScope, /*AddToContext=*/false);
  return Result;
}

void clang::forEachLanguageName(llvm::function_ref<void(StringRef)> Visit) {
  for (const Enumeration &E : Enumerations)
    for (const Constant &C : E.Constants)
      Visit(C.Name);
  for (const char *Element : {"char", "uchar", "short", "ushort", "int", "uint",
                              "long", "ulong", "half", "float"})
    for (const char *Width : {"2", "3", "4", "8", "16"})
      Visit((Twine(Element) + Width).str());
}
