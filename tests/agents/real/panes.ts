import { mkdirSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { dirname, join, resolve } from 'node:path'
import { vi } from 'vitest'
import type { AppPage } from '#desktop'
import type { AgentStatusEvent } from '#main/harness'
import type { SpawnOptions } from '#main/terminals'
import { normalizeSettings } from '#shared/settings'
import { createPanes } from '../../../src/main/app/panes.ts'
import { startModelService } from './model-service.ts'

/** Where `npm run test:agents` installs the programs. */
const PROGRAMS = resolve('node_modules/.cache/agents/node_modules/.bin')
/** Takes what would go to the internet and refuses it. */
const NO_NETWORK = 'http://127.0.0.1:9'
/** Variables of the machine that would lead the programs elsewhere. */
const LEFT_OUT = [
  ...['CODEX_HOME', 'CLAUDE_CONFIG_DIR', 'XDG_DATA_HOME', 'XDG_CONFIG_HOME', 'YELTO_DATA_DIR'],
  ...['http_proxy', 'https_proxy', 'no_proxy', 'ALL_PROXY', 'all_proxy'],
]

export const PANE = 'p1'

interface PageCommand {
  cmd: string
  payload: Record<string, unknown>
}

/** The application's panes without its windows, with the real agent programs and a model of our own behind them. */
export async function startPanes() {
  const home = mkdtempSync(join(tmpdir(), 'real-agents-'))
  const project = join(home, 'project')
  const write = (file: string, content: string, mode?: number) => {
    mkdirSync(dirname(join(home, file)), { recursive: true })
    writeFileSync(join(home, file), content, { mode })
  }
  mkdirSync(project)
  // A login shell sets its search path anew, then reads this file.
  write('.bash_profile', `export PATH='${PROGRAMS}':"$PATH"\nPS1='$ '\n`)
  // Codex keeps no helper programs below the folder for temporary files, where this home is.
  mkdirSync(join(home, 'tmp'))

  const env = {
    HOME: home,
    PATH: `${PROGRAMS}:${process.env.PATH}`,
    SHELL: '/bin/bash',
    TMPDIR: join(home, 'tmp'),
    YELTO_PROFILE: 'default',
    HTTP_PROXY: NO_NETWORK,
    HTTPS_PROXY: NO_NETWORK,
    NO_PROXY: '127.0.0.1,localhost',
    npm_config_offline: 'true',
  }
  for (const [name, value] of Object.entries(env)) vi.stubEnv(name, value)
  for (const name of LEFT_OUT) vi.stubEnv(name, undefined)

  const model = await startModelService()
  const settings = normalizeSettings({ shell: '/bin/bash' })
  const statuses: AgentStatusEvent[] = []
  const posts: Record<string, unknown>[] = []
  const commands: PageCommand[] = []

  const panes = createPanes({
    settings: () => settings,
    broadcast(channel: string, payload: unknown) {
      if (channel === 'agent:status') statuses.push(payload as AgentStatusEvent)
      // A page that keeps up with the output.
      const { paneId, seq } = (payload ?? {}) as { paneId?: string; seq?: number }
      if (channel === 'pty:data' && seq !== undefined) panes.terminals.requests.ptyAck({ paneId, seq })
    },
    storedSecretEnv: () => ({}),
    app: { quitting: () => false, trackFunnel() {} },
  })
  const { control, prompts } = panes.control
  const page = {
    isDestroyed: () => false,
    send(_channel: string, { id, ...command }: PageCommand & { id: string }) {
      commands.push(command)
      control.handleControlResponse({ id, result: { ok: true } })
    },
  } as unknown as AppPage
  const noted = (take: (body: unknown) => void) => (body: unknown) => {
    posts.push(body as Record<string, unknown>)
    take(body)
  }
  await control.startControlServer({
    getWebContents: () => page,
    prompts,
    sendText: (...typed) => panes.backend().sendText(...typed),
    getBuffer: (paneId) => panes.backend().getBuffer(paneId),
    onCodexComplete: noted(panes.agents.hooks.codex),
    onOpencodeHook: noted(panes.agents.hooks.opencode),
    reloadRenderers: () => 0,
    hotfixActive: () => false,
    version: '1.0.0',
  })

  const { requests, mirror } = panes.terminals
  const end = async () => {
    requests.ptyKill({ paneId: PANE })
    await vi.waitUntil(() => !requests.ptyHas(PANE), { timeout: 15_000 })
  }
  return {
    home,
    project,
    write,
    settings,
    model,
    /** what hooks, notify programs and plugins reported */
    posts,
    prompts,
    /** what the main window was asked to do by this command */
    asked: (name: string) => commands.filter(({ cmd }) => cmd === name).map(({ payload }) => payload),
    /** the pane's status from its start on, each change once */
    course: () => statuses.map(({ status }) => status).filter((status, at, all) => status !== all[at - 1]),
    /** the answers that were reported as finished */
    completions: () => statuses.flatMap(({ completion }) => completion?.text ?? []),

    spawn: (options: Partial<SpawnOptions>) =>
      requests.ptySpawn({ paneId: PANE, workspaceId: 'w1', cwd: project, cols: 110, rows: 40, ...options }),
    ready: () => requests.paneAwaitReady(PANE),
    submit: (text: string) => requests.paneSubmit(PANE, text),
    press: (keys: string) => requests.ptyInput({ paneId: PANE, data: keys }),
    rows: () => mirror.screen(PANE).split('\n'),
    status: () => panes.agents.statuses.agentStatusOf(PANE),
    until: <T>(read: () => T) =>
      vi.waitUntil(read, { timeout: 60_000, interval: 50 }).catch((cause) => {
        throw new Error(`It did not come to that:\n${mirror.screen(PANE)}`, { cause })
      }),
    end,

    async close() {
      await end() // the next pane is known by the same name
      control.stop()
      model.close()
      vi.unstubAllEnvs()
      vi.unstubAllGlobals()
      rmSync(home, { recursive: true, force: true, maxRetries: 10, retryDelay: 200 })
    },
  }
}

export type RealPanes = Awaited<ReturnType<typeof startPanes>>
