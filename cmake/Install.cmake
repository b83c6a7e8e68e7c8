# What `cmake --install` puts under a prefix. The headers lie in folders of their own, so that names like windows.h meet
# nobody else's. Nothing that is installed knows the prefix: it can be moved.
include(GNUInstallDirs)
include(CMakePackageConfigHelpers)
set(libraries ${CMAKE_INSTALL_LIBDIR})
set(headers ${CMAKE_INSTALL_INCLUDEDIR}/KMTTranscoder)

file(RELATIVE_PATH from_programs ${CMAKE_INSTALL_FULL_BINDIR} ${CMAKE_INSTALL_FULL_LIBDIR})
# One search path for the build folder and the prefix: where they differ, CMake fills up the first with empty entries, and
# such a one means the current folder.
set_target_properties(transcode KMTTranscoder PROPERTIES BUILD_WITH_INSTALL_RPATH ON)
set_target_properties(transcode PROPERTIES INSTALL_RPATH "$ORIGIN;$ORIGIN/${from_programs}")
set_target_properties(KMTTranscoder PROPERTIES INSTALL_RPATH "$ORIGIN")
install(TARGETS transcode KMTTranscoder Platform)
# Clients of version 1.0 look for the platform layer by this name.
file(CREATE_LINK ../libKMTPlatform.so ${CMAKE_BINARY_DIR}/CMakeFiles/libPlatform.so SYMBOLIC)
install(FILES ${CMAKE_BINARY_DIR}/CMakeFiles/libPlatform.so DESTINATION ${libraries}/KMTTranscoder)
install(DIRECTORY Interfaces/ DESTINATION ${headers})
install(DIRECTORY Platform/include/ DESTINATION ${headers}/Platform)
# The headers refer to pages and examples by these names.
install(FILES README.md DESTINATION ${CMAKE_INSTALL_DOCDIR})
install(DIRECTORY Docs DESTINATION ${CMAKE_INSTALL_DOCDIR})
install(FILES Client/FilmSettings.h Client/Steps.h Client/Failure.h DESTINATION ${CMAKE_INSTALL_DOCDIR}/Client)
install(DIRECTORY Client/Examples DESTINATION ${CMAKE_INSTALL_DOCDIR}/Client)

file(RELATIVE_PATH headers_from_libraries ${CMAKE_INSTALL_FULL_LIBDIR} ${CMAKE_INSTALL_FULL_INCLUDEDIR}/KMTTranscoder)
configure_file(cmake/KMTTranscoderConfig.cmake.in KMTTranscoderConfig.cmake @ONLY)
configure_file(cmake/KMTTranscoder.pc.in KMTTranscoder.pc @ONLY)
write_basic_package_version_file(KMTTranscoderConfigVersion.cmake COMPATIBILITY SameMajorVersion)
install(FILES ${CMAKE_BINARY_DIR}/KMTTranscoderConfig.cmake ${CMAKE_BINARY_DIR}/KMTTranscoderConfigVersion.cmake
        DESTINATION ${libraries}/cmake/KMTTranscoder)
install(FILES ${CMAKE_BINARY_DIR}/KMTTranscoder.pc DESTINATION ${libraries}/pkgconfig)
