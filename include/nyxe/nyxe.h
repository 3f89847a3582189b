/*
 * Nyxe: night photographs from a burst of RAW frames.
 *
 * The camera process drives one context through one capture:
 *
 *   KEL_NYXE_SetBinData (optional) -> KEL_NYXE_Init -> KEL_NYXE_PreProcess
 *     -> KEL_NYXE_AddOneInputInfo, once per frame -> KEL_NYXE_Process
 *     -> KEL_NYXE_PostProcess -> KEL_NYXE_Uninit
 *
 * Every call runs to its end on the caller's thread. One context serves one capture at a time;
 * several contexts may run on several threads.
 */
#ifndef NYXE_NYXE_H
#define NYXE_NYXE_H

#include <stdint.h>

#ifdef __cplusplus
extern "C" {
#endif

#if defined(__GNUC__)
#define NYXE_API __attribute__((visibility("default")))
#else
#define NYXE_API
#endif

/* Result codes. Modules may return further codes, which are passed on unchanged. */
enum {
    KEL_NYXE_OK = 0,
    KEL_NYXE_ERR_INVALID_PARAM = 2, /* a null pointer, a wrong size, format, index or state */
    KEL_NYXE_ERR_NO_MEMORY = 4,
    KEL_NYXE_ERR_NOT_READY = 5,    /* no context, the engine is not started, or another call is at work */
    KEL_NYXE_ERR_CANCELLED = 6,    /* the progress callback asked to stop */
    KEL_NYXE_MERGED_NOT_FUSED = 14 /* a good picture: much moved, most of it is the merged frame alone */
};

#define KEL_NYXE_MAX_FRAMES 20
#define KEL_NYXE_LSC_POINTS 1024

/* Colour of the top-left sample of the 2 x 2 Bayer cell and its neighbours, in raster order. */
typedef enum _tag_KEL_BAYER_ORDER { ZBP_RGGB = 0, ZBP_GRBG = 1, ZBP_GBRG = 2, ZBP_BGGR = 3 } _tag_KEL_BAYER_ORDER;

/* RAW pixel formats: a 16-bit container per sample; add the Bayer order to the base. */
enum { KEL_NYXE_RAW10 = 0xD09, KEL_NYXE_RAW12 = 0xD11, KEL_NYXE_RAW14 = 0xD41 };

/* One image: planes and the bytes per row of each. */
typedef struct OvlxImage {
    uint32_t pixelFormat;
    int32_t width;
    int32_t height;
    uint8_t* planes[4];
    int32_t pitches[4];
} OvlxImage;

/* Right and bottom are exclusive. */
typedef struct __tag_rect {
    int32_t left;
    int32_t top;
    int32_t right;
    int32_t bottom;
} __tag_rect;

typedef struct KEL_NYXE_Faces {
    int32_t face_cnt;
    __tag_rect* rects; /* in frame coordinates */
    /*
     * The degrees (0, 90, 180 or 270) by which the frame must be turned clockwise to bring the faces upright: what
     * a JPEG of it would carry. For a camera on the back this is (sensor orientation + phone's turn) % 360, on the
     * front (sensor orientation - phone's turn + 360) % 360, where the phone's turn is clockwise from upright. So
     * it is 90 for most phones held upright. With a wrong quarter the people are not found.
     */
    int32_t rotation;
} KEL_NYXE_Faces;

/*
 * A list of frames. To add a frame, describe it in slot 0 and say with `index` and `count` where in the
 * capture it belongs. For the output, slot 0 describes the output frame and `count` is 1.
 */
typedef struct _tag_RAWInputList {
    uint32_t camera_state; /* 3 for night captures, 2 for others, 1 for others with calmer shadows */
    uint32_t index;
    uint32_t count;
    uint32_t reserved;
    OvlxImage frames[KEL_NYXE_MAX_FRAMES];
    float ev[KEL_NYXE_MAX_FRAMES];       /* 0 for the normal exposure, negative for shorter ones */
    int32_t rpc_fd[KEL_NYXE_MAX_FRAMES]; /* FastRPC descriptor of plane 0, 0 when it has none */
} _tag_RAWInputList;

/* What the camera knows of one frame. Arrays of four go by position in the Bayer cell, in raster order. */
typedef struct _tag_RAWFrameInfo {
    uint32_t word0;
    uint32_t reserved[20];
    uint32_t kept[4];
    uint32_t blackLevel[4]; /* 0: the default of the pixel format, unless samples end at 0 */
    float wbGain[4];
    float shutter;     /* exposure time, in one unit for all frames: their ratios count */
    float sensorGain;  /* 1 for none, as every gain here */
    float ispGain;     /* digital gain, still to be applied */
    float totalGain;   /* computed by the library */
    uint32_t luxIndex; /* of the exposure control: higher in the dark, around 420 in a street at night */
    uint32_t expIndex;
    float adrc_gain;    /* by which the exposure was cut to save highlights, still to be applied */
    int64_t bEnableLSC; /* non-zero: lscTable holds measured gains */
    int32_t nLscChannelLength[4];
    float lscTable[4][KEL_NYXE_LSC_POINTS]; /* R, Gr, Gb, B; 17 x 13 gains, row after row */
} _tag_RAWFrameInfo;

typedef struct ModuleVersionInfo {
    int64_t major;
    int64_t minor;
    int64_t build;
    int64_t revision;
    const char* version;
    const char* date;
    const char* copyright;
} ModuleVersionInfo;

/* Called at the run's check points with (0, 0, parameter). Return 6 to cancel; anything else goes on. */
typedef int64_t (*KEL_NYXE_ProgressCallback)(int64_t, int64_t, void* parameter);

/*
 * Hands over a tuning blob for all contexts created afterwards, until the next one. What cannot be a blob is
 * refused. Today no picture depends on it: the tuning comes with the library, by camera mode.
 */
NYXE_API int32_t KEL_NYXE_SetBinData(int32_t size, const void* data);

/* Creates a context for captures of one frame size. `camera_state` is 3; each capture then names its own. */
NYXE_API int32_t KEL_NYXE_Init(void** handle, int32_t camera_mode, int32_t camera_state, int32_t width, int32_t height);

NYXE_API const ModuleVersionInfo* KEL_NYXE_GetVersion(void);

/* Starts the engine. */
NYXE_API int32_t KEL_NYXE_PreProcess(void* handle);

/*
 * Each frame of a capture comes once, in any order, and all with the same `count`. KEL_NYXE_Process ends the capture,
 * whatever it answers, and takes the last `count` frames that came. So a capture that is given up before needs no call
 * when the next one is complete. If that one may lack a frame, call KEL_NYXE_PostProcess or KEL_NYXE_PreProcess between
 * them, which drop old frames: else one of the capture before can take its place, and its memory must still be there.
 */
NYXE_API int32_t KEL_NYXE_AddOneInputInfo(void* handle, const _tag_RAWFrameInfo* info, const _tag_RAWInputList* list);

/*
 * Runs the capture and writes the output frame and its valid rectangle. The input frames serve as working
 * memory and hold no picture afterwards. Each needs memory of its own; the output may take the place of one.
 * The picture has the format of the frames, whichever RAW format the output names. After a failure or a
 * cancelled run it is a lesser one, in the same form; the rectangle is empty when there is none at all.
 * `scene_mode` is 0, 6 for calmer shadows or, in camera states 1 and 2, 5 for the long exposure alone, brightened.
 * When a callback is given, `parameter` must be null or point to at least three 64-bit words; the third may
 * hold the address of an int32_t that receives the reference index: 2 plus the frame's place in the burst of the
 * brightest exposure.
 */
NYXE_API int32_t KEL_NYXE_Process(void* handle, const KEL_NYXE_Faces* faces, const _tag_RAWInputList* output,
                                  const void* user_data, int32_t scene_mode, __tag_rect* rect,
                                  KEL_NYXE_ProgressCallback callback, void* parameter, int64_t reserved,
                                  int32_t frame_tag);

/* Corrects the lens shading of the image in slot 0, in place. */
NYXE_API int32_t KEL_NYXE_CorrectImage(void* handle, const _tag_RAWFrameInfo* info, const _tag_RAWInputList* list);

/* Stops the engine; 1 when it was not running. */
NYXE_API int32_t KEL_NYXE_PostProcess(void* handle);

/* Releases the context and clears the caller's handle. */
NYXE_API int32_t KEL_NYXE_Uninit(void** handle);

#ifdef __cplusplus
}
#endif

#endif
