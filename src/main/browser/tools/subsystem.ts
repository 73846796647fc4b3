import { downloadsFolder } from '#desktop'
import { configuration, promptPictures, type Settings } from '#main/base/platform'
import { supportsMcpConfigFlag } from '#main/base/processes'
import type { ToolFamily } from '#main/base/rpc'
import type { Subsystem } from '#main/base/subsystem'
import type { Browser } from '#main/browser/panes'
import type { BrowserRuns } from '#main/browser/runs'
import type { PaneLinks } from '#main/programs/conversations'
import type { LaunchStage, Terminals } from '#main/programs/terminals'
import { askConsent, listedPane, type Shell } from '#main/window/shell'
import { harnessOf } from '#shared/programs/harness'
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
    const { workspace, pane } = await listedPane(shell.inPage, paneId, workspaceId)
    const cwd = links.paneSession(paneId)?.cwd || (pane?.cwd ?? '')
    return [cwd, workspace?.root ?? '', await downloadsFolder(), promptPictures('pasted')]
  }

  function confirmUpload(files: string[], signal: AbortSignal): Promise<boolean> {
    const more = files.length - MOST_FILES_NAMED
    const request = {
      title: 'Файл для сайта',
      message: 'Агент хочет отдать сайту файл вне папки проекта',
      detail: [...files.slice(0, MOST_FILES_NAMED), ...(more > 0 ? [`…и ещё ${more}`] : [])].join('\n'),
      action: 'Разрешить',
    }
    return askConsent(shell.ui(), request, signal)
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

  /** The first caller starts the server. Should that fail, agents start nevertheless, only without its tools. */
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
        if (server)
          await (await import('./access/prepare.ts')).prepareBrowserMcp(launch, server, { browserMcp, claudeCmd })
      }
      return undefined
    },
  }

  terminals.on('released', (paneId) => server?.forget(paneId))
  terminals.on('removed', (paneId) => server?.forget(paneId))
  settings.on('saved', (now, before) => {
    server?.endForbidden()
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
