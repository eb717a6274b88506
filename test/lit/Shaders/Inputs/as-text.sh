# Prints the assembly text of a shader for a chip of each generation, and checks that the
# assembled text has the same results. Arguments: a file for the text, then those of
# run-shader.
text=$1
shift
for chip in 0x06010000 0x07020000 0x44021400; do
  run-shader --chip=$chip --assembly "$@" > "$text" &&
    run-shader --chip=$chip "$@" > "$text.expected" &&
    run-shader --chip=$chip "$text" | diff "$text.expected" - || exit
done
