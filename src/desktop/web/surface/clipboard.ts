// The partition's browser has a clipboard of its own. It is filled for a paste and emptied afterwards. What turns up in it
// after something that the human did was copied for him and goes to the system. All else comes from tabs in which agents
// work, and never reaches him.

import { setTimeout as pause } from 'node:timers/promises'
import { serialQueue, settledWithin } from '#shared/base'
import type { Clipboard } from '../../types.ts'
import type { EngineView, LivePage } from '../view.ts'

/** After the page has handled a gesture; its button may fetch what it copies first. */
const LOOKS_MS = [150, 1000, 5000]
/** Somewhat longer than until the last look. */
const LOOKED_AT_MS = 6000
/** Emptied any later, the clipboard would lose what the page copies in answer to the press. So the press waits, but no longer. */
const EMPTY_MS = 5000

/** A page copies at once what a key or click asks it for, or has to fetch it first. */
const COPIED_MS = LOOKS_MS[0]!
/** Somebody who holds a key down must not hold up others for ever. */
const MOST_PAUSES = 5

/** Until when each browser's clipboard may hold something for the human: he may go on in another of its pages. */
const lookedAtUntil = new WeakMap<Clipboard, number>()
const lookedAtFor = (own: Clipboard) => (lookedAtUntil.get(own) ?? 0) - performance.now()
const isLookedAt = (own: Clipboard) => lookedAtFor(own) > 0
const expectCopies = (own: Clipboard) => lookedAtUntil.set(own, performance.now() + LOOKED_AT_MS)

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

  /** Whether the clipboard holds something for the human is known now, even if a busy engine is slow to tell what. */
  async function collect({ process: { clipboard: own } }: LivePage, isHis = isLookedAt(own)) {
    if (isHis && (await transfer(own, system))) await own.writeText('')
  }

  return {
    /** What agents have copied goes before the page can answer the human. */
    beforeGesture: async () => {
      const own = (await view.page()).process.clipboard
      const isNew = !isLookedAt(own)
      expectCopies(own)
      if (isNew)
        await settledWithin(
          turns.run(() => own.writeText('')),
          EMPTY_MS,
        )
    },

    /** The page may copy in answer to what the user has just done. */
    afterGesture() {
      view.withPage(({ process }) => expectCopies(process.clipboard))
      for (const look of looks) clearTimeout(look)
      looks = LOOKS_MS.map((ms) =>
        setTimeout(
          () =>
            view.withPage((page) => {
              const isHis = isLookedAt(page.process.clipboard)
              return turns.run(() => collect(page, isHis))
            }),
          ms,
        ).unref(),
      )
    },

    /** What the human has just copied goes to the system before another acts; what is copied then is not for him. */
    async beforeOther() {
      const page = await view.page()
      const own = page.process.clipboard
      const isPressed = () => lookedAtFor(own) > LOOKED_AT_MS - COPIED_MS
      for (let pauses = 0; isPressed() && pauses < MOST_PAUSES; pauses++) await pause(COPIED_MS)
      if (!isLookedAt(own)) return
      const settled = turns.run(() => collect(page, true))
      lookedAtUntil.delete(own)
      await settledWithin(settled, EMPTY_MS)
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
