// An edit is kept by the window until it is known to be on disk: it outlives a failed write and a closed window.

import { ofApplication } from '#pages/kit/system'
import { objectOrEmpty } from '#shared/base'

export interface Draft {
  text: string
  /** What the note read as when the edit began. */
  base: string
}

export function draftsOf(root: string) {
  const keyOf = (name: string) => `yelto.noteDraft:${root}/${name}` as const

  function read(name: string): Draft | undefined {
    const { text, base } = objectOrEmpty(ofApplication.readJson(keyOf(name)))
    return typeof text === 'string' && typeof base === 'string' ? { text, base } : undefined
  }

  const drop = (name: string): boolean => ofApplication.write(keyOf(name), null)

  return {
    read,
    drop,
    keep: (name: string, draft: Draft): boolean => ofApplication.write(keyOf(name), JSON.stringify(draft)),
    /** This text is on disk; a newer one stays. */
    saved(name: string, text: string): void {
      if (read(name)?.text === text) drop(name)
    },
  }
}
