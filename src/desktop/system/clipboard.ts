import type { Helper } from '../browser/helper.ts'
import type { Clipboard } from '../types.ts'

export function createClipboard(helper: () => Promise<Helper>): Clipboard {
  return {
    readText: async () => (await helper()).run(() => navigator.clipboard.readText()),
    writeText: async (text) => (await helper()).run((value) => navigator.clipboard.writeText(value), text),

    async readImage() {
      const base64 = await (await helper()).run(async () => {
        for (const item of await navigator.clipboard.read()) {
          if (!item.types.includes('image/png')) continue
          const reader = new FileReader()
          reader.readAsDataURL(await item.getType('image/png'))
          await new Promise((done) => {
            reader.onload = done
          })
          return String(reader.result).split(',')[1]
        }
      })
      return base64 === undefined ? undefined : Buffer.from(base64, 'base64')
    },

    async writeImage(png) {
      await (await helper()).run(async (base64) => {
        const bytes = Uint8Array.from(atob(base64), (character) => character.charCodeAt(0))
        await navigator.clipboard.write([new ClipboardItem({ 'image/png': new Blob([bytes], { type: 'image/png' }) })])
      }, Buffer.from(png).toString('base64'))
    },
  }
}
