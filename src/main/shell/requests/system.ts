import type { Handlers } from '#bridge'
import type { AppPage } from '#desktop'
import { readImageData } from '#shared/platform'
import { extFromMime, saveImageFromUrl, saveTemp } from '../pictures.ts'
import type { Services } from '../services.ts'
import { record, text, wholeNumber } from './arguments.ts'

/** Opening things outside the application, the clipboard and pictures. */
export function systemRequests({ opener, clipboard }: Services) {
  return {
    'shell:openExternal': ([url]) => opener.openExternalSafe(text(url)),
    'shell:openPath': ([path]) => opener.openPath(text(path)),
    'shell:showItemInFolder': ([path]) => opener.showInFolder(text(path)),
    'shell:pathInfo': ([path]) => opener.pathInfo(text(path)),
    'shell:pathResolve': ([question]) => {
      const { text: written, cwd } = record(question)
      return opener.pathResolve(text(written), text(cwd))
    },
    'shell:openDoc': ([path]) => opener.openDoc(text(path)),

    'clipboard:read': () => clipboard.readText(),
    'clipboard:write': ([copied]) => clipboard.writeText(text(copied)),
    'clipboard:readImage': async () => {
      // Programs that copy formatted text put a picture of it beside the text.
      if ((await clipboard.readText()).trim()) return null
      const png = await clipboard.readImage()
      return png ? saveTemp(png, 'png') : null
    },

    'image:read': ([path, maxPx]) => readImageData(text(path), wholeNumber(maxPx)),
    'image:saveBytes': async ([bytes, mime]) =>
      bytes instanceof Uint8Array && bytes.length > 0 ? saveTemp(bytes, extFromMime(text(mime))) : null,
    'image:saveFromUrl': ([url]) => saveImageFromUrl(text(url)),
  } satisfies Handlers<AppPage>
}
