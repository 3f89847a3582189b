// Makes heap allocations of the library fail. Programs that link heap_fault.cpp get its operator new and
// cv::fastMalloc in place of the usual ones.
#pragma once

namespace nyxe::test {

// The n-th allocation from now on fails, and so many in a row: those that libnyxe.so asks for itself, and OpenCV's
// matrices. A program that has the library built in must disarm it before it allocates anything itself.
void arm_heap_fault(long n, long in_a_row = 1);

// How many allocations could have failed since the fault was armed.
long heap_allocations();

} // namespace nyxe::test
