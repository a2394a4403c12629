# Builds the project beside this file, which contains the library, in WORK. There the library must develop the same
# pictures as in BUILD.
execute_process(COMMAND_ERROR_IS_FATAL ANY COMMAND ${CMAKE_COMMAND}
    -G ${GENERATOR} -S ${CMAKE_CURRENT_LIST_DIR} -B ${WORK}/build -D ZELK_BUILD_EXAMPLES=ON)
execute_process(COMMAND_ERROR_IS_FATAL ANY COMMAND ${CMAKE_COMMAND} --build ${WORK}/build --target caller clip_to_png)
execute_process(COMMAND_ERROR_IS_FATAL ANY COMMAND ${WORK}/build/caller)

foreach(clip variant0 variant1 variant2 variant3)
    file(COPY ${CMAKE_CURRENT_LIST_DIR}/../data/${clip}.zelk DESTINATION ${WORK})
    execute_process(COMMAND_ERROR_IS_FATAL ANY COMMAND ${BUILD}/examples/clip_to_png ${WORK}/${clip}.zelk)
    file(RENAME ${WORK}/${clip}-0.png ${WORK}/expected.png)
    execute_process(COMMAND_ERROR_IS_FATAL ANY COMMAND ${WORK}/build/library/examples/clip_to_png ${WORK}/${clip}.zelk)
    execute_process(COMMAND_ERROR_IS_FATAL ANY
        COMMAND ${CMAKE_COMMAND} -E compare_files ${WORK}/expected.png ${WORK}/${clip}-0.png)
endforeach()
