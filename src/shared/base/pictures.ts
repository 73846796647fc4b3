const MIME_BY_EXT = {
  png: 'image/png',
  jpg: 'image/jpeg',
  jpeg: 'image/jpeg',
  gif: 'image/gif',
  webp: 'image/webp',
  bmp: 'image/bmp',
  svg: 'image/svg+xml',
  avif: 'image/avif',
  ico: 'image/x-icon',
} as const

/** Extensions of the pictures that the application shows. */
export const IMAGE_EXTS: ReadonlySet<string> = new Set(Object.keys(MIME_BY_EXT))

/** The text after the last dot in lower case; the whole text when there is no dot. */
export const extensionOf = (path: string): string => path.slice(path.lastIndexOf('.') + 1).toLowerCase()

export const mimeFromExt = (ext: string): string => MIME_BY_EXT[ext as keyof typeof MIME_BY_EXT] ?? MIME_BY_EXT.png
