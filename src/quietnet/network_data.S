/* The files of data/networks, each between two labels. */
.macro network index
    .balign 64
    .globl quietnet_network_\index
    .hidden quietnet_network_\index
quietnet_network_\index:
    .incbin "denoiser-\index\().upna"
    .globl quietnet_network_\index\()_end
    .hidden quietnet_network_\index\()_end
quietnet_network_\index\()_end:
.endm

    .section .rodata
    network 11
    network 12
    network 40
    .section .note.GNU-stack, "", %progbits
