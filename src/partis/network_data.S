/* The network that finds people, as the neural engine takes it on the processor and on a GPU: model images and weights. */
    .macro part name, file
    .balign 64
    .globl \name
    .hidden \name
\name:
    .incbin "\file"
    .globl \name\()_end
    .hidden \name\()_end
\name\()_end:
    .endm

    .section .rodata
    part partis_portrait_model, portrait.net
    part partis_portrait_weights, portrait.net.weights
    part partis_portrait_gpu_model, portrait_gpu.net
    part partis_portrait_gpu_weights, portrait_gpu.net.weights
    .section .note.GNU-stack, "", %progbits
