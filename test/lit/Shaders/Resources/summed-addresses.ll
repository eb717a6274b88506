; The base of an access can be a buffer's address in constant registers, to which the
; instruction adds the index. That also applies if the shader computes the address with
; integers.
; RUN: %compute %s | FileCheck %s
; RUN: run-shader --head=%heads/compute.ll --trace %s | FileCheck %s --check-prefix=CODE

; src[i + 1] + src[i - 1], and 0 for the first
; CHECK:      dst[0] = 0
; CHECK-NEXT: dst[1] = 2
; CHECK-NEXT: dst[63] = 126

; CODE:       ldg.f32 r{{.*}}, [c0.x + r{{.*}} + 0]
; CODE:       ldg.f32 r{{.*}}, [c0.x + r{{.*}} + 8]
; CODE:       stg.f32 [c0.y + r{{.*}} + 0]

define void @main() {
  %i = call i32 @item()
  %s = call i32 @llvm.kgpu.global.iget.reg.i32.p0i32(i32* @src, i32 0, i32 1)
  %first = icmp eq i32 %i, 0
  br i1 %first, label %end, label %inner
inner:
  %bytes = shl i32 %i, 2
  %here = add i32 %bytes, %s
  %before = add i32 %here, -4
  %behind = add i32 %here, 4
  %p = inttoptr i32 %before to float addrspace(1)*
  %q = inttoptr i32 %behind to float addrspace(1)*
  %x = load float, float addrspace(1)* %p
  %last = icmp eq i32 %i, 127
  br i1 %last, label %end, label %both
both:
  %y = load float, float addrspace(1)* %q
  %sum = fadd float %x, %y
  br label %end
end:
  %r = phi float [ 0.0, %0 ], [ %x, %inner ], [ %sum, %both ]
  call void @result(float %r)
  ret void
}
