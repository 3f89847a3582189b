/* The denoiser's networks, and a table of them: a row has the index, and where the tensor processor's blob from
   data/networks begins and ends. Behind it, the same of two model images for the neural engine, on a GPU and on the
   processor. They serve for all networks, which differ in their weights alone. */
    .macro part file
    .section .rodata
    .balign 64
1:
    .incbin "\file"
2:
    .section .data.rel.ro, "aw"
    .quad 1b, 2b
    .endm

    .macro network index
    .quad \index
    part denoiser-\index\().upna
    .endm

    .section .data.rel.ro, "aw"
    .balign 8
    .globl quietnet_networks
    .hidden quietnet_networks
quietnet_networks:
    network 11
    network 12
    network 40
    part denoiser_gpu.net
    part denoiser_cpu.net
    .section .note.GNU-stack, "", %progbits
