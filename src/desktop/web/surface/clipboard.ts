// The partition's browser has a clipboard of its own. It is filled for a paste, emptied afterwards, and whatever else
// turns up in it was copied by the page and goes to the system.

import { serialQueue } from '#shared/async'
import type { Clipboard } from '../../types.ts'
import type { EngineView, LivePage } from '../view.ts'

/** After the page has handled a gesture; its button may fetch what it copies first. */
const LOOKS_MS = [150, 1000, 5000]

export function bridgeClipboard(view: EngineView, system: Clipboard) {
  const turns = serialQueue()
  let looks: NodeJS.Timeout[] = []

  async function collect({ process }: LivePage) {
    const own = process.clipboard
    const text = await own.readText()
    if (!text) return
    await system.writeText(text)
    await own.writeText('')
  }

  return {
    /** The page may copy in answer to what the user has just done. */
    afterGesture() {
      for (const look of looks) clearTimeout(look)
      looks = LOOKS_MS.map((ms) =>
        setTimeout(() => view.withPage((page) => turns.run(() => collect(page))), ms).unref(),
      )
    },

    /** Runs `paste` while the browser's clipboard holds the system's. */
    lend: (page: LivePage, paste: () => Promise<unknown>) =>
      turns.run(async () => {
        await collect(page)
        const own = page.process.clipboard
        const text = await system.readText()
        const image = text ? undefined : await system.readImage()
        await (image ? own.writeImage(image) : own.writeText(text))
        await paste().finally(() => own.writeText(''))
      }),
  }
}
