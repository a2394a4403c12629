# Installs the library into WORK from BUILD, then builds and runs the caller beside this file with it.
file(REMOVE_RECURSE ${WORK})
file(REMOVE ${BUILD}/install_manifest.txt) # may be root's
execute_process(COMMAND_ERROR_IS_FATAL ANY COMMAND ${CMAKE_COMMAND} --install ${BUILD} --prefix ${WORK}/prefix)
execute_process(COMMAND_ERROR_IS_FATAL ANY COMMAND ${CMAKE_COMMAND}
    -G ${GENERATOR} -S ${CMAKE_CURRENT_LIST_DIR} -B ${WORK}/build -D CMAKE_PREFIX_PATH=${WORK}/prefix)
execute_process(COMMAND_ERROR_IS_FATAL ANY COMMAND ${CMAKE_COMMAND} --build ${WORK}/build)
execute_process(COMMAND_ERROR_IS_FATAL ANY COMMAND ${WORK}/build/caller)
