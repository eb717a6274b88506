# as-shader.sh FILE.cl FORM: prints a compute shader that calls the kernel of that file.
# FORM is how far a driver has optimised it: not at all (variables are in "memory"), to
# variables in "registers", or fully ("optimised").
case $2 in
  memory) level=-O0 passes=always-inline ;;
  registers) level=-O0 passes=always-inline,sroa ;;
  optimised) level=-O2 passes=always-inline ;;
esac
inputs=$(dirname "$0")
{
  cat "$inputs/compute.ll" "$inputs/program.ll"
  kclc --print=ir $level "$1" |
    sed -e 's/^define .* spir_kernel void @[a-z]*(\(.*\)) .*{/define internal void @program(\1) alwaysinline {/' \
      -e 's/^define dso_local \(.*\) #[0-9]* {/define internal \1 alwaysinline {/' -e 's/^\(declare .*\) #[0-9]*$/\1/' \
      -e '/^source_filename/d; /^target/d; /^@__kstr/d; /^![a-z]/d; /^!.*@/d'
} | awk '!/^declare/ || !seen[$0]++' | kclc-opt -run=$passes
