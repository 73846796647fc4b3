import { platformId } from '#pages/kit/system'
import { IMAGE_EXTS, words } from '#shared/base'

const endsIn = (extensions: Iterable<string>): ((path: string) => boolean) => {
  const end = new RegExp(`\\.(?:${[...extensions].join('|')})$`, 'i')
  return (path) => end.test(path.trim())
}

export const isImagePath = endsIn(IMAGE_EXTS)

/** More than the viewer shows: the rest opens in the system's own program. */
export const isMediaPath = endsIn(words('mp4 m4v mov webm mkv avi wmv mp3 m4a wav ogg oga flac aac opus'))

/** Pages that one opens to use them, and not to read their source. */
export const isPagePath = endsIn(words('html htm'))

/** Files that a browser pane can show. */
export const isBrowserViewable = endsIn(words('html htm pdf svg png jpg jpeg gif webp avif txt log json xml'))

export type ViewerKind = 'image' | 'video' | 'audio' | 'pdf'

const VIEWER_EXT: Readonly<Record<ViewerKind, ReadonlySet<string>>> = {
  image: IMAGE_EXTS,
  video: new Set(['mp4', 'm4v', 'mov', 'webm', 'mkv', 'ogv']),
  audio: new Set(['mp3', 'm4a', 'wav', 'ogg', 'oga', 'flac', 'aac', 'opus']),
  pdf: new Set(['pdf']),
}

/** How the built-in viewer shows a file; nothing when it doesn't. */
export function viewerKind(path: string): ViewerKind | undefined {
  const extension = /\.([a-z\d]{2,5})$/i.exec(path.trim())?.[1]?.toLowerCase() ?? ''
  return (Object.keys(VIEWER_EXT) as ViewerKind[]).find((kind) => VIEWER_EXT[kind].has(extension))
}

function encodePath(path: string): string {
  const slashes = path.replaceAll('\\', '/').replace(/^(?=[a-z]:)/i, '/')
  return slashes.split('/').map(encodeURIComponent).join('/').replace(/%3A/gi, ':')
}

/** The address of a file, for an absolute path of any system. */
export const pathToFileUrl = (path: string): string => `file://${encodePath(path)}`

/** Two paths with one key are one file. */
export function fileKey(path: string): string {
  const unified = path.replaceAll('\\', '/')
  return platformId() === 'linux' ? unified : unified.toLowerCase()
}
