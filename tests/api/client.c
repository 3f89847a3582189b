/*
 * Sends a capture through the KEL_NYXE functions from plain C. client_run_drawn makes up frames
 * and passes them to client_run, which opens a context, lets client_run_in make the calls and then
 * closes the context. The first result that is not KEL_NYXE_OK ends the calls and becomes the
 * return value.
 */
#include "client.h"

#include <stdlib.h>

#include "record_layout.h"

static OvlxImage describe(const ClientCapture* capture, void* samples) {
    OvlxImage image = {.pixelFormat = capture->format, .width = capture->width, .height = capture->height};
    image.planes[0] = samples;
    image.pitches[0] = capture->pitch;
    return image;
}

int32_t client_run_in(void* handle, ClientCapture* capture) {
    _tag_RAWInputList list = {.camera_state = 3, .count = (uint32_t)capture->count};
    int32_t result = KEL_NYXE_PreProcess(handle);
    /* One list serves all frames: slot 0 is overwritten each time, index tells which frame it
       holds, and count stays the total. */
    for (int32_t i = 0; i < capture->count && result == KEL_NYXE_OK; ++i) {
        list.index = (uint32_t)i;
        list.frames[0] = describe(capture, capture->frames[i].samples);
        list.ev[0] = capture->frames[i].ev;
        result = KEL_NYXE_AddOneInputInfo(handle, capture->frames[i].info, &list);
    }
    if (result != KEL_NYXE_OK) return result;

    _tag_RAWInputList output = {.camera_state = 3, .count = 1};
    output.frames[0] = describe(capture, capture->output);
    return KEL_NYXE_Process(handle, capture->faces, &output, NULL, 0, &capture->rect, capture->callback, NULL, 0, 0);
}

int32_t client_run(ClientCapture* capture) {
    void* handle = NULL;
    int32_t result = KEL_NYXE_Init(&handle, capture->camera_mode, 3, capture->width, capture->height);
    if (result == KEL_NYXE_OK) result = client_run_in(handle, capture);
    /* Tests the handle and not the result, so a context is also closed after a failed capture. The
       results of both calls are dropped to keep the earlier one. */
    if (handle != NULL) {
        KEL_NYXE_PostProcess(handle);
        KEL_NYXE_Uninit(&handle);
    }
    return result;
}

/* Shades that grow toward the bottom right, a bright square, and noise. */
static void draw(uint16_t* samples, int32_t width, int32_t height, int32_t ev) {
    const uint32_t black = 64;
    /* The seed depends on ev alone: -4, -2 and 0 give 5, 7 and 9, so frames with equal ev are
       identical. */
    uint32_t noise = 1u + (uint32_t)(ev + 8);
    for (int32_t y = 0; y < height; ++y) {
        for (int32_t x = 0; x < width; ++x) {
            noise = noise * 1664525u + 1013904223u;
            /* Stays below 600 because x + y is less than width + height. With 900 in the square
               the largest sample is 64 + 900 + 31 = 995, which fits in 10 bits. The shift by -ev
               needs an ev that is not positive. */
            uint32_t light = 100 + (uint32_t)(x + y) * 500 / (uint32_t)(width + height);
            if (x / 64 == 3 && y / 64 == 3) light = 900;
            *samples++ = (uint16_t)(black + (light >> -ev) + (noise >> 27));
        }
    }
}

int32_t client_run_drawn(int32_t width, int32_t height, int32_t count) {
    ClientCapture capture = {.camera_mode = 513, .width = width, .height = height, .format = KEL_NYXE_RAW10};
    const size_t bytes = 2 * (size_t)width * (size_t)height;
    capture.pitch = 2 * width;
    capture.count = count;
    capture.output = malloc(bytes);
    _tag_RAWFrameInfo* infos = calloc((size_t)count, sizeof *infos);
    for (int32_t i = 0; i < count; ++i) {
        const int32_t ev = i == 0 ? -4 : i == 1 ? -2 : 0;
        /* Follows the shift in draw: ev -4 gives 0.1 / 16 = 0.00625. */
        infos[i].shutter = 0.1f / (float)(1 << -ev);
        infos[i].sensorGain = 16;
        infos[i].ispGain = 1;
        infos[i].adrc_gain = 1;
        infos[i].luxIndex = 420;
        for (int position = 0; position < 4; ++position)
            infos[i].wbGain[position] = position == 0 ? 1.9f : position == 3 ? 1.6f : 1.0f;
        capture.frames[i].samples = malloc(bytes);
        capture.frames[i].info = &infos[i];
        capture.frames[i].ev = (float)ev;
        draw(capture.frames[i].samples, width, height, ev);
    }
    const int32_t result = client_run(&capture);
    for (int32_t i = 0; i < count; ++i) free(capture.frames[i].samples);
    free(infos);
    free(capture.output);
    return result;
}
