import { settledWithin, withDeadline } from '#shared/base'
import type { Helper } from '../browser/helper.ts'
import type { Clipboard } from '../types.ts'
import { readHtml, readImage, readText, writeImage, writeText } from './clipboard.in-page.ts'

/** The program that holds the clipboard may never give it out. */
const READ_MS = 2_500

/** `endWait` makes the browser give up the request on which it waits, and stops once that `isOver`. */
export function createClipboard(
  helper: () => Promise<Helper>,
  endWait: (isOver: () => boolean) => Promise<void>,
): Clipboard {
  /** A read that began before its end would be given up too. */
  let waitEnds: Promise<void> = Promise.resolve()

  const read = async <T>(action: () => Promise<T>): Promise<T> => {
    try {
      await settledWithin(waitEnds, READ_MS)
      let isOver = false
      const answer = (await helper()).run(action).finally(() => {
        isOver = true
      })
      return await withDeadline(answer, READ_MS, () => {
        waitEnds = endWait(() => isOver)
        throw new Error('no answer in time')
      })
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
