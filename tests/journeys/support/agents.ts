import { execFileSync } from 'node:child_process'
import { once } from 'node:events'
import { existsSync, mkdirSync, readFileSync, writeFileSync } from 'node:fs'
import { request } from 'node:http'
import { dirname, join } from 'node:path'
import type { Page } from 'playwright-core'
import { beforeAll, beforeEach } from 'vitest'
import type { AgentStatusEvent } from '#shared/programs/harness'
import type { AgentProgram } from '../../agents/home.ts'
import { until } from './application.ts'
import { filesIn } from './files.ts'
import { createJourney } from './journey.ts'
import { activeWindow, onScreen } from './screen.ts'
import { SETTLED, savedState, workspace } from './terminal.ts'

export interface Answer {
  status?: number
  value: { [field: string]: unknown; paneId: string }
}

/**
 * Runs the application for a user who has the stand-ins installed as his agent programs, and cleans up after each test;
 * with `shared` after the last one, as a journey does.
 */
export function createAgentUser({ shared = false } = {}) {
  const journey = createJourney({ shared })
  const prepare = shared ? beforeAll : beforeEach
  prepare(() => {
    user.write('.config/YeltoCode/settings.json', { ...SETTLED, browserMcp: false, hostingMcp: false, phoneMcp: false })
    user.write('.config/YeltoCode/state.json', savedState(workspace('w1', journey.agents.project, [])))
  })

  /** The agents' own settings are only touched from the ordinary data folders below the home folder. */
  const environment = () => ({ ...journey.agents.env, YELTO_DATA_DIR: '', YELTO_SMOKE: '' })

  const user = {
    get agents() {
      return journey.agents
    },
    /** In the project folder of the user, and with his settings. */
    git: (...args: string[]): string =>
      execFileSync('git', ['-C', journey.agents.project, ...args], {
        encoding: 'utf8',
        env: { ...process.env, ...journey.agents.env },
      }).trim(),
    /** Makes the project a repository with a first commit. */
    makeRepository() {
      user.git('init', '-q', '-b', 'main')
      user.git('config', 'user.name', 'Тест')
      user.git('config', 'user.email', 'test@example.invalid')
      user.git('commit', '-q', '--allow-empty', '-m', 'начало')
    },
    launch: (...args: string[]) => journey.launch({ env: environment(), args }),
    path: (file: string) => join(journey.agents.home, file),
    write(file: string, content: unknown) {
      const path = user.path(file)
      mkdirSync(dirname(path), { recursive: true })
      writeFileSync(path, JSON.stringify(content))
    },
    /** Starts a pane as a window does, and answers all that it is told. */
    async launchPane(page: Page, paneId: string, options: { agent: string; accountId?: string }) {
      const told = await page.evaluateHandle(
        (pane) => {
          const texts: (string | undefined)[] = []
          yelto.onPtyData(({ data }) => void texts.push(data))
          yelto.onPtyExit(({ refusal }) => void texts.push(refusal))
          yelto.ptySpawn(pane)
          return texts
        },
        { paneId, workspaceId: 'w1', cwd: user.agents.project, ...options },
      )
      return () => told.evaluate((texts) => texts.join(''))
    },
    /** The texts of all files that the application wrote. */
    traces(): string {
      const files = ['.yeltocode', '.config/YeltoCode'].flatMap((root) => filesIn(user.path(root)))
      return files.map(([, content]) => content.toString('latin1')).join('\n')
    },
    read: (file: string) => JSON.parse(readFileSync(user.path(file), 'utf8')),
    /** The starts of a program, without those in which the application only asks it for something. */
    sessions: (program: AgentProgram) =>
      journey.agents
        .runs(program)
        .filter(({ args }) => !args.includes('--version') && !['session', 'api'].includes(args[0] ?? ''))
        // Half a minute after the start, Codex is asked for its limits.
        .filter(({ args, env }) => args.at(-1) !== 'app-server' || env.YELTO_CHAT_ID),
    /** Nothing until it has been saved. */
    savedPane: () => user.read('.config/YeltoCode/state.json').workspaces[0].panes[0],

    async start(env: Record<string, string> = {}, where: { cwd?: string; program?: string } = {}): Promise<Page> {
      const started = await journey.start({ env: { ...environment(), ...env }, ...where })
      const control = user.path('.yeltocode/control.json')
      await until(
        'the control service',
        () => existsSync(control) && JSON.parse(readFileSync(control, 'utf8')).pid === started.process.pid,
      )
      return started.page
    },
    quit: () => journey.application.quit(),
    /** Closes the window in front as the user does. */
    async closeWindow() {
      await activeWindow(journey.display)
      await onScreen(journey.display, 'xdotool', 'key', 'alt+F4')
    },
    /** Resolves when the application has ended by itself. */
    ended: () => once(journey.application.process, 'exit'),
    /** The page of another window, by a part of its address. */
    pageWith: (part: string) => journey.application.pageWith(part),
    /** Ends the main process only: the programs in its panes run on. */
    crashMain: () => journey.application.crash(),
    /** Ends the application and its terminal daemon at once. */
    async crash() {
      const { pid } = user.read('.yeltocode/ptyd.json')
      await journey.application.crash()
      process.kill(pid, 'SIGKILL')
    },

    /** Asks the control service as a program in a pane does. */
    call(method: string, path: string, body?: unknown, headers: Record<string, string> = {}): Promise<Answer> {
      const { port, token } = user.read('.yeltocode/control.json')
      const place = { host: '127.0.0.1', port, method, path, headers: { 'x-yelto-token': token, ...headers } }
      return new Promise((resolve, reject) => {
        const asked = request(place, async (answer) => {
          const text = Buffer.concat(await answer.toArray()).toString()
          resolve({ status: answer.statusCode, value: JSON.parse(text) })
        })
        asked.on('error', reject)
        asked.end(body && JSON.stringify(body))
      })
    },
  }
  return user
}

/** A process whose parent is gone may stay in the table as a zombie. */
export function isRunning({ pid }: { pid: number }): boolean {
  try {
    return !readFileSync(`/proc/${pid}/stat`, 'utf8').includes(') Z ')
  } catch {
    return false
  }
}

/** Notes every status from now on, also one that is over before a test could look. Answers what reads a pane's. */
export async function followStatuses(page: Page) {
  const seen = await page.evaluateHandle(() => {
    const records: AgentStatusEvent[] = []
    yelto.onAgentStatus((record) => void records.push(record as AgentStatusEvent))
    return records
  })
  return (paneId: string) =>
    seen.evaluate((records, id) => records.filter(({ paneId }) => paneId === id).map(({ status }) => status), paneId)
}

export const statusOf = (page: Page, paneId: string) =>
  page.evaluate(async (id) => {
    const statuses = (await yelto.agentStatuses()) as { paneId: string; status: string }[]
    return statuses.find((each) => each.paneId === id)?.status
  }, paneId)
