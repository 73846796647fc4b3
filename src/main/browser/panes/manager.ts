import type { Clipboard, DesktopWindow, Dialogs, PartitionRules, SystemOpener, WebHost } from '#desktop'
import type { Opener } from '#main/window/shell'
import type { PickRecord } from '#shared/browser'
import { createAgents } from './agents/agents.ts'
import { createAnswers } from './answers.ts'
import { createCommands } from './commands.ts'
import { createContextMenu } from './context-menu.ts'
import { createDownloads } from './downloads.ts'
import { type AppHotkeys, createKeys } from './keys.ts'
import { createLocalAccess } from './local-access.ts'
import type { Credentials } from './logins/credentials.ts'
import { createLogins } from './logins/logins.ts'
import { createPaneLife } from './pane-life.ts'
import type { Profiles } from './profiles.ts'
import type { BrowserPaneRecord } from './records.ts'
import { createReports } from './reports.ts'
import { createSessions } from './sessions.ts'
import { createTabs } from './tabs.ts'
import { createUpkeep } from './upkeep.ts'
import { createViews } from './views.ts'

export interface ManagerDeps {
  web: WebHost
  rules: PartitionRules
  profiles: Profiles
  credentials: Credentials
  dialogs: Dialogs
  clipboard: Pick<Clipboard, 'writeText'>
  system: Pick<SystemOpener, 'openPath'> & Pick<Opener, 'openAddress'>
  searchTemplate(): string
  homepage(): string
  offersToSave(): boolean
  downloadsAllowed(): boolean
  downloadsFolder(): Promise<string>
  hotkeysOf(window: DesktopWindow): AppHotkeys | undefined
  /** Agents may work in panes that no window shows. */
  worksUnseen(): boolean
  /** The agent pane still exists, though its program may sleep. */
  agentPaneAlive(agentPaneId: string): boolean
  callHuman(paneId: string, reason: string): () => void
  announcePick(paneId: string, pick: PickRecord): void
}

/** The browser panes of all windows. Each part knows only those that are made before it. */
export function createTabManager(deps: ManagerDeps) {
  const { web, dialogs, profiles, credentials } = deps
  const panes = new Map<string, BrowserPaneRecord>()
  const reports = createReports(panes)
  const { onDownload, downloading } = createDownloads({
    allowed: deps.downloadsAllowed,
    folder: deps.downloadsFolder,
    dialogs,
  })
  const sessionFor = createSessions(deps)

  // What a page asks for is answered with the help of all other parts, long after they are made.
  const views = createViews({ ...deps, reports, sessionFor, answersFor: (place) => answersFor(place) })
  const tabs = createTabs({ ...deps, panes, reports, views })
  const commands = createCommands({ ...deps, reports, views, onDownload })
  const life = createPaneLife({ ...deps, panes, reports, views, tabs })
  const logins = createLogins({ ...deps, panes, reports, views, tabs })
  const localAccess = createLocalAccess({ ...deps, panes, reports, views, sessionFor })
  const { ensureHeadless } = life
  const agents = createAgents({ ...deps, panes, reports, views, tabs, logins, ensureHeadless })
  const { drivers, owners, picks, signInWindows } = agents
  const answersFor = createAnswers({
    ...deps,
    tabs,
    letPrint: commands.letPrint,
    drivers,
    signInWindows,
    onDownload,
    broadcast: reports.broadcast,
    showNotice: reports.showNotice,
    savedUser: logins.savedUser,
    answerForAgent: agents.answerDialog,
  })
  views.on('created', createKeys({ ...deps, tabs, commands, picks }))
  views.on('created', createContextMenu({ ...deps, tabs, commands, picks, reports }))

  return {
    ...life,
    paneOf: (paneId: string): BrowserPaneRecord | undefined => panes.get(paneId),
    persistNow: reports.persistNow,
    downloading,
    profiles,
    tabs,
    commands,
    logins,
    localAccess,
    agents,
    upkeep: createUpkeep({ ...deps, panes, tabs, sessionFor, owners }),

    /** Ends all pages; their cookies are on the disk afterwards. */
    async dispose(): Promise<void> {
      for (const pane of [...panes.values()]) life.closePane(pane)
      await Promise.all([web.close(), credentials.written()])
    },
  }
}

export type BrowserTabManager = ReturnType<typeof createTabManager>
