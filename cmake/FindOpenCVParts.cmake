# Finds single OpenCV libraries by name, because Debian ships CMake's description of OpenCV only with all of it.
# Defines a target opencv_NAME for each component asked for.
find_path(OpenCVParts_INCLUDE_DIR opencv2/core.hpp PATH_SUFFIXES opencv4)
mark_as_advanced(OpenCVParts_INCLUDE_DIR)
foreach(part ${OpenCVParts_FIND_COMPONENTS})
    find_library(OpenCVParts_${part}_LIBRARY opencv_${part})
    mark_as_advanced(OpenCVParts_${part}_LIBRARY)
    if(OpenCVParts_${part}_LIBRARY AND OpenCVParts_INCLUDE_DIR)
        set(OpenCVParts_${part}_FOUND TRUE)
        if(NOT TARGET opencv_${part})
            add_library(opencv_${part} UNKNOWN IMPORTED)
            set_target_properties(opencv_${part} PROPERTIES
                IMPORTED_LOCATION ${OpenCVParts_${part}_LIBRARY}
                INTERFACE_INCLUDE_DIRECTORIES ${OpenCVParts_INCLUDE_DIR})
        endif()
    endif()
endforeach()
include(FindPackageHandleStandardArgs)
find_package_handle_standard_args(OpenCVParts REQUIRED_VARS OpenCVParts_INCLUDE_DIR HANDLE_COMPONENTS)
