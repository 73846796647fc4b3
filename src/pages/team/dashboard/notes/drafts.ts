// An edit is kept by the window until it is known to be on disk: it outlives a failed write and a closed window.

import { readKeptJson, writeKept } from '#pages/model/modes'
import { objectOrEmpty } from '#shared/base'

export interface Draft {
  text: string
  /** What the note read as when the edit began. */
  base: string
}

export function draftsOf(root: string) {
  const keyOf = (name: string) => `noteDraft:${root}/${name}` as const

  function read(name: string): Draft | undefined {
    const { text, base } = objectOrEmpty(readKeptJson(keyOf(name)))
    return typeof text === 'string' && typeof base === 'string' ? { text, base } : undefined
  }

  const drop = (name: string): boolean => writeKept(keyOf(name), null)

  return {
    read,
    drop,
    keep: (name: string, draft: Draft): boolean => writeKept(keyOf(name), JSON.stringify(draft)),
    /** This text is on disk; a newer one stays. */
    saved(name: string, text: string): void {
      if (read(name)?.text === text) drop(name)
    },
  }
}
