# image-atomics.sh FILE KIND COORDINATES BITS...: runs the shader that image-atomics.py
# writes, with and without optimisations.
file=$1 && shift &&
folder=$(dirname "$0") &&
python3 "$folder/image-atomics.py" "$@" > "$file" &&
run-shader --every-generation --head="$folder/compute.ll" "$file" &&
run-shader --every-generation --head="$folder/compute.ll" -O0 "$file"
