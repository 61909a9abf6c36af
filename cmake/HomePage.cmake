# The public web page that names Tarvel to sites that want to know whom they can contact.
set(TARVEL_HOME_PAGE "" CACHE STRING "Unless given, the https address that the sources were cloned from")

# tarvel_home_page(source): defines TARVEL_HOME_PAGE for this source file only, so that another page rebuilds nothing
# else. It is empty if no page is known: for sources without git, or from a folder, over ssh or from a private host.
function(tarvel_home_page source)
    set(page "${TARVEL_HOME_PAGE}")
    if(NOT page)
        execute_process(COMMAND git "--git-dir=${CMAKE_SOURCE_DIR}/.git" config --local remote.origin.url
            OUTPUT_VARIABLE origin OUTPUT_STRIP_TRAILING_WHITESPACE ERROR_QUIET)
        # Without the user, who may have a password or token. A port or a number for a host does not fit.
        if(origin MATCHES "^https://([^/]*@)?(([A-Za-z0-9-]+\\.)+[A-Za-z][A-Za-z0-9-]*/[A-Za-z0-9./_~-]+)$")
            set(page "https://${CMAKE_MATCH_2}")
        endif()
        if(page MATCHES "^https://[^/]*\\.(arpa|corp|home|internal|invalid|lan|local|localhost|test)/")
            set(page "")
        endif()
    endif()
    set_source_files_properties("${source}" PROPERTIES COMPILE_DEFINITIONS "TARVEL_HOME_PAGE=\"${page}\"")
endfunction()
