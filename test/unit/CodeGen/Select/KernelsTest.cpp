/*
 * Checks generated code by its effects: a test holds the IR of a kernel "k", has it compiled and
 * executed, and compares the buffer afterwards with values worked out in C++. Except for the test
 * of one-bit addresses, the tests go through runOn, which runs the kernel with both pointer
 * widths, expects equal results and returns them. The number of input words is also the number of
 * work-items, so the size of the input decides how many items and groups take part. The kernels
 * see the buffer as their argument %p and leave their results in it.
 */
#include "RunFixture.h"

using namespace llvm;
using model::HostArgument;

// The argument owns a copy of the words in the byte order of the host. Bytes has to be sized
// before the copy: three words need 12 bytes.
static HostArgument makeBuffer(std::vector<uint32_t> Words) {
  HostArgument A;
  A.What = HostArgument::Buffer;
  A.Bytes.resize(4 * Words.size());
  std::memcpy(A.Bytes.data(), Words.data(), A.Bytes.size());
  return A;
}

/// Runs a kernel on a buffer with a word for each work-item, with 32-bit and
/// with 64-bit pointers.
static std::vector<uint32_t> runOn(const std::vector<uint32_t> &Words,
                                   StringRef IR) {
  // Both start as copies of the input to have the right size for the memcpy below.
  std::vector<uint32_t> Results[2] = {Words, Words};
  for (bool Is64Bit : {false, true}) {
    // runKernel replaces the arguments with their state after the launch, so each pointer width
    // needs a new buffer. Otherwise the second run would start from the results of the first.
    std::vector<HostArgument> Arguments = {makeBuffer(Words)};
    // A failed expectation does not leave the function. After a compile error the buffer still
    // holds the input, and the caller compares that with its expected values.
    EXPECT_EQ(runKernel(IR, Words.size(), Arguments, Is64Bit), "");
    // Is64Bit serves as the index: 0 for 32-bit and 1 for 64-bit pointers.
    std::memcpy(Results[Is64Bit].data(), Arguments[0].Bytes.data(),
                4 * Words.size());
  }
  EXPECT_EQ(Results[0], Results[1]);
  return Results[0];
}

static std::vector<uint32_t> getIota(uint32_t Count) {
  std::vector<uint32_t> Words(Count);
  for (uint32_t I = 0; I != Count; ++I)
    Words[I] = I;
  return Words;
}

// The loop fills element n with n * i. Both accesses with a variable index and one with the
// constant index 3 go to the same private array, so they must agree on where its elements lie.
TEST(Select, PrivateArrays) {
  // Reverses eight words in an array with variable indexes.
  std::string IR = R"(
define spir_kernel void @k(i32 addrspace(1)* %p) "kgpu.attr"="kernel" {
entry:
  %a = alloca [8 x i32], align 4
  %i = call i32 @llvm.opencl.get.global.id(i32 0)
  br label %fill
fill:
  %n = phi i32 [ 0, %entry ], [ %n1, %fill ]
  %v = mul i32 %n, %i
  %pa = getelementptr [8 x i32], [8 x i32]* %a, i32 0, i32 %n
  store i32 %v, i32* %pa
  %n1 = add i32 %n, 1
  %c = icmp ult i32 %n1, 8
  br i1 %c, label %fill, label %read
read:
  %m = and i32 %i, 7
  %pb = getelementptr [8 x i32], [8 x i32]* %a, i32 0, i32 %m
  %x = load i32, i32* %pb
  %pc = getelementptr [8 x i32], [8 x i32]* %a, i32 0, i32 3
  %y = load i32, i32* %pc
  %s = add i32 %x, %y
  %out = getelementptr i32, i32 addrspace(1)* %p, i32 %i
  store i32 %s, i32 addrspace(1)* %out
  ret void
}
declare i32 @llvm.opencl.get.global.id(i32)
)";
  std::vector<uint32_t> Got = runOn(getIota(64), IR);
  // Item 10 reads element 10 & 7 = 2, which is 20, and element 3, which is 30, and stores 50.
  for (uint32_t I = 0; I < 64; ++I)
    EXPECT_EQ(Got[I], (I & 7) * I + 3 * I);
}

// An i1 becomes a pointer by zero extension, so the address is 0 or 1. The kernel adds both halves
// of the 64-bit address, and anything but zero in the high one would show in the sum.
TEST(Select, AddressesOfOneBit) {
  // The high word of the pointer is zero.
  std::string IR = R"(
define spir_kernel void @k(i32 addrspace(1)* %p) "kgpu.attr"="kernel" {
  %i = call i32 @llvm.opencl.get.global.id(i32 0)
  %c = icmp ugt i32 %i, 4
  %q = inttoptr i1 %c to i8 addrspace(1)*
  %n = ptrtoint i8 addrspace(1)* %q to i64
  %w = bitcast i64 %n to <2 x i32>
  %l = extractelement <2 x i32> %w, i32 0
  %h = extractelement <2 x i32> %w, i32 1
  %r = add i32 %l, %h
  %out = getelementptr i32, i32 addrspace(1)* %p, i32 %i
  store i32 %r, i32 addrspace(1)* %out
  ret void
}
declare i32 @llvm.opencl.get.global.id(i32)
)";
  // This calls runKernel directly instead of runOn, because only 64-bit pointers have a high word
  // to check.
  std::vector<HostArgument> Arguments = {makeBuffer(getIota(8))};
  EXPECT_EQ(runKernel(IR, 8, Arguments, /*Is64Bit=*/true), "");
  // The comparison %i > 4 holds for items 5, 6 and 7 of the eight.
  EXPECT_EQ(Arguments[0].Bytes, makeBuffer({0, 0, 0, 0, 0, 1, 1, 1}).Bytes);
}

// Register 1 gathers the sum of %j over the loop, whose body runs at least once, even for item 0.
// Register 0 is written with %i, read, written with 5 and read again. The first read must keep its
// value across the second write, or the product would not be 5 * %i.
TEST(Select, TemporaryRegisters) {
  // A loop adds to the second of two temporary registers. The first one is
  // written twice.
  std::string IR = R"(
define spir_kernel void @k(i32 addrspace(1)* %p) "kgpu.attr"="kernel" {
entry:
  %i = call i32 @llvm.opencl.get.global.id(i32 0)
  %t = call i32* @llvm.kgpu.alloc.temp.regs.p0i32(i32 0, i32 2, i64 0)
  br label %loop
loop:
  %j = phi i32 [ 0, %entry ], [ %j1, %loop ]
  %x = call i32 @llvm.kgpu.iread.temp.regs.i32.p0i32(i32* %t, i32 1, i32 1)
  %y = add i32 %x, %j
  call void @llvm.kgpu.iwrite.temp.regs.p0i32.i32(i32* %t, i32 %y, i32 1, i32 1)
  %j1 = add i32 %j, 1
  %c = icmp ult i32 %j1, %i
  br i1 %c, label %loop, label %end
end:
  call void @llvm.kgpu.iwrite.temp.regs.p0i32.i32(i32* %t, i32 %i, i32 0, i32 1)
  %first = call i32 @llvm.kgpu.iread.temp.regs.i32.p0i32(i32* %t, i32 0, i32 1)
  call void @llvm.kgpu.iwrite.temp.regs.p0i32.i32(i32* %t, i32 5, i32 0, i32 1)
  %second = call i32 @llvm.kgpu.iread.temp.regs.i32.p0i32(i32* %t, i32 0, i32 1)
  %product = mul i32 %first, %second
  %sum = call i32 @llvm.kgpu.iread.temp.regs.i32.p0i32(i32* %t, i32 1, i32 1)
  %z = add i32 %sum, %product
  %po = getelementptr i32, i32 addrspace(1)* %p, i32 %i
  store i32 %z, i32 addrspace(1)* %po
  ret void
}
declare i32 @llvm.opencl.get.global.id(i32)
declare i32* @llvm.kgpu.alloc.temp.regs.p0i32(i32, i32, i64)
declare i32 @llvm.kgpu.iread.temp.regs.i32.p0i32(i32*, i32, i32)
declare void @llvm.kgpu.iwrite.temp.regs.p0i32.i32(i32*, i32, i32, i32)
)";
  std::vector<uint32_t> Got = runOn(getIota(64), IR);
  // Item 4 adds 0 + 1 + 2 + 3 = 6 in the loop and 4 * 5 = 20 from the other register, which gives
  // 26.
  for (uint32_t I = 0; I < 64; ++I)
    EXPECT_EQ(Got[I], (I ? I * (I - 1) / 2 : 0) + 5 * I);
}

// Each item stores its word in the slot of its local id and loads slot 63 - id after the barrier.
// Without the barrier it could load a slot that its partner has not written yet. The load must not
// move above the barrier either.
TEST(Select, LocalMemoryAndBarriers) {
  // Each work-item reads the value of the one across the group.
  std::string IR = R"(
@k.tile = internal addrspace(3) global [64 x i32] undef, align 4
define spir_kernel void @k(i32 addrspace(1)* %p) "kgpu.attr"="kernel" {
  %i = call i32 @llvm.opencl.get.global.id(i32 0)
  %l = call i32 @llvm.opencl.get.local.id(i32 0)
  %pi = getelementptr i32, i32 addrspace(1)* %p, i32 %i
  %x = load i32, i32 addrspace(1)* %pi
  %pl = getelementptr [64 x i32], [64 x i32] addrspace(3)* @k.tile, i32 0, i32 %l
  store i32 %x, i32 addrspace(3)* %pl
  call void @llvm.kstr.barrier(i32 1)
  %o = sub i32 63, %l
  %po = getelementptr [64 x i32], [64 x i32] addrspace(3)* @k.tile, i32 0, i32 %o
  %y = load i32, i32 addrspace(3)* %po
  store i32 %y, i32 addrspace(1)* %pi
  ret void
}
declare i32 @llvm.opencl.get.global.id(i32)
declare i32 @llvm.opencl.get.local.id(i32)
declare void @llvm.kstr.barrier(i32)
)";
  // runKernel makes groups of up to 64 items, so 128 items form two full groups. Each needs its
  // own copy of the local array, as the second would otherwise mix its values with those of the
  // first.
  std::vector<uint32_t> Got = runOn(getIota(128), IR);
  // Item 70 has local id 6 in the second group and reads slot 57, which item 64 + 57 = 121 has
  // written.
  for (uint32_t I = 0; I < 128; ++I)
    EXPECT_EQ(Got[I], I / 64 * 64 + 63 - I % 64);
}

// The callee loads 1000 through the pointer to the caller's private variable and then overwrites
// it with 77. The caller must load the variable again after the call to see that, while its own %x
// has to survive the call for the final xor.
TEST(Select, Calls) {
  // Arguments of several types, a vector result, and a value that is live
  // across the call.
  std::string IR = R"(
define <2 x i32> @both(i32 %a, i8 %b, i32* %c, <2 x i32> %d) {
  %x = load i32, i32* %c
  %b1 = zext i8 %b to i32
  %d0 = extractelement <2 x i32> %d, i32 0
  %d1 = extractelement <2 x i32> %d, i32 1
  %s0 = add i32 %a, %x
  %s = add i32 %s0, %d0
  %t = mul i32 %b1, %d1
  %r0 = insertelement <2 x i32> undef, i32 %s, i32 0
  %r = insertelement <2 x i32> %r0, i32 %t, i32 1
  store i32 77, i32* %c
  ret <2 x i32> %r
}
define spir_kernel void @k(i32 addrspace(1)* %p) "kgpu.attr"="kernel" {
  %v = alloca i32
  %i = call i32 @llvm.opencl.get.global.id(i32 0)
  %pi = getelementptr i32, i32 addrspace(1)* %p, i32 %i
  %x = load i32, i32 addrspace(1)* %pi
  store i32 1000, i32* %v
  %b = trunc i32 %x to i8
  %d0 = insertelement <2 x i32> undef, i32 %i, i32 0
  %d = insertelement <2 x i32> %d0, i32 3, i32 1
  %r = call <2 x i32> @both(i32 %x, i8 %b, i32* %v, <2 x i32> %d)
  %r0 = extractelement <2 x i32> %r, i32 0
  %r1 = extractelement <2 x i32> %r, i32 1
  %w = load i32, i32* %v
  %s0 = add i32 %r0, %r1
  %s1 = add i32 %s0, %w
  %s = xor i32 %s1, %x
  store i32 %s, i32 addrspace(1)* %pi
  ret void
}
declare i32 @llvm.opencl.get.global.id(i32)
)";
  // The factor spreads the values beyond the low byte, so that the truncation to i8 matters: word
  // 1 is 100003, whose low byte is 163.
  std::vector<uint32_t> Words = getIota(64);
  for (uint32_t &W : Words)
    W *= 100003;
  std::vector<uint32_t> Got = runOn(Words, IR);
  for (uint32_t I = 0; I < 64; ++I) {
    uint32_t X = Words[I];
    EXPECT_EQ(Got[I], (X + 1000 + I + 3 * uint8_t(X) + 77) ^ X);
  }
}

// The weights n + 1 differ, so exchanged arguments change the sum. If arguments 3 and 5 traded
// places, for example, it would be off by 4.
TEST(Select, MoreArgumentsThanRegisters) {
  // sum((n + 1) * argument n), in words and halves in turn.
  constexpr unsigned Count = 60;
  // These strings grow together in the loop: the parameters of @sum, the operands of the call, the
  // instructions of @sum, and those that compute the operands before the call. %s0 gives the chain
  // of partial sums its start.
  std::string Formal, Actual, Body = "  %s0 = add i32 0, 0\n", Before;
  for (unsigned N = 0; N != Count; ++N) {
    std::string I = std::to_string(N), Next = std::to_string(N + 1);
    // Arguments with an odd number are halves, so words and halves alternate in the argument list.
    const char *Type = N % 2 ? "i16" : "i32";
    std::string Separator = N ? ", " : "";
    Formal += Separator + Type + " %a" + I;
    Actual += Separator + Type + " %x" + I;
    // Operand N is %i + N. Adding zero to the words gives them a name of the form %xN too, so that
    // the call needs no distinction.
    Before +=
        "  %y" + I + " = add i32 %i, " + I + "\n  %x" + I + " = " +
        (N % 2 ? "trunc i32 %y" + I + " to i16\n" : "add i32 %y" + I + ", 0\n");
    // For N = 1 this makes %e1 by zero extension of %a1, %m1 = %e1 * 2 and %s2 = %s1 + %m1. After
    // the last round, %s60 is the result.
    Body +=
        "  %e" + I + " = " +
        (N % 2 ? "zext i16 %a" + I + " to i32\n" : "add i32 %a" + I + ", 0\n") +
        "  %m" + I + " = mul i32 %e" + I + ", " + Next + "\n  %s" + Next +
        " = add i32 %s" + I + ", %m" + I + "\n";
  }
  std::string Last = std::to_string(Count);
  std::string IR = "define i32 @sum(" + Formal + ") {\n" + Body +
                   "  ret i32 %s" + Last + R"(
}
define spir_kernel void @k(i32 addrspace(1)* %p) "kgpu.attr"="kernel" {
  %i = call i32 @llvm.opencl.get.global.id(i32 0)
  %pi = getelementptr i32, i32 addrspace(1)* %p, i32 %i
)" + Before + "  %r = call i32 @sum(" +
                   Actual + R"()
  store i32 %r, i32 addrspace(1)* %pi
  ret void
}
declare i32 @llvm.opencl.get.global.id(i32)
)";
  std::vector<uint32_t> Got = runOn(getIota(64), IR);
  for (uint32_t I = 0; I < 64; ++I) {
    uint32_t Want = 0;
    for (uint32_t N = 0; N != Count; ++N)
      Want += (I + N) * (N + 1);
    EXPECT_EQ(Got[I], Want);
  }
}

// Only item 0 does the work, since the others would write the same words. It stores a shuffled
// vector, a half and a byte at offsets that are not the start of a word, and loads from a distance
// of 8000 bytes.
TEST(Select, VectorsInMemory) {
  std::string IR = R"(
define spir_kernel void @k(i32 addrspace(1)* %p) "kgpu.attr"="kernel" {
  %i = call i32 @llvm.opencl.get.global.id(i32 0)
  %first = icmp eq i32 %i, 0
  br i1 %first, label %work, label %end
work:
  %q = bitcast i32 addrspace(1)* %p to <4 x i32> addrspace(1)*
  %v = load <4 x i32>, <4 x i32> addrspace(1)* %q
  %w = shufflevector <4 x i32> %v, <4 x i32> undef, <4 x i32> <i32 3, i32 0, i32 2, i32 1>
  %q1 = getelementptr <4 x i32>, <4 x i32> addrspace(1)* %q, i32 1
  store <4 x i32> %w, <4 x i32> addrspace(1)* %q1
  %h = bitcast i32 addrspace(1)* %p to i16 addrspace(1)*
  %h5 = getelementptr i16, i16 addrspace(1)* %h, i32 5
  %x = load i16, i16 addrspace(1)* %h5
  %y = add i16 %x, 17
  %h17 = getelementptr i16, i16 addrspace(1)* %h, i32 17
  store i16 %y, i16 addrspace(1)* %h17
  %b = bitcast i32 addrspace(1)* %p to i8 addrspace(1)*
  %b3 = getelementptr i8, i8 addrspace(1)* %b, i32 3
  %z = load i8, i8 addrspace(1)* %b3
  %u = lshr i8 %z, 1
  %b33 = getelementptr i8, i8 addrspace(1)* %b, i32 33
  store i8 %u, i8 addrspace(1)* %b33
  %far = getelementptr i32, i32 addrspace(1)* %p, i32 2000
  %f = load i32, i32 addrspace(1)* %far
  %p9 = getelementptr i32, i32 addrspace(1)* %p, i32 9
  store i32 %f, i32 addrspace(1)* %p9
  br label %end
end:
  ret void
}
declare i32 @llvm.opencl.get.global.id(i32)
)";
  // The buffer must reach beyond word 2000, which the kernel loads. Words 8 and 9 start as zero,
  // so untouched bytes of word 8 show up as zero.
  std::vector<uint32_t> Words(2048);
  Words[0] = 0xF0000011, Words[1] = 22, Words[2] = 0x12340033, Words[3] = 44;
  Words[2000] = 2000;
  std::vector<uint32_t> Got = runOn(Words, IR);
  // The vector goes to words 4 to 7, and the shuffle mask <3, 0, 2, 1> picks the input words in
  // that order.
  EXPECT_EQ(Got[4], 44u);
  EXPECT_EQ(Got[5], 0xF0000011);
  EXPECT_EQ(Got[6], 0x12340033u);
  EXPECT_EQ(Got[7], 22u);
  // Half 5 is the upper part of word 2, 0x1234, and 17 more is 0x1245; half 17 is the upper part
  // of word 8. Byte 3 is 0xF0, and its logical shift gives 0x78, which goes to byte 33, the second
  // lowest of word 8. An arithmetic shift would give 0xF8.
  EXPECT_EQ(Got[8], 0x12457800u);
  EXPECT_EQ(Got[9], 2000u);
}

// Tables in the constant address space are not arguments of the kernel; placeTables in the fixture
// assigns them slots. One table has words and the other bytes, both with a variable index.
TEST(Select, ConstantTables) {
  std::string IR = R"(
@table = internal addrspace(2) constant [4 x i32] [i32 7, i32 -1, i32 100, i32 5]
@bytes = internal addrspace(2) constant [4 x i8] c"\01\02\03\FF"
define spir_kernel void @k(i32 addrspace(1)* %p) "kgpu.attr"="kernel" {
  %i = call i32 @llvm.opencl.get.global.id(i32 0)
  %m = and i32 %i, 3
  %pa = getelementptr [4 x i32], [4 x i32] addrspace(2)* @table, i32 0, i32 %m
  %x = load i32, i32 addrspace(2)* %pa
  %pb = getelementptr [4 x i8], [4 x i8] addrspace(2)* @bytes, i32 0, i32 %m
  %y = load i8, i8 addrspace(2)* %pb
  %z = zext i8 %y to i32
  %s = add i32 %x, %z
  %out = getelementptr i32, i32 addrspace(1)* %p, i32 %i
  store i32 %s, i32 addrspace(1)* %out
  ret void
}
declare i32 @llvm.opencl.get.global.id(i32)
)";
  std::vector<uint32_t> Got = runOn(getIota(4), IR);
  // Item 1 adds -1 and 2, which wraps to 1. Item 3 adds 5 and 255 to 260; with a sign-extended
  // byte it would be 4.
  EXPECT_EQ(Got, (std::vector<uint32_t>{8, 1, 103, 260}));
}

// @kinds casts a generic pointer to each specific space and expects null from those it does not
// belong to. It returns 1 for global, 2 for local, 4 for private and 0 for a null pointer.
TEST(Select, GenericPointers) {
  // Accesses all three address spaces through generic pointers, and finds out
  // by casts which one an address belongs to.
  std::string IR = R"(
@k.word = internal addrspace(3) global i32 undef
define i32 @kinds(i32 addrspace(4)* %p) {
  %g = addrspacecast i32 addrspace(4)* %p to i32 addrspace(1)*
  %l = addrspacecast i32 addrspace(4)* %p to i32 addrspace(3)*
  %v = addrspacecast i32 addrspace(4)* %p to i32*
  %cg = icmp ne i32 addrspace(1)* %g, null
  %cl = icmp ne i32 addrspace(3)* %l, null
  %cv = icmp ne i32* %v, null
  %g1 = zext i1 %cg to i32
  %l1 = select i1 %cl, i32 2, i32 0
  %v1 = select i1 %cv, i32 4, i32 0
  %s = or i32 %g1, %l1
  %r = or i32 %s, %v1
  ret i32 %r
}
define spir_kernel void @k(i32 addrspace(1)* %p) "kgpu.attr"="kernel" {
  %v = alloca i32
  %g = addrspacecast i32 addrspace(1)* %p to i32 addrspace(4)*
  %l = addrspacecast i32 addrspace(3)* @k.word to i32 addrspace(4)*
  %w = addrspacecast i32* %v to i32 addrspace(4)*
  %x = load i32, i32 addrspace(4)* %g
  store i32 %x, i32 addrspace(4)* %l
  %y = load i32, i32 addrspace(3)* @k.word
  store i32 %y, i32 addrspace(4)* %w
  %z = load i32, i32* %v
  %out = getelementptr i32, i32 addrspace(1)* %p, i32 1
  store i32 %z, i32 addrspace(1)* %out
  %kg = call i32 @kinds(i32 addrspace(4)* %g)
  %kl = call i32 @kinds(i32 addrspace(4)* %l)
  %kv = call i32 @kinds(i32 addrspace(4)* %w)
  %kn = call i32 @kinds(i32 addrspace(4)* null)
  %p2 = getelementptr i32, i32 addrspace(1)* %p, i32 2
  store i32 %kg, i32 addrspace(1)* %p2
  %p3 = getelementptr i32, i32 addrspace(1)* %p, i32 3
  store i32 %kl, i32 addrspace(1)* %p3
  %p4 = getelementptr i32, i32 addrspace(1)* %p, i32 4
  store i32 %kv, i32 addrspace(1)* %p4
  %p5 = getelementptr i32, i32 addrspace(1)* %p, i32 5
  store i32 %kn, i32 addrspace(1)* %p5
  ret void
}
)";
  // The 123 travels from global through local to private memory and ends in word 1. The last word
  // starts as 9, so that the zero for the null pointer has to be stored to be seen. All six items
  // store the same values, so their order does not matter.
  EXPECT_EQ(runOn({123, 0, 0, 0, 0, 9}, IR),
            (std::vector<uint32_t>{123, 123, 1, 2, 4, 0}));
}

// The lengths 24 and 19 cover whole words and a rest of three bytes, and the memmove overlaps its
// own source. Copying upwards word by word would repeat the first word instead of shifting the
// array.
TEST(Select, CopiesOfMemory) {
  std::string IR = R"(
define spir_kernel void @k(i32 addrspace(1)* %p) "kgpu.attr"="kernel" {
  %a = alloca [6 x i32]
  %i = call i32 @llvm.opencl.get.global.id(i32 0)
  %first = icmp eq i32 %i, 0
  br i1 %first, label %work, label %end
work:
  %src = bitcast i32 addrspace(1)* %p to i8 addrspace(1)*
  %dst = bitcast [6 x i32]* %a to i8*
  call void @llvm.memcpy.p0i8.p1i8.i32(i8* align 4 %dst, i8 addrspace(1)* align 4 %src, i32 24, i1 false)
  %next = getelementptr i8, i8* %dst, i32 4
  call void @llvm.memmove.p0i8.p0i8.i32(i8* align 4 %next, i8* align 4 %dst, i32 19, i1 false)
  call void @llvm.memset.p0i8.i32(i8* align 4 %dst, i8 7, i32 4, i1 false)
  call void @llvm.memcpy.p1i8.p0i8.i32(i8 addrspace(1)* align 4 %src, i8* align 4 %dst, i32 24, i1 false)
  br label %end
end:
  ret void
}
declare i32 @llvm.opencl.get.global.id(i32)
declare void @llvm.memcpy.p0i8.p1i8.i32(i8*, i8 addrspace(1)*, i32, i1)
declare void @llvm.memcpy.p1i8.p0i8.i32(i8 addrspace(1)*, i8*, i32, i1)
declare void @llvm.memmove.p0i8.p0i8.i32(i8*, i8*, i32, i1)
declare void @llvm.memset.p0i8.i32(i8*, i8, i32, i1)
)";
  // The memmove shifts words 0 to 3 up by one and puts three bytes of 0x55555555 into the last
  // word of the array, whose top byte stays 0x66. The memset then replaces word 0. Word 6 lies
  // beyond the 24 bytes that are copied back and must not change.
  std::vector<uint32_t> Want = {0x07070707, 0x11111111, 0x22222222, 0x33333333,
                                0x44444444, 0x66555555, 0x77777777};
  EXPECT_EQ(runOn({0x11111111, 0x22222222, 0x33333333, 0x44444444, 0x55555555,
                   0x66666666, 0x77777777},
                  IR),
            Want);
}

// Items of different groups update the same words, so the operations have device scope. A lost
// update would show in the totals.
TEST(Select, Atomics) {
  std::string IR = R"(
define spir_kernel void @k(i32 addrspace(1)* %p) "kgpu.attr"="kernel" {
  %i = call i32 @llvm.opencl.get.global.id(i32 0)
  %p1 = getelementptr i32, i32 addrspace(1)* %p, i32 1
  %p2 = getelementptr i32, i32 addrspace(1)* %p, i32 2
  %p3 = getelementptr i32, i32 addrspace(1)* %p, i32 3
  %p4 = getelementptr i32, i32 addrspace(1)* %p, i32 4
  %a = atomicrmw add i32 addrspace(1)* %p, i32 %i syncscope("memory_scope_device") monotonic
  %b = atomicrmw umax i32 addrspace(1)* %p1, i32 %i syncscope("memory_scope_device") seq_cst
  %c = atomicrmw sub i32 addrspace(1)* %p2, i32 1 syncscope("memory_scope_device") acq_rel
  %d = call i32 @llvm.kstr.atomic.inc.i32.p1i32(i32 addrspace(1)* %p3)
  %e = cmpxchg i32 addrspace(1)* %p4, i32 5, i32 %i syncscope("memory_scope_device") seq_cst seq_cst
  %won = extractvalue { i32, i1 } %e, 1
  br i1 %won, label %winner, label %end
winner:
  %p5 = getelementptr i32, i32 addrspace(1)* %p, i32 5
  store i32 %i, i32 addrspace(1)* %p5
  br label %end
end:
  ret void
}
declare i32 @llvm.opencl.get.global.id(i32)
declare i32 @llvm.kstr.atomic.inc.i32.p1i32(i32 addrspace(1)*)
)";
  std::vector<uint32_t> Words(100);
  // Word 2 leaves room to count down, and word 4 holds the 5 that cmpxchg compares with. An item
  // that succeeds puts its id there and in word 5.
  Words[2] = 500, Words[4] = 5;
  std::vector<uint32_t> Got = runOn(Words, IR);
  // The sum of 0 to 99 is 4950, the largest id is 99, and 100 decrements of 500 leave 400.
  EXPECT_EQ(Got[0], 4950u);
  EXPECT_EQ(Got[1], 99u);
  EXPECT_EQ(Got[2], 400u);
  EXPECT_EQ(Got[3], 100u);
  EXPECT_EQ(Got[4], Got[5]); // whoever came first
}
