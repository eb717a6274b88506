; The locations of variables, which drivers may describe, don't change the code: here, both
; derivatives read the same copy of %u.
; RUN: cat %heads/pixel.ll %s > %t.debug.ll
; RUN: grep -v 'call void @llvm.dbg' %t.debug.ll > %t.plain.ll
; RUN: run-shader --assembly %t.debug.ll > %t.debug.asm
; RUN: run-shader --assembly %t.plain.ll | diff %t.debug.asm -
define void @main() !dbg !102 {
  %ij = call <2 x float> @llvm.kgpu.global.vec.get.reg.v2f32.p0v2f32(<2 x float>* @ij, i32 0, i32 2)
  %u = call float @llvm.kgpu.interp.f32(i32 2, i32 4, i32 0, <2 x float> %ij)
  %x = call float @llvm.kgpu.dsx.f32(float %u)
  call void @llvm.dbg.value(metadata float %x, metadata !103, metadata !DIExpression()), !dbg !104
  %y = call float @llvm.kgpu.dsy.f32(float %u)
  call void @llvm.kgpu.global.fset.reg.p0v4f32.f32(<4 x float>* @color, float %x, i32 0, i32 1)
  call void @llvm.kgpu.global.fset.reg.p0v4f32.f32(<4 x float>* @color, float %y, i32 1, i32 1)
  ret void
}

declare float @llvm.kgpu.dsx.f32(float)
declare float @llvm.kgpu.dsy.f32(float)
declare void @llvm.kgpu.global.fset.reg.p0v4f32.f32(<4 x float>*, float, i32, i32)
declare void @llvm.dbg.value(metadata, metadata, metadata)

!llvm.dbg.cu = !{!100}
!llvm.module.flags = !{!105}
!100 = distinct !DICompileUnit(language: DW_LANG_C99, file: !101, emissionKind: FullDebug)
!101 = !DIFile(filename: "pixel", directory: "")
!102 = distinct !DISubprogram(name: "main", file: !101, unit: !100, spFlags: DISPFlagDefinition)
!103 = !DILocalVariable(name: "x", scope: !102)
!104 = !DILocation(line: 1, scope: !102)
!105 = !{i32 2, !"Debug Info Version", i32 3}
