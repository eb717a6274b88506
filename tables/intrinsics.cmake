kclc_table(kclcIntrinsicTables IntrinsicTables.inc gen_intrinsics.py intrinsics.txt)
