# run-program.sh FILE.cl TEMPORARY: runs the program as a compute shader, in each form and
# on a chip of each generation. All of them must have the same results.
inputs=$(dirname "$0")
for form in memory registers optimised; do
  sh "$inputs/as-shader.sh" "$1" $form > "$2.$form.ll"
  output=$(run-shader --every-generation "$2.$form.ll")
  if [ "$output" != "${first:=$output}" ]; then
    echo "with the program in the form '$form':"
    echo "$output"
    exit 1
  fi
done
echo "$first"
