# Runs shaders on a chip of each generation, with narrow and with wide pointers, which
# have to give the same. Takes the arguments of run-shader.
for chip in 0x06010000 0x07020000 0x44021400; do
  for form in --64=0 --64; do
    output=$(run-shader --chip=$chip $form "$@") || exit
    if [ "$output" != "${first:=$output}" ]; then
      echo "on chip $chip, $form:"
      echo "$output"
      exit 1
    fi
  done
done
echo "$first"
