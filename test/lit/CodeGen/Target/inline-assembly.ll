; Inline assembly is parsed before it is printed in a listing.
; RUN: kclc-llc -S %s | FileCheck %s

target triple = "kgpu"

; CHECK:      (nop3) shl.b [[X:r[0-9.xyzw]+]], {{r.*}}, 3;
; CHECK-NEXT: (sy) add.u [[X]], [[X]], [[X]];
define spir_kernel void @k(i32 addrspace(1)* %p) {
  %r = call i32 asm "(nop3)shl.b $0, $1, 3;\0A\09(sy)add.u $0, $0, $0", "=r,r"(i32 5)
  store i32 %r, i32 addrspace(1)* %p
  ret void
}
