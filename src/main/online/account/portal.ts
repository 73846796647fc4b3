// The account's cabinet on the maker's site, signed in by a ticket. What the site stores ends with its window.

import { randomUUID } from 'node:crypto'
import {
  type DesktopWindow,
  type Dialogs,
  downloadsFolder,
  type PartitionRules,
  type ViewHandlers,
  type WebHost,
  type WebView,
} from '#desktop'

const PREFIX = 'portal-'
const PATH = /^\/[\w/.?=&-]*$/
const SIZE = { width: 850, height: 840, least: { width: 380, height: 580 }, backgroundColor: '#111215' }
const LOAD_MS = 30_000
const NOT_OPENED = 'Не удалось открыть личный кабинет. Проверьте интернет-соединение и попробуйте ещё раз.'

export interface PortalDeps {
  web(): Promise<WebHost>
  dialogs(): Pick<Dialogs, 'message' | 'saveFile'>
  /** Empty when the build names none. */
  site: string
  createPortalTicket(): Promise<string>
  rules: Pick<PartitionRules, 'blockedPorts' | 'wayOut'>
}

interface Portal {
  view: WebView
  window: DesktopWindow
}

/** Resolves when the page has come, rejects when it cannot. */
function loaded(view: WebView, start: () => void): Promise<void> {
  return new Promise((resolve, reject) => {
    const end = (finish: () => void) => () => {
      for (const stop of [...watched, () => clearTimeout(timer)]) stop()
      finish()
    }
    const arrive = end(resolve)
    const fail = end(() => reject(new Error(NOT_OPENED)))
    const timer = setTimeout(fail, LOAD_MS)
    const watched = [
      // The blank page before the first one stops loading too.
      view.on('loadStop', () => /^https?:/.test(view.url()) && arrive()),
      view.on('loadFailed', fail),
      view.on('crashed', fail),
      view.on('closed', fail),
    ]
    start()
  })
}

export function createAccountPortal({ web, dialogs, site, createPortalTicket, rules }: PortalDeps) {
  const closeHooks = new Set<() => void>()
  let portal: Portal | undefined
  let opening: Promise<void> | undefined

  const isSecure = (url: string) =>
    URL.canParse(url) && (new URL(url).protocol === 'https:' || new URL(url).origin === new URL(site).origin)

  const partitionRules: PartitionRules = {
    ...rules,
    identity: ({ userAgent, version }) => ({
      userAgent,
      acceptLanguage: 'ru-RU,ru',
      brands: [{ brand: 'Chromium', version: version.split('.')[0] ?? '' }],
      platform: { win32: 'Windows', darwin: 'macOS' }[process.platform as string] ?? 'Linux',
    }),
    allowsRequest: ({ url, type }) => !type.endsWith('Frame') || isSecure(url) || /^(?:about|data|blob):/.test(url),
    scripts: [],
  }

  const handlers: ViewHandlers = {
    windowOpen: ({ url }) => void (isSecure(url) && portal?.view.load(url)),
    async download({ name, done }) {
      void done.then((outcome) => {
        if (outcome !== 'interrupted' && outcome !== 'unsaved') return
        const message = `Не удалось скачать «${name}». Попробуйте ещё раз.`
        void dialogs().message({ type: 'error', title: 'YeltoCode', message, buttons: ['ОК'] }, portal?.window)
      })
      return dialogs().saveFile({ title: 'Сохранить файл', folder: await downloadsFolder(), name }, portal?.window)
    },
    login: async () => undefined,
    async dialog({ type, message }, signal) {
      if (type === 'beforeunload') return { accept: true }
      if (!portal || type === 'prompt') return { accept: false }
      const buttons = type === 'alert' ? ['ОК'] : ['ОК', 'Отмена']
      const box = { type: 'question', title: 'YeltoCode', message, buttons, signal } as const
      return { accept: (await dialogs().message(box, portal.window)) === 0 }
    },
  }

  function onClosed(host: WebHost, name: string, view: WebView) {
    if (portal?.view === view) portal = undefined
    host
      .partition(name, partitionRules)
      .erase({ keepFolder: false })
      .catch((error) => console.error('[account]', error))
    const hooks = [...closeHooks]
    closeHooks.clear()
    for (const hook of hooks) {
      try {
        hook()
      } catch {} // the next one still has to run
    }
  }

  async function open(over: DesktopWindow | undefined, target: string | undefined) {
    const ticket = await createPortalTicket()
    const host = await web()
    // A crash may have left the storage of an earlier window.
    for (const { name } of await host.stored())
      if (name.startsWith(PREFIX)) await host.partition(name, partitionRules).erase({ keepFolder: false })
    const name = `${PREFIX}${randomUUID()}`
    const view = host.partition(name, partitionRules).createView(handlers)
    const title = target?.includes('/router') ? 'Yelto Router — YeltoCode' : 'Личный кабинет — YeltoCode'
    portal = { view, window: host.openWindow(view, { ...SIZE, title, over }) }
    view.on('closed', () => onClosed(host, name, view))
    try {
      await loaded(view, () => view.post(`${site}/desktop-session.php`, { ticket }))
      if (target) await loaded(view, () => view.load(target))
    } catch (error) {
      view.close()
      throw error
    }
  }

  return {
    async openAccountPortal(over?: DesktopWindow, path = '', onClose?: () => void): Promise<void> {
      if (!site) throw new Error('Личный кабинет не настроен: в этой сборке нет адреса сайта')
      const target = PATH.test(path) ? site + path : undefined
      if (onClose) closeHooks.add(onClose)
      if (!opening && !portal) {
        opening = open(over, target).finally(() => {
          opening = undefined
          if (!portal) closeHooks.clear()
        })
        return opening
      }
      await opening
      if (target) portal?.view.load(target)
      portal?.window.show()
      portal?.window.focus()
    },
    closeAccountPortal: () => portal?.view.close(),
  }
}
