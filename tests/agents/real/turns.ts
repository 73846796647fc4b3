// Single turns of the real programs, each in a process of its own that resumes the session from the program's store.
import { execFile } from 'node:child_process'
import { randomUUID } from 'node:crypto'
import { join, resolve } from 'node:path'
import { promisify } from 'node:util'
import { vi } from 'vitest'
import { HANDOFF_MARKER } from '#shared/programs/canon'
import type { RealPanes } from './panes.ts'
import { PROGRAMS } from './programs.ts'

export type Program = 'claude' | 'codex' | 'opencode'

export const OPENCODE = {
  1: join(PROGRAMS, 'opencode'),
  2: resolve('node_modules/.cache/agents-opencode2/node_modules/.bin/opencode'),
}

export function configure({ model, write, project }: RealPanes) {
  const env = {
    ANTHROPIC_BASE_URL: new URL(model.url).origin,
    ANTHROPIC_API_KEY: 'local',
    CLAUDE_CODE_DISABLE_NONESSENTIAL_TRAFFIC: '1',
    CLAUDE_CODE_MAX_RETRIES: '0',
    OPENCODE_DISABLE_MODELS_FETCH: '1',
  }
  for (const [name, value] of Object.entries(env)) vi.stubEnv(name, value)
  const claude = {
    hasCompletedOnboarding: true,
    customApiKeyResponses: { approved: [env.ANTHROPIC_API_KEY], rejected: [] },
    projects: { [project]: { hasTrustDialogAccepted: true } },
  }
  write('.claude.json', JSON.stringify(claude))
  const codex = [
    'check_for_update_on_startup = false',
    'model = "gpt-6-sol"',
    'model_provider = "local"',
    'sandbox_mode = "danger-full-access"',
    '[model_providers.local]',
    'name = "Local"',
    `base_url = "${model.url}"`,
    'wire_api = "responses"',
    `[projects."${project}"]`,
    'trust_level = "trusted"',
  ]
  write('.codex/config.toml', codex.join('\n'))
  const options = { baseURL: model.url, apiKey: 'none' }
  const local = { npm: '@ai-sdk/openai-compatible', options, models: { first: {}, second: {} } }
  write(
    '.config/opencode/opencode.json',
    JSON.stringify({ autoupdate: false, model: 'local/second', provider: { local } }),
  )
}

function textsIn(value: unknown): string[] {
  if (typeof value === 'string') return [value]
  return typeof value === 'object' && value !== null ? Object.values(value).flatMap(textsIn) : []
}

/**
 * The steps of turns, in the order in which a request tells the model of them. Of two calls in one answer some programs tell
 * both before the results: here each has its result behind it.
 */
export function stepsIn(body = '{}'): string[] {
  const { messages, input } = JSON.parse(body) as { messages?: unknown; input?: unknown }
  // A hand-off text names the conversation by its first prompt.
  const told = textsIn(messages ?? input).filter((text) => !text.includes(HANDOFF_MARKER))
  const steps = told.join('\n').matchAll(/(prompt-\d+): .*?; ответь answer-\d+|(?:call|result|answer)-\d+/g)
  return [...steps]
    .map(([step, prompt]) => prompt ?? step)
    .join(' ')
    .replace(/(call-\d+) (call-\d+) (result-\d+)(?= result)/g, '$1 $3 $2')
    .split(' ')
    .filter(Boolean)
}

export function createTurns(panes: RealPanes, opencodeMajor: 1 | 2) {
  configure(panes)
  const cwd = panes.project
  /** What has happened in the conversation so far. */
  const steps: string[] = []

  async function run(program: string, args: string[]): Promise<string> {
    const running = promisify(execFile)(program, args, {
      cwd,
      env: { ...process.env, PWD: cwd },
      timeout: 600_000,
      maxBuffer: 1e9,
    })
    running.child.stdin?.end()
    return (await running).stdout
  }

  /** Each answers the id of its session; without one it begins a new session. */
  const PROMPT: Record<Program, (prompt: string, sessionId?: string) => Promise<string>> = {
    async claude(prompt, sessionId) {
      const id = sessionId ?? randomUUID()
      await run('claude', ['-p', prompt, sessionId ? '--resume' : '--session-id', id, '--allowedTools', 'Bash'])
      return id
    },
    async codex(prompt, sessionId) {
      const session = sessionId ? ['resume', sessionId] : []
      // "Спроси" would wait for an approval that nobody gives here.
      const words = prompt.replace('спроси', 'открой')
      const output = await run('codex', ['exec', '--json', '--skip-git-repo-check', ...session, words])
      return /"thread_id":"(.+?)"/.exec(output)?.[1] ?? ''
    },
    async opencode(prompt, sessionId) {
      const flags = [...(opencodeMajor > 1 ? ['--standalone'] : []), ...(sessionId ? ['--session', sessionId] : [])]
      const output = await run(OPENCODE[opencodeMajor], ['run', '--format', 'json', ...flags, ...prompt.split(' ')])
      return /"sessionID":"(.+?)"/.exec(output)?.[1] ?? ''
    },
  }

  let turns = 0
  let called = 0
  /**
   * A prompt, tool calls with their results and an answer. Two calls are made together, more one by one. `told`: what the
   * model heard before the answer; `due`: what it should have.
   */
  return async function turn(program: Program, resumed?: string, calls = 1) {
    const n = ++turns
    const numbers = Array.from({ length: calls }, () => ++called)
    for (const call of numbers) panes.write(`project/call-${call}`, `result-${call}\n`)
    const [first, second] = numbers
    const few = `спроси cat call-${first}${second ? `; рядом cat call-${second}` : ''}`
    const task = calls > 2 ? `листай ${first} ${calls}` : few
    const sessionId = await PROMPT[program](`prompt-${n}: ${task}; ответь answer-${n}`, resumed)
    steps.push(`prompt-${n}`, ...numbers.flatMap((call) => [`call-${call}`, `result-${call}`]), `answer-${n}`)
    return { sessionId, told: stepsIn(panes.model.bodies.at(-1)), due: steps.slice(0, -1) }
  }
}
