; Each work-item adds 1.0 twice, as an integer, to the high word of a 64-bit value in dst. An
; exclusive store fails if another work-item has stored since the load; the shader counts the
; successful ones. dst[1] is 1.0 at first: 257 * 0x3F800000 = 0xBF800000.
; RUN: %compute %s | FileCheck %s
; RUN: %compute -O=0 %s | FileCheck %s

; CHECK:      dst[0] = 0
; CHECK-NEXT: dst[1] = -1
; CHECK-NEXT: dst[63] = 63

define void @main() {
entry:
  %i = call i32 @item()
  %d = call i32 @llvm.kgpu.global.iget.reg.i32.p0i32(i32* @dst, i32 0, i32 1)
  %sum = inttoptr i32 %d to i64 addrspace(1)*
  br label %retry
retry:
  %n = phi i32 [0, %entry], [%next, %retry]
  %old = call i64 @llvm.kgpu.Ldx.i64.p1i64.i32.i32(i64 addrspace(1)* %sum, i32 0, i32 0)
  %new = add i64 %old, u0x3F80000000000000
  %done = call i32 @llvm.kgpu.Stx.i32.p1i64.i64.i32.i32(i64 addrspace(1)* %sum, i64 %new, i32 0, i32 0)
  %next = add i32 %n, %done
  %both = icmp eq i32 %next, 2
  br i1 %both, label %end, label %retry
end:
  ret void
}

declare i64 @llvm.kgpu.Ldx.i64.p1i64.i32.i32(i64 addrspace(1)*, i32, i32)
declare i32 @llvm.kgpu.Stx.i32.p1i64.i64.i32.i32(i64 addrspace(1)*, i64, i32, i32)
