; A fixed element of a constant buffer always exists, so that one lane can load it for all others
; before they start, although only some need it.
; RUN: run-shader --head=%heads/compute.ll --trace %s | FileCheck %s
; CHECK: stc
; CHECK: dst[0] =

@buffer = external global i32
define void @main() {
  %i = call i32 @item()
  %f = call float @source(i32 %i)
  %d = call i32 @llvm.kgpu.global.iget.reg.i32.p0i32(i32* @dst, i32 0, i32 1)
  %b = inttoptr i32 %d to float addrspace(8388608)*
  %p = getelementptr inbounds float, float addrspace(8388608)* %b, i32 3
  %c = fcmp ogt float %f, 9.0
  br i1 %c, label %then, label %end
then:
  %x = load float, float addrspace(8388608)* %p, align 4
  %y = fmul float %x, %f
  br label %end
end:
  %r = phi float [ %f, %0 ], [ %y, %then ]
  call void @result(float %r)
  ret void
}
!kgpu.named_addrspace.bases = !{!0}
!kglnext_cb_locations = !{!0}
!0 = !{i32* @buffer}
