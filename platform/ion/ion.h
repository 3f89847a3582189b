// ION: memory that processors share. A client allocates blocks and holds each by a handle; the descriptor that a block
// is shared by is a file's. Results other than 0 are failures.
#pragma once

extern "C" {

int ion_close(int client);
int ion_share(int client, int handle, int* share);
int ion_free(int client, int handle);
}
