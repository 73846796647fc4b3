import type { Settings } from '#main/base/platform'
import { lazy, type Subsystem } from '#main/base/subsystem'
import type { PaneHands } from '#main/programs/pane-hands'
import type { ChatService } from '#main/team/chat-service'
import type { Shell } from '#main/window/shell'
import type { FinishNotice, NoticeTarget } from '#shared/programs/notices'
import { notifyChat } from './chat-notice.ts'
import { replyToAgent } from './notice-reply.ts'
import { createNoticeWindow } from './notice-window.ts'

const MAX_ADDRESS = 2048

export interface NoticesDeps {
  settings: Settings
  shell: Pick<Shell, 'ui' | 'isOpen' | 'broadcast'>
  paneHands: Pick<PaneHands, 'submit'>
  threads: Pick<ChatService, 'on'>
}

/** The cards in the corner of the screen, and what can be done in them. */
export function createNotices({ settings, shell, paneHands, threads }: NoticesDeps) {
  const notices = lazy(() => {
    const { desktop, pages, windows } = shell.ui()
    const doNotDisturb = () => settings.current().notifyDnd
    return createNoticeWindow({ host: desktop.windows, displays: desktop.displays, pages, windows, doNotDisturb })
  })

  const restoredMain = () => {
    const main = shell.ui().windows.main()
    if (!main || main.isDestroyed()) return
    if (main.isMinimized()) main.restore()
    return main
  }

  function openChat(target: NoticeTarget) {
    const main = restoredMain()
    main?.show()
    main?.focus()
    shell.broadcast('notify:gotoTarget', target)
  }

  threads.on('attention', (item, chat) => {
    const { windows, notifications } = shell.ui().desktop
    notifyChat(item, chat, {
      settings: settings.current(),
      isInFront: windows.focused() !== undefined,
      notifications,
      showCard: notices().showFinishNotice,
      open: openChat,
    })
  })

  const showNotice = (notice: FinishNotice) => notices().showFinishNotice(notice)

  const subsystem = {
    requests: {
      'notify:show': showNotice,
      'notify:resize': (height, width) => notices().resizeNotify(height, width),
      'notify:interactive': (on) => notices().setNotifyInteractive(on),
      async 'notify:reply'({ paneId, text }) {
        if (!paneId || !text.trim()) return
        await replyToAgent({ paneHands, notices: notices() }, paneId, text)
      },
      'notify:activate'(paneId, target?) {
        if (target) return openChat(target)
        restoredMain()?.show()
        shell.broadcast('notify:goto', paneId)
      },
      'notify:link'({ paneId, url }) {
        if (!url || url.length > MAX_ADDRESS) return
        restoredMain()?.showInactive()
        shell.broadcast('link:open', { paneId, url })
      },
    },
    quit: { kills: [{ name: 'notify', run: () => shell.isOpen() && notices().closeNotify() }] },
  } satisfies Subsystem
  return { ...subsystem, showNotice }
}

export type Notices = ReturnType<typeof createNotices>
