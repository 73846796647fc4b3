// The partition's browser has a clipboard of its own. It is filled for a paste, emptied afterwards, and whatever else
// turns up in it was copied by the page and goes to the system.

import { serialQueue } from '#shared/base'
import type { Clipboard } from '../../types.ts'
import type { EngineView, LivePage } from '../view.ts'

/** After the page has handled a gesture; its button may fetch what it copies first. */
const LOOKS_MS = [150, 1000, 5000]

/** Text with its formatting, or else an image. Answers whether there was either. */
async function transfer(from: Clipboard, to: Clipboard): Promise<boolean> {
  const text = await from.readText()
  const image = text ? undefined : await from.readImage()
  // The plain text is enough when its formatting can't be had.
  if (text) await to.writeText(text, await from.readHtml().catch(() => ''))
  if (image) await to.writeImage(image)
  return text !== '' || image !== undefined
}

export function bridgeClipboard(view: EngineView, system: Clipboard) {
  const turns = serialQueue()
  let looks: NodeJS.Timeout[] = []

  async function collect({ process }: LivePage) {
    const own = process.clipboard
    if (await transfer(own, system)) await own.writeText('')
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
        if (!(await transfer(system, own))) await own.writeText('')
        await paste().finally(() => own.writeText(''))
      }),
  }
}
