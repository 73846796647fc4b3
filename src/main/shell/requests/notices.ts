import type { Handlers } from '#bridge'
import type { AppPage } from '#desktop'
import type { Services } from '../services.ts'
import { flag, numberOr, record, text, trimmed } from './arguments.ts'

const MAX_ADDRESS = 2048

/** What the cards of the notice window can do. */
export function noticeRequests({ notices, windows, pages, replyToAgent }: Services) {
  const raiseMain = (): ReturnType<typeof windows.main> => {
    const main = windows.main()
    if (!main || main.isDestroyed()) return
    if (main.isMinimized()) main.restore()
    return main
  }

  return {
    'notify:show': ([notice]) => notices.showFinishNotice(record(notice)),
    'notify:resize': ([height, width]) => notices.resizeNotify(numberOr(height, 0), numberOr(width, 0)),
    'notify:interactive': ([on]) => notices.setNotifyInteractive(flag(on)),
    'notify:reply': ([reply]) => {
      const { paneId, text: typed } = record(reply)
      if (text(paneId) && trimmed(typed)) replyToAgent(text(paneId), text(typed))
    },
    'notify:activate': ([paneId]) => {
      raiseMain()?.show()
      pages.broadcast('notify:goto', text(paneId))
    },
    'notify:link': ([link]) => {
      const { paneId, url } = record(link)
      const address = trimmed(url)
      if (!address || address.length > MAX_ADDRESS) return
      raiseMain()?.showInactive()
      pages.broadcast('link:open', { paneId: text(paneId), url: address })
    },
  } satisfies Handlers<AppPage>
}
