/* The denoiser's network, and a table of where each of its parts begins and ends: the tensor processor's blob from
   data/networks, and for the neural engine model images and weights, on a GPU and on the processor. */
    .macro part file
    .section .rodata
    .balign 64
1:
    .incbin "\file"
2:
    .section .data.rel.ro, "aw"
    .quad 1b, 2b
    .endm

    .section .data.rel.ro, "aw"
    .balign 8
    .globl quietnet_network
    .hidden quietnet_network
quietnet_network:
    part denoiser-11.upna
    part denoiser-11_gpu.net
    part denoiser-11_gpu.net.weights
    part denoiser-11_cpu.net
    part denoiser-11_cpu.net.weights
    .section .note.GNU-stack, "", %progbits
