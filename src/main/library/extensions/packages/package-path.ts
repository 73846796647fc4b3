const PATH_LENGTH = 240
const FORBIDDEN = /[\\:?#\x00-\x1f]/
/** Windows takes these for devices, in whichever folder and with any ending. */
const DEVICE = /^(?:con|prn|aux|nul|(?:com|lpt)\d)(?:\..*)?$/i

/** "." and ".." end in a dot; Windows drops dots and spaces there, which would make two names one. */
const isName = (segment: string) => /[^. ]$/.test(segment) && !DEVICE.test(segment)

/** Answers the path if it means the same file inside a package on every system, and fails otherwise. */
export function packagePath(path: string): string {
  if (path.length > PATH_LENGTH || FORBIDDEN.test(path) || !path.split('/').every(isName)) {
    throw new Error('Недопустимый путь пакета')
  }
  return path
}
