import { downloadsFolder } from '#desktop'
import type { Browser } from '#main/browser'
import type { BrowserRuns } from '#main/browser-runs'
import type { PaneLinks } from '#main/conversations'
import { configuration, ownTempFolder, type Settings } from '#main/platform'
import type { ToolFamily } from '#main/rpc'
import type { Shell } from '#main/shell'
import type { Subsystem } from '#main/subsystem'
import type { LaunchStage, Terminals } from '#main/terminals'
import { harnessOf } from '#shared/harness'
import { supportsMcpConfigFlag } from './access/claude-caps.ts'
import { syncBrowserSkill } from './access/skill.ts'
import type { BrowserMcpServer } from './server.ts'

const MOST_FILES_NAMED = 5
/** The programs whose configuration we can extend for one launch. */
const PREPARED = ['claude', 'codex', 'opencode'] as const

export interface BrowserToolsDeps {
  settings: Settings
  shell: Pick<Shell, 'ui' | 'inPage'>
  terminals: Pick<Terminals, 'on'>
  links: Pick<PaneLinks, 'paneSession'>
  browser: Pick<Browser, 'agents' | 'ensureBrowserPane'>
  runs: BrowserRuns['runs']
  /** What other subsystems offer, in the order in which it is listed after the browser. Loaded with the server. */
  families: readonly (() => Promise<ToolFamily>)[]
}

/** The tools that agent programs get from the application, with no set-up by the user. */
export function createBrowserTools({ settings, shell, terminals, links, browser, runs, families }: BrowserToolsDeps) {
  let started: Promise<void> | undefined
  let server: BrowserMcpServer | undefined

  async function uploadRoots(paneId: string, workspaceId: string): Promise<string[]> {
    const listed = (await shell.inPage('list', {}).catch(() => ({ workspaces: [] }))) as {
      workspaces: { id: string; root: string; panes: { id: string; cwd?: string }[] }[]
    }
    const holder = listed.workspaces.find(({ panes }) => panes.some(({ id }) => id === paneId))
    const workspace = holder ?? listed.workspaces.find(({ id }) => id === workspaceId)
    const pane = workspace?.panes.find(({ id }) => id === paneId)
    const cwd = links.paneSession(paneId)?.cwd || pane?.cwd || ''
    const pasted = await ownTempFolder('yeltocode-paste').catch(() => '')
    return [cwd, workspace?.root ?? '', await downloadsFolder(), pasted]
  }

  async function confirmUpload(files: string[], signal: AbortSignal): Promise<boolean> {
    const { desktop, windows } = shell.ui()
    const main = windows.main()
    if (!main) return false
    const more = files.length - MOST_FILES_NAMED
    const detail = [...files.slice(0, MOST_FILES_NAMED), ...(more > 0 ? [`…и ещё ${more}`] : [])].join('\n')
    const answer = await desktop.dialogs.message(
      {
        type: 'question',
        title: 'Файл для сайта',
        message: 'Агент хочет отдать сайту файл вне папки проекта',
        detail,
        buttons: ['Разрешить', 'Отклонить'],
        defaultButton: 1,
        cancelButton: 1,
        signal,
      },
      main,
    )
    return answer === 0
  }

  async function startServer() {
    const [{ startBrowserMcpServer }, { createBrowserFamily }] = await Promise.all([
      import('./server.ts'),
      import('./tools/browser-family.ts'),
    ])
    const family = createBrowserFamily({
      enabled: () => settings.current().browserMcp,
      loginsEnabled: () => settings.current().browserAgentLogin,
      tabs: browser.agents,
      browserPaneFor: async ({ paneId, workspaceId }) =>
        (await browser.ensureBrowserPane({ forPaneId: paneId, workspaceId })).paneId,
      uploadRoots,
      confirmUpload,
      runs,
    })
    server = await startBrowserMcpServer([family, ...(await Promise.all(families.map((load) => load())))])
  }

  /** Whoever needs the server first starts it. Without it agents start as well, only without its tools. */
  function serverStarted(): Promise<void> {
    started ??= startServer().catch((error) => console.error('mcp-browser не запустился:', error))
    return started
  }

  const browserTools: LaunchStage = {
    name: 'browserTools',
    async run(launch) {
      if (!PREPARED.some((program) => program === harnessOf(launch.options))) return undefined
      const { browserMcp, hostingMcp, phoneMcp, claudeCmd } = settings.current()
      if (!browserMcp && !hostingMcp && !phoneMcp) server?.forget(launch.options.paneId)
      else {
        await serverStarted()
        if (server) await (await import('./access/prepare.ts')).prepareBrowserMcp(launch, server, claudeCmd)
      }
      return undefined
    },
  }

  terminals.on('released', (paneId) => server?.forget(paneId))
  terminals.on('removed', (paneId) => server?.forget(paneId))
  settings.on('saved', (now, before) => {
    if (now.browserMcp !== before.browserMcp && !configuration.smoke) syncBrowserSkill(now.browserMcp)
  })

  return {
    stages: { browserTools },
    start: [
      // Agents that have outlived the last run look for it.
      { name: 'mcp-browser', needs: ['window'], run: serverStarted },
      {
        name: 'browser-skill',
        after: ['window'],
        run() {
          const { browserMcp, claudeCmd } = settings.current()
          if (!configuration.smoke) syncBrowserSkill(browserMcp)
          // The first pane need not wait for the answer then.
          if (browserMcp) void supportsMcpConfigFlag(claudeCmd)
        },
      },
    ],
    quit: { finals: [{ name: 'browserMcp', run: () => server?.stop() }] },
  } satisfies Subsystem
}
