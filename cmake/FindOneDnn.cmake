# Finds oneDNN as the target OneDnn. Debian's development packages of two architectures exclude each other, so a cross
# build takes the headers of the one that is there and the library alone of the other.
find_path(OneDnn_INCLUDE_DIR dnnl.hpp)
find_library(OneDnn_LIBRARY NAMES dnnl libdnnl.so.2)
mark_as_advanced(OneDnn_INCLUDE_DIR OneDnn_LIBRARY)
include(FindPackageHandleStandardArgs)
find_package_handle_standard_args(OneDnn REQUIRED_VARS OneDnn_LIBRARY OneDnn_INCLUDE_DIR)
if(OneDnn_FOUND AND NOT TARGET OneDnn)
    add_library(OneDnn UNKNOWN IMPORTED)
    set_target_properties(OneDnn PROPERTIES
        IMPORTED_LOCATION ${OneDnn_LIBRARY}
        INTERFACE_INCLUDE_DIRECTORIES ${OneDnn_INCLUDE_DIR})
endif()
