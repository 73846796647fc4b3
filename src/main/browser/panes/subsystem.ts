import { existsSync } from 'node:fs'
import type { AppPage, DesktopWindow, PartitionRules } from '#desktop'
import { configuration, type Settings, yeltoPath } from '#main/base/platform'
import type { Life, Subsystem } from '#main/base/subsystem'
import type { Harness } from '#main/programs/harness'
import type { Terminals } from '#main/programs/terminals'
import type { ProfileData } from '#main/window/profile-data'
import { claimWindowKeys, type Shell } from '#main/window/shell'
import { createEvents } from '#shared/base'
import type { LoadedState } from '#shared/window/state'
import { createBrowserPanes } from './agents/browser-pane.ts'
import { createCompanionPages } from './agents/companion.ts'
import { createHumanCalls } from './agents/human-calls.ts'
import type { AgentTabs } from './agents/types.ts'
import type { AppHotkeys } from './keys.ts'
import { loginRequests } from './logins/requests.ts'
import type { BrowserTabManager } from './manager.ts'
import { focusPage } from './placing.ts'
import { activeTab, type BrowserPaneRecord } from './records.ts'
import { toolbarActionOf } from './toolbar-keys.ts'

const MAX_COMBOS = 300
const COMBO_LENGTH = 64
/** By then the removed pane's program has ended, and its tabs are closed. */
const PURGE_AFTER_MS = 8000

export interface BrowserDeps {
  settings: Settings
  stored: Pick<ProfileData, 'on' | 'keychain' | 'keepBrowserTabs'>
  terminals: Pick<Terminals, 'on'>
  attention: Pick<Harness['attention'], 'attentionPush' | 'attentionDropWaiting'>
  shell: Pick<Shell, 'ui' | 'broadcast' | 'inPage'>
  quitting: Life['quitting']
  /** The ports on which the application's own services listen. */
  ownPorts(): readonly number[]
}

interface BrowserEvents {
  /** The human takes the pane from the agents; what works there on its own account ends. */
  takenOver: [paneId: string]
}

type PaneAction<Args extends unknown[]> = (
  manager: BrowserTabManager,
  pane: BrowserPaneRecord,
  ...args: Args
) => unknown

/** The browser panes. Nothing of them is loaded until a page asks; from then on all requests keep their order. */
export function createBrowser({ settings, stored, terminals, attention, shell, quitting, ownPorts }: BrowserDeps) {
  const hotkeys = new WeakMap<DesktopWindow, AppHotkeys>()
  const events = createEvents<BrowserEvents>('browser')
  const callHuman = createHumanCalls(shell, attention)
  let started: Promise<BrowserTabManager> | undefined
  let running: BrowserTabManager | undefined
  let saved: LoadedState | undefined

  function manager(): Promise<BrowserTabManager> {
    started ??= import('./start.ts').then(async ({ startBrowser }) => {
      running = await startBrowser({
        desktop: shell.ui().desktop,
        opener: shell.ui().opener,
        settings,
        keychain: stored.keychain,
        ownPorts,
        hotkeysOf: (window) => hotkeys.get(window),
        callHuman,
        announcePick: (paneId, pick) => shell.broadcast('browser:picked', { paneId, pick }),
      })
      return running
    })
    return started
  }

  /** Nothing happens for a pane that is not there. */
  const inPane = <Answer>(paneId: string, act: (manager: BrowserTabManager, pane: BrowserPaneRecord) => Answer) =>
    started?.then((tabs) => {
      const pane = tabs.paneOf(paneId)
      return pane && act(tabs, pane)
    })
  const tell = (paneId: string, act: PaneAction<[]>) =>
    void inPane(paneId, act)?.catch((error) => console.error('[browser]', error))
  /** After the command, the keyboard goes to the web page. */
  const tellAndFocus = (paneId: string, sender: AppPage, act: PaneAction<[]>) =>
    tell(paneId, (tabs, pane) => {
      act(tabs, pane)
      focusPage(pane, sender.window)
    })

  function followToolbar(paneId: string, page: AppPage) {
    void started?.then((tabs) => tabs.useBars(page.window, paneId))
    claimWindowKeys(page.window, (key) => {
      const action = paneId ? toolbarActionOf(key) : undefined
      if (!action || key.repeat) return action !== undefined
      if (action === 'fullscreen') page.send('browser:fullscreenToggle', { paneId })
      else if (action === 'devtools') tell(paneId, ({ commands }, pane) => commands.toggleDevTools(pane))
      else tell(paneId, ({ commands }, pane) => commands.reload(pane, action === 'reload-hard'))
      return true
    })
  }

  async function tidyStorages() {
    if (!existsSync(yeltoPath('browser-profiles.json'))) return
    const { upkeep } = await manager()
    if (saved) await upkeep.sweepOrphanIsoPartitions(saved)
    await upkeep.trimIdlePartitionCaches()
  }

  for (const event of ['workspacesLoaded', 'workspacesSaved'] as const) {
    stored.on(event, (state) => {
      saved = state
    })
  }
  terminals.on('exited', ({ paneId }) => void started?.then(({ agents }) => agents.owners.releaseAgentTabs(paneId)))
  // What a run without a browser leaves, the upkeep removes.
  terminals.on('removed', (paneId) => {
    if (started)
      setTimeout(async () => {
        const tabs = await started
        if (tabs && !quitting()) await tabs.upkeep.purgeIsoPartition(paneId)
      }, PURGE_AFTER_MS).unref()
  })

  const subsystem = {
    requests: {
      'browser:attach'({ paneId, ...saved }, page) {
        if (!paneId) return
        manager()
          .then((tabs) => tabs.attach(page, paneId, saved))
          .catch((error) => console.error('[browser] attach не удался:', error))
      },
      'browser:detach': (paneId, page) => tell(paneId, (tabs, pane) => tabs.detach(page, pane)),
      'browser:mayLeavePages': async (paneId, byAgent, { window }) =>
        (await inPane(paneId, ({ tabs }, pane) => tabs.mayLeavePages(window, [pane], byAgent))) ?? true,
      'browser:closePane': (paneId) => tell(paneId, (tabs, pane) => tabs.closePane(pane)),
      'browser:setBounds': ({ paneId, rect }, page) =>
        tell(paneId, (tabs, pane) => rect && tabs.setBounds(page, pane, rect)),
      'browser:setVisible': ({ paneId, visible }, page) =>
        tell(paneId, (tabs, pane) => tabs.setVisible(page, pane, visible)),
      'browser:hideAll': (page) => void started?.then((tabs) => tabs.hideAllForWindow(page.window)),
      'browser:preview': async (paneId, page) =>
        (await inPane(paneId, (tabs, pane) => tabs.preview(page, pane))) ?? null,

      'browser:navigate': ({ paneId, url, focus }, page) => {
        const navigate: PaneAction<[]> = ({ commands }, pane) => commands.navigate(pane, url)
        if (focus) tellAndFocus(paneId, page, navigate)
        else tell(paneId, navigate)
      },
      'browser:back': (paneId, page) => tellAndFocus(paneId, page, ({ commands }, pane) => commands.go(pane, 'goBack')),
      'browser:forward': (paneId, page) =>
        tellAndFocus(paneId, page, ({ commands }, pane) => commands.go(pane, 'goForward')),
      'browser:reload': (paneId, page) =>
        tellAndFocus(paneId, page, ({ commands }, pane) => commands.reload(pane, false)),
      'browser:focusPage': (paneId, page) => tellAndFocus(paneId, page, () => {}),
      'browser:stop': (paneId) => tell(paneId, (_, pane) => activeTab(pane).view?.stop()),
      'browser:zoom': ({ paneId, action }) =>
        tell(paneId, ({ commands }, pane) => action && commands.zoom(pane, action)),
      'browser:find': ({ paneId, text, ...how }) =>
        tell(paneId, ({ commands }, pane) => commands.find(pane, text, how)),
      'browser:stopFind': ({ paneId, keep }) => tell(paneId, ({ commands }, pane) => commands.stopFind(pane, keep)),
      'browser:openDevTools': (paneId) => tell(paneId, ({ commands }, pane) => commands.toggleDevTools(pane)),
      'browser:openExternal': (paneId) =>
        tell(paneId, ({ commands }, pane) => commands.openExternal(activeTab(pane).url)),

      'browser:openTab': ({ paneId, url, background, once }) =>
        tell(paneId, ({ tabs }, pane) =>
          background && url ? tabs.offerPage(pane, url) : tabs.openTab(pane, url, { once }),
        ),
      'browser:closeTab': ({ paneId, tabId }, { window }) =>
        tell(paneId, ({ tabs }, pane) => tabs.leaveTab(pane, tabId, window)),
      'browser:activateTab': ({ paneId, tabId }, page) =>
        tellAndFocus(paneId, page, ({ tabs }, pane) => tabs.activateTab(pane, tabId)),

      'browser:pick': (paneId) => tell(paneId, ({ agents }, pane) => agents.picks.startPick(pane)),
      'browser:pickCancel': (paneId) => tell(paneId, ({ agents }, pane) => agents.picks.cancelPick(pane)),
      'browser:pickClear': ({ paneId, id }) => tell(paneId, ({ agents }, pane) => agents.picks.clearPicks(pane, id)),
      'browser:pickFlash': ({ paneId, id }) => tell(paneId, ({ agents }, pane) => agents.picks.flashPick(pane, id)),
      async 'browser:takeOver'(paneId) {
        events.emit('takenOver', paneId)
        return (await inPane(paneId, ({ agents }) => agents.forTools.takeOver(paneId))) ?? false
      },
      'browser:resolveHuman': async (paneId) =>
        (await inPane(paneId, ({ agents }, pane) => agents.help.resolveHuman(pane))) ?? false,

      'browser:authSubmit': ({ paneId, id, ...answer }) =>
        tell(paneId, ({ logins }, pane) => logins.answerAuth(pane, id, answer)),
      'browser:authCancel': (paneId, id) => tell(paneId, ({ logins }, pane) => logins.answerAuth(pane, id)),

      'browser:localAnswer': (paneId, site, answer) =>
        tell(paneId, ({ localAccess }, pane) => localAccess.answer(pane, site, answer)),
      'browser:localForget': async (profileId, origin) => (await manager()).localAccess.forget(profileId, origin),

      ...loginRequests(manager),

      'browser:chromeFocus': followToolbar,
      'browser:setAppHotkeys'(combos, ptt, { window }) {
        const sound = combos.filter((combo) => combo && combo.length <= COMBO_LENGTH).slice(0, MAX_COMBOS)
        hotkeys.set(window, { combos: new Set(sound), ptt: ptt.length <= COMBO_LENGTH ? ptt : '' })
      },

      'browser:profilesList': async () => (await manager()).profiles.list(),
      'browser:profilesCreate': async (name) => (await manager()).profiles.createProfile(name),
      'browser:profilesRename': async (id, name) => (await manager()).profiles.renameProfile(id, name),
      'browser:profilesSetDefault': async (id) => (await manager()).profiles.setDefaultProfile(id),
      'browser:profilesDelete': async (id, { window }) => (await manager()).upkeep.deleteProfile(id, window),
      'browser:clearCaches': async (id) => (await manager()).upkeep.clearProfileCaches(id),
      async 'browser:setPaneProfile'(paneId, profileId) {
        await inPane(paneId, ({ tabs }, pane) => tabs.setPaneProfile(pane, profileId))
        return true
      },
    },
    upkeep: [{ name: 'browser-storages', run: tidyStorages }],
    quit: {
      first: [{ name: 'browser-tabs', run: () => running?.persistNow(stored.keepBrowserTabs) }],
      saves: [{ name: 'browser', run: () => started?.then((tabs) => tabs.dispose()) }],
    },
  } satisfies Subsystem

  const agents = async (): Promise<AgentTabs> => (await manager()).agents.forTools
  const ensureBrowserPane = createBrowserPanes({ tabs: agents, inPage: shell.inPage })
  if (configuration.companionHost) {
    const companion = createCompanionPages({
      host: configuration.companionHost,
      tabs: agents,
      browserPaneFor: async (paneId) => (await ensureBrowserPane({ forPaneId: paneId })).paneId,
    })
    terminals.on('output', companion.feedCompanionOutput)
    terminals.on('exited', ({ paneId }) => companion.forgetCompanionPane(paneId))
  }

  return {
    ...subsystem,
    /** Loads the browser when it is first called. */
    agents,
    ensureBrowserPane,
    on: events.on,
    /** The names of the files that still come. */
    downloading: () => running?.downloading() ?? [],
    /** Before the application ends. False: the user stays in a web page that has asked him. */
    mayLeavePages: async (window: DesktopWindow): Promise<boolean> =>
      running?.tabs.mayLeavePages(window).catch((error) => {
        console.error('[browser]', error)
        return true
      }) ?? true,
    /** For pages outside the panes: without the script that fills in logins. */
    async webRules(): Promise<PartitionRules> {
      const { harden } = await import('./hardening.ts')
      return harden(() => [settings.current().controlPort, ...ownPorts()], [])
    },
    /** A PNG; rejects unless the tab shows this address. */
    async screenshotOf(paneId: string, tabId: string, url: string) {
      const { commands, paneOf } = await manager()
      return commands.screenshot(paneOf(paneId), tabId, url)
    },
  }
}

export type Browser = ReturnType<typeof createBrowser>
