/* The network that finds people, as the neural engine takes it: model image and weights. */
    .section .rodata
    .balign 64
    .globl partis_portrait_model
    .hidden partis_portrait_model
partis_portrait_model:
    .incbin "portrait.net"
    .globl partis_portrait_model_end
    .hidden partis_portrait_model_end
partis_portrait_model_end:
    .balign 64
    .globl partis_portrait_weights
    .hidden partis_portrait_weights
partis_portrait_weights:
    .incbin "portrait.net.weights"
    .globl partis_portrait_weights_end
    .hidden partis_portrait_weights_end
partis_portrait_weights_end:
    .section .note.GNU-stack, "", %progbits
