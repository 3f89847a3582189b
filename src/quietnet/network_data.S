/* The denoiser's networks, and a table of them: a row has the index, then where each part begins and ends. The parts are
   the tensor processor's blob from data/networks, and for the neural engine model images and weights, on a GPU and on
   the processor. */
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
    .section .data.rel.ro, "aw"
    .quad \index
    part denoiser-\index\().upna
    part denoiser-\index\()_gpu.net
    part denoiser-\index\()_gpu.net.weights
    part denoiser-\index\()_cpu.net
    part denoiser-\index\()_cpu.net.weights
    .endm

    .section .data.rel.ro, "aw"
    .balign 8
    .globl quietnet_networks
    .hidden quietnet_networks
quietnet_networks:
    network 11
    network 12
    network 40
    .section .note.GNU-stack, "", %progbits
