import type { SizeMark } from '#daemon/terminals'

/** What a session that outlived the last run of the application has printed. */
export interface AdoptedOutput {
  /** the latest output */
  buffer: string
  sizes: readonly SizeMark[]
  /** how much of the buffer the pane's saved history holds; missing when that is older than the session */
  savedTo?: number
}

/** Terminals read no more than 32 numbers of a sequence. */
const FULL_SCREEN = /\x1b\[\?(?:\d+;){0,31}(?:1049|1047|47)(?:;\d+)*([hl])/g

/**
 * The output that must follow the saved history. `modes` are those at the end of the buffer. Histories hold no
 * full-screen program's screen: where one was shown at the time of the save, it is drawn again from its beginning.
 */
export function outputSinceSave({ buffer, sizes, savedTo = 0 }: AdoptedOutput, modes: string): AdoptedOutput {
  const switches = [...buffer.matchAll(FULL_SCREEN)]
  const before = switches.findLast(({ index }) => index < savedTo)
  const after = switches.find(({ index }) => index >= savedTo)
  const fullScreen = before ? before[1] === 'h' : after ? after[1] === 'l' : modes.includes('\x1b[?1049h')
  if (!fullScreen) return from(savedTo)
  return before ? from(before.index) : from(0, '\x1b[?1049h\x1b[H')

  function from(start: number, prefix = ''): AdoptedOutput {
    const moved = sizes.map((mark) => ({ ...mark, at: mark.at - start + prefix.length }))
    return { buffer: prefix + buffer.slice(start), sizes: moved }
  }
}
