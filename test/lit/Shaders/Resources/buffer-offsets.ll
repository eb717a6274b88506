; Constant offsets of an index into a writable buffer are immediates up to 127. The
; buffer contains its indexes, of which three are added up.
; RUN: %compute %s | FileCheck %s
; RUN: run-shader --head=%heads/compute.ll --trace %s | FileCheck %s --check-prefix=CODE

; CHECK:      dst[0] = 255
; CHECK-NEXT: dst[1] = 255
; CHECK-NEXT: dst[63] = 255

; The additions of small constants to an index are folded.
; CODE-NOT: add.{{[su]}} {{.*}}, 0x3 |
; CODE: end

define void @main() {
  %i = call i32 @item()
  %zero = lshr i32 %i, 31
  %a.at = add i32 %zero, 3
  %b.at = add i32 %zero, 127
  %a = call <1 x i32> @llvm.kgpu.load.uav.v1i32.i32(i32 2, i32 -1, i32 0, i32 %a.at)
  %b = call <1 x i32> @llvm.kgpu.load.uav.v1i32.i32(i32 2, i32 -1, i32 0, i32 %b.at)
  %c = call <1 x i32> @llvm.kgpu.load.uav.v1i32.i32(i32 2, i32 -1, i32 0, i32 125)
  %x = bitcast <1 x i32> %a to <1 x float>
  %y = bitcast <1 x i32> %b to <1 x float>
  %z = bitcast <1 x i32> %c to <1 x float>
  %xy = fadd <1 x float> %x, %y
  %xyz = fadd <1 x float> %xy, %z
  %sum = extractelement <1 x float> %xyz, i32 0
  call void @result(float %sum)
  ret void
}

declare <1 x i32> @llvm.kgpu.load.uav.v1i32.i32(i32, i32, i32, i32)
