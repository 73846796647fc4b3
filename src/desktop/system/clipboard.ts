import { serialQueue, settledWithin } from '#shared/base'
import type { Helper } from '../browser/helper.ts'
import type { Clipboard } from '../types.ts'
import { readHtml, readImage, readText, writeImage, writeText } from './clipboard.in-page.ts'

/** The program that holds the clipboard may never give it out. */
const READ_MS = 2_500
/** Then it is looked whether the program is at work: a long text takes its time. */
const SLOW_MS = 1_000

/**
 * `endWait` makes the browser give up the request on which it waits, unless that `isOver` or its answer is still coming, and
 * tells whether it did.
 */
export function createClipboard(
  helper: () => Promise<Helper>,
  endWait: (isOver: () => boolean) => Promise<boolean>,
): Clipboard {
  /** The browser answers one after another, and what makes it give one up would refuse those that wait behind it. */
  const reads = serialQueue()
  /** The end of the read that was given up last. */
  let ended: Promise<unknown> = Promise.resolve()

  const readNext = async <T>({ hold }: Helper, action: () => Promise<T>): Promise<T> => {
    await settledWithin(ended, READ_MS)
    let isOver = false
    const answer = hold(action).finally(() => {
      isOver = true
    })
    await settledWithin(answer, SLOW_MS)
    if (!isOver) {
      ended = Promise.allSettled([answer])
      const [isRefused] = await Promise.all([endWait(() => isOver), settledWithin(answer, READ_MS - SLOW_MS)])
      // What comes after a refusal may be a part of the text.
      if (isRefused || !isOver) throw new Error('no answer in time')
    }
    return (await answer)()
  }
  const read = async <T>(action: () => Promise<T>): Promise<T> => {
    try {
      // Opening it takes seconds on a busy machine, for which the program that holds the clipboard can't be blamed.
      const opened = await helper()
      return await reads.run(() => readNext(opened, action))
    } catch (cause) {
      throw new Error('программа, из которой скопировано, не отвечает. Скопируйте ещё раз.', { cause })
    }
  }

  return {
    readText: () => read(readText),
    writeText: async (text, html = '') => (await helper()).run(writeText, text, html),
    readHtml: () => read(readHtml),
    async readImage() {
      const base64 = await read(readImage)
      return base64 === undefined ? undefined : Buffer.from(base64, 'base64')
    },
    writeImage: async (png, text = '') => (await helper()).run(writeImage, Buffer.from(png).toString('base64'), text),
  }
}
