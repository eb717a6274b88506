# with-copy-of-main.sh SHADER: adds a copy of main, which the driver can start, too.
cat "$1"
sed -n '/^define void @main/,/^}/p' "$1" | sed 's/@main/@other/'
cat <<END
!kgpu.substate.list = !{!98, !99}
!98 = !{void ()* @main}
!99 = !{void ()* @other}
END
