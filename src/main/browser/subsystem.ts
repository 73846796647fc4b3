import { existsSync } from 'node:fs'
import type { AppPage, DesktopWindow, Keychain } from '#desktop'
import { configuration, type Settings, yeltoPath } from '#main/platform'
import { claimWindowKeys, type Shell } from '#main/shell'
import type { Subsystem } from '#main/subsystem'
import type { AppHotkeys } from './keys.ts'
import { loginRequests } from './logins/requests.ts'
import type { BrowserTabManager } from './manager.ts'
import { activeTab, type BrowserPaneRecord } from './records.ts'
import { toolbarActionOf } from './toolbar-keys.ts'

const MAX_COMBOS = 300
const COMBO_LENGTH = 64
/** Tidying waits until the start is long over. */
const TRIM_AFTER_MS = 60_000

export interface BrowserDeps {
  settings: Settings
  keychain: Keychain
  shell: Pick<Shell, 'ui'>
  /** The ports on which the application's own services listen. */
  ownPorts(): readonly number[]
}

type PaneAction<Args extends unknown[]> = (
  manager: BrowserTabManager,
  pane: BrowserPaneRecord,
  ...args: Args
) => unknown

/** The browser panes. Nothing of them is loaded until a page asks; from then on all requests keep their order. */
export function createBrowser({ settings, keychain, shell, ownPorts }: BrowserDeps) {
  const hotkeys = new WeakMap<DesktopWindow, AppHotkeys>()
  let started: Promise<BrowserTabManager> | undefined

  function manager(): Promise<BrowserTabManager> {
    started ??= import('./start.ts').then(({ startBrowser }) =>
      startBrowser({
        desktop: shell.ui().desktop,
        settings,
        keychain,
        ownPorts,
        hotkeysOf: (window) => hotkeys.get(window),
      }),
    )
    return started
  }

  /** Nothing happens for a pane that is not there. */
  const inPane = <Answer>(paneId: string, act: (manager: BrowserTabManager, pane: BrowserPaneRecord) => Answer) =>
    started?.then((tabs) => {
      const pane = tabs.panes.get(paneId)
      return pane && act(tabs, pane)
    })
  const tell = (paneId: string, act: PaneAction<[]>) =>
    void inPane(paneId, act)?.catch((error) => console.error('[browser]', error))
  /** After the command, the keyboard goes to the web page. */
  const tellAndFocus = (paneId: string, sender: AppPage, act: PaneAction<[]>) =>
    tell(paneId, (tabs, pane) => {
      act(tabs, pane)
      tabs.focusPage(pane, sender.window)
    })

  function followToolbar(paneId: string, page: AppPage) {
    claimWindowKeys(page.window, (key) => {
      const action = paneId ? toolbarActionOf(key) : undefined
      if (!action || key.repeat) return action !== undefined
      if (action === 'fullscreen') page.send('browser:fullscreenToggle', { paneId })
      else if (action === 'devtools') tell(paneId, ({ commands }, pane) => commands.toggleDevTools(activeTab(pane)))
      else tell(paneId, ({ commands }, pane) => commands.reload(pane, action === 'reload-hard'))
      return true
    })
  }

  async function trimCaches() {
    if (!existsSync(yeltoPath('browser-profiles.json'))) return
    await (await import('./start.ts')).trimIdlePartitionCaches(await manager())
  }

  return {
    requests: {
      'browser:attach': ({ paneId, ...saved }, page) =>
        void manager()
          .then((tabs) => tabs.attach(page, paneId, saved))
          .catch((error) => console.error('[browser] attach не удался:', error)),
      'browser:detach': (paneId, page) => tell(paneId, (tabs, pane) => tabs.detach(page, pane)),
      'browser:closePane': (paneId) => tell(paneId, (tabs, pane) => tabs.closePane(pane)),
      'browser:setBounds': ({ paneId, rect }, page) =>
        tell(paneId, (tabs, pane) => rect && tabs.setBounds(page, pane, rect)),
      'browser:setVisible': ({ paneId, visible }, page) =>
        tell(paneId, (tabs, pane) => tabs.setVisible(page, pane, visible)),
      'browser:hideAll': (page) => void started?.then((tabs) => tabs.hideAllForWindow(page.window)),
      'browser:preview': async (paneId, page) =>
        (await inPane(paneId, (tabs, pane) => tabs.preview(page, pane))) ?? null,

      'browser:navigate': ({ paneId, url }, page) =>
        tellAndFocus(paneId, page, ({ commands }, pane) => commands.navigate(pane, url)),
      'browser:back': (paneId, page) => tellAndFocus(paneId, page, (_, pane) => activeTab(pane).view?.goBack()),
      'browser:forward': (paneId, page) => tellAndFocus(paneId, page, (_, pane) => activeTab(pane).view?.goForward()),
      'browser:reload': (paneId, page) =>
        tellAndFocus(paneId, page, ({ commands }, pane) => commands.reload(pane, false)),
      'browser:focusPage': (paneId, page) => tellAndFocus(paneId, page, () => {}),
      'browser:stop': (paneId) => tell(paneId, (_, pane) => activeTab(pane).view?.stop()),
      'browser:zoom': ({ paneId, action }) =>
        tell(paneId, ({ commands }, pane) => action && commands.zoom(pane, action)),
      'browser:find': ({ paneId, text, ...how }) =>
        tell(paneId, ({ commands }, pane) => commands.find(pane, text, how)),
      'browser:stopFind': ({ paneId, keep }) => tell(paneId, ({ commands }, pane) => commands.stopFind(pane, keep)),
      'browser:openDevTools': (paneId) =>
        tell(paneId, ({ commands }, pane) => commands.toggleDevTools(activeTab(pane))),
      'browser:openExternal': (paneId) =>
        tell(paneId, ({ commands }, pane) => commands.openExternal(activeTab(pane).url)),

      'browser:openTab': ({ paneId, url }) => tell(paneId, ({ tabs }, pane) => tabs.openTab(pane, url)),
      'browser:closeTab': ({ paneId, tabId }) => tell(paneId, ({ tabs }, pane) => tabs.closeTab(pane, tabId)),
      'browser:activateTab': ({ paneId, tabId }, page) =>
        tellAndFocus(paneId, page, ({ tabs }, pane) => tabs.activateTab(pane, tabId)),

      'browser:authSubmit': ({ paneId, ...answer }) =>
        tell(paneId, ({ logins }, pane) => logins.answerAuth(pane, answer)),
      'browser:authCancel': (paneId) => tell(paneId, (_, pane) => activeTab(pane).auth?.answer()),

      ...loginRequests(manager),

      'browser:chromeFocus': followToolbar,
      'browser:setAppHotkeys'(combos, ptt, { window }) {
        const sound = combos.filter((combo) => combo && combo.length <= COMBO_LENGTH).slice(0, MAX_COMBOS)
        hotkeys.set(window, { combos: new Set(sound), ptt: ptt.length <= COMBO_LENGTH ? ptt : '' })
      },

      'browser:profilesList': async () => (await manager()).deps.profiles.list(),
      'browser:profilesCreate': async (name) => (await manager()).deps.profiles.createProfile(name),
      'browser:profilesRename': async (id, name) => (await manager()).deps.profiles.renameProfile(id, name),
      'browser:profilesSetDefault': async (id) => (await manager()).deps.profiles.setDefaultProfile(id),
      'browser:profilesDelete': async (id) => (await manager()).deleteProfile(id),
      'browser:clearCaches': async (id) => (await manager()).clearProfileCaches(id),
      async 'browser:setPaneProfile'(paneId, profileId) {
        await inPane(paneId, (tabs, pane) => tabs.setPaneProfile(pane, profileId))
        return true
      },
    },
    start: [
      {
        name: 'browser-caches',
        needs: ['window'],
        run: () =>
          configuration.smoke ||
          setTimeout(() => trimCaches().catch((error) => console.error('[browser]', error)), TRIM_AFTER_MS).unref(),
      },
    ],
    quit: { saves: [{ name: 'browser', run: () => started?.then((tabs) => tabs.dispose()) }] },
  } satisfies Subsystem
}
