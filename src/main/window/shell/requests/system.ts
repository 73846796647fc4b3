import type { Handlers } from '#bridge'
import type { AppPage } from '#desktop'
import { readImageData } from '#shared/platform'
import { extFromMime, saveImageFromUrl, savePasted } from '../pictures.ts'
import type { Ui } from '../ui.ts'

/** Opening things outside the application, the clipboard and pictures. */
export function systemRequests(ui: () => Ui) {
  return {
    'shell:openExternal': (url) => ui().opener.openExternalSafe(url),
    'shell:openPath': (path) => ui().opener.openPath(path),
    'shell:showItemInFolder': (path) => ui().opener.showInFolder(path),
    'shell:pathInfo': (path) => ui().opener.pathInfo(path),
    'shell:pathResolve': ({ text, cwd, toOpen }) => ui().opener.pathResolve(text, cwd, toOpen),
    'shell:openDoc': (path) => ui().opener.openDoc(path),

    'clipboard:read': () => ui().desktop.clipboard.readText(),
    'clipboard:write': (copied) => ui().desktop.clipboard.writeText(copied),
    'clipboard:readImage': async () => {
      // Programs that copy formatted text put a picture of it beside the text.
      if ((await ui().desktop.clipboard.readText()).trim()) return null
      const png = await ui().desktop.clipboard.readImage()
      return png ? savePasted(png, 'png') : null
    },

    'image:read': (path, maxPx) => readImageData(path, maxPx),
    'image:saveBytes': async (bytes, mime) => (bytes.length > 0 ? savePasted(bytes, extFromMime(mime)) : null),
    'image:saveFromUrl': (url) => saveImageFromUrl(url),
  } satisfies Handlers<AppPage>
}
