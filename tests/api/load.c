/* Loads the library as a camera process does: with dlopen, from a program that has no symbols of its own to offer.
 * Two contexts then run on two threads. Arguments: the library, and the client that is linked to it. */
#include <dlfcn.h>
#include <pthread.h>
#include <stdint.h>
#include <stdio.h>

typedef int32_t (*Run)(int32_t, int32_t, int32_t);

static void* find(void* library, const char* name) {
    void* symbol = library != NULL ? dlsym(library, name) : NULL;
    if (symbol == NULL) fprintf(stderr, "%s: %s\n", name, dlerror());
    return symbol;
}

static void* run(void* argument) {
    int32_t result = (*(Run*)argument)(640, 528, 7);
    if (result != 0 && result != 14) fprintf(stderr, "a capture ended with %d\n", result);
    return (void*)(intptr_t)(result == 0 || result == 14);
}

int main(int count, char** arguments) {
    static const char* const kNames[] = {
        "KEL_NYXE_SetBinData",      "KEL_NYXE_Init",    "KEL_NYXE_GetVersion",   "KEL_NYXE_PreProcess",
        "KEL_NYXE_AddOneInputInfo", "KEL_NYXE_Process", "KEL_NYXE_CorrectImage", "KEL_NYXE_PostProcess",
        "KEL_NYXE_Uninit"};
    if (count != 3) return 2;
    void* library = dlopen(arguments[1], RTLD_NOW | RTLD_LOCAL);
    for (int i = 0; i < 9; ++i)
        if (find(library, kNames[i]) == NULL) return 1;

    Run client = NULL;
    *(void**)&client = find(dlopen(arguments[2], RTLD_NOW | RTLD_LOCAL), "client_run_drawn");
    if (client == NULL) return 1;
    pthread_t threads[2];
    int good = 1;
    for (int i = 0; i < 2; ++i) pthread_create(&threads[i], NULL, run, &client);
    for (int i = 0; i < 2; ++i) {
        void* result = NULL;
        pthread_join(threads[i], &result);
        good = good && result != NULL;
    }
    return good ? 0 : 1;
}
