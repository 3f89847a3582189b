/* One capture as a camera process in plain C sends it through the library. */
#ifndef NYXE_TESTS_CLIENT_H
#define NYXE_TESTS_CLIENT_H

#include "nyxe/nyxe.h"

#ifdef __cplusplus
extern "C" {
#endif

typedef struct ClientFrame {
    void* samples;
    const _tag_RAWFrameInfo* info;
    float ev;
} ClientFrame;

typedef struct ClientCapture {
    int32_t camera_mode;
    int32_t width;
    int32_t height;
    uint32_t format;
    int32_t pitch; /* of all frames and the output, in bytes */
    int32_t count;
    ClientFrame frames[KEL_NYXE_MAX_FRAMES];
    void* output;
    const KEL_NYXE_Faces* faces; /* may be null */
    KEL_NYXE_ProgressCallback callback;
    __tag_rect rect; /* receives the valid part of the output */
} ClientCapture;

/* In a context of the caller's, whose engine runs afterwards. Returns the first result that is not 0. */
NYXE_API int32_t client_run_in(void* handle, ClientCapture* capture);

/* In a context of its own. Returns the first result that is not 0. Whatever happens, nothing of the library is left
 * behind. */
NYXE_API int32_t client_run(ClientCapture* capture);

/* Runs a small capture of smooth shades and noise that it makes itself. */
NYXE_API int32_t client_run_drawn(int32_t width, int32_t height, int32_t count);

#ifdef __cplusplus
}
#endif

#endif
