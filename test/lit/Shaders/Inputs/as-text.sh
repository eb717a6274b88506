# Writes a shader as assembly text on a chip of each generation, and runs what the
# assembler makes of that. Its file comes first, then arguments of run-shader.
text=$1
shift
for chip in 0x06010000 0x07020000 0x44021400; do
  run-shader --chip=$chip --assembly "$@" > "$text" &&
    run-shader --chip=$chip "$@" > "$text.expected" &&
    run-shader --chip=$chip "$text" | diff "$text.expected" - || exit
done
