import { withDeadline } from '#shared/base'
import type { Helper } from '../browser/helper.ts'
import type { Clipboard } from '../types.ts'
import { readHtml, readImage, readText, writeImage, writeText } from './clipboard.in-page.ts'

/** The program that holds the clipboard may never give it out. */
const READ_MS = 2_500

/** `endWait` makes the browser give up the request on which it waits. */
export function createClipboard(helper: () => Promise<Helper>, endWait: () => void): Clipboard {
  const read = async <T>(action: () => Promise<T>): Promise<T> => {
    try {
      return await withDeadline((await helper()).run(action), READ_MS, () => {
        endWait()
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
