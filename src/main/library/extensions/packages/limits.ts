/** The version of the interface that extensions are offered. */
export const EXTENSION_API_VERSION = '2.0.0'
export const SUPPORTED_API_VERSIONS = ['1.0.0', EXTENSION_API_VERSION]

/** Of a package file, and of all its files together. */
export const MAX_PACKAGE_BYTES = 32 * 1024 * 1024
