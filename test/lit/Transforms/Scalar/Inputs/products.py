"""Prints a function whose loop computes the given number of products, and then adds them up."""
import sys

count = int(sys.argv[1])
print("""define i32 @products(i32 %v) {
entry:
  br label %loop
loop:
  %sum = phi i32 [ 0, %entry ], [ %last, %loop ]""".replace("%last", f"%s{count - 1}"))
for i in range(count):
    print(f"  %p{i} = mul i32 %v, {i + 3}")
for i in range(count):
    print(f"  %s{i} = add i32 {f'%s{i - 1}' if i else '%sum'}, %p{i}")
print(f"""  %done = icmp ugt i32 %v, 99
  br i1 %done, label %end, label %loop
end:
  ret i32 %sum
}}""")
