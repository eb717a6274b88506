# Runs shaders on a chip of each generation, which have to give the same. Takes the
# arguments of run-shader.
for chip in 0x06010000 0x07020000 0x44021400; do
  output=$(run-shader --chip=$chip "$@") || exit
  if [ "$output" != "${first:=$output}" ]; then
    echo "on chip $chip:"
    echo "$output"
    exit 1
  fi
done
echo "$first"
