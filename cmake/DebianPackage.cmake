# What CPack makes of the installation folder: a package for Debian (make package).

set(CPACK_GENERATOR DEB)
set(CPACK_PACKAGE_CONTACT "the Tarvel developers <tarvel@localhost>")
set(CPACK_PACKAGE_DESCRIPTION_SUMMARY "Keeps, tags and finds images, videos and documents")
set(CPACK_DEBIAN_PACKAGE_SECTION graphics)
set(CPACK_DEBIAN_FILE_NAME tarvel.deb)
# The libraries are found by what the programs link with. The programs that they start, and the fonts and image loaders
# that they need, are those of scripts/install-dependencies.
set(CPACK_DEBIAN_PACKAGE_SHLIBDEPS ON)
set(CPACK_DEBIAN_PACKAGE_DEPENDS "ca-certificates, ffmpeg, miniupnpc, xdg-utils, fonts-dejavu-core, fonts-droid-fallback, fonts-noto-color-emoji, librsvg2-common")
set(CPACK_STRIP_FILES ON)
set(CPACK_INSTALL_DEFAULT_DIRECTORY_PERMISSIONS
    OWNER_READ OWNER_WRITE OWNER_EXECUTE GROUP_READ GROUP_EXECUTE WORLD_READ WORLD_EXECUTE)
include(CPack)
