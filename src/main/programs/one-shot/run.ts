import { randomBytes } from 'node:crypto'
import { readFile, rm, writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import { asModel } from '#main/programs/chats'
import { foldSpaces, serialQueue } from '#shared/base'
import { PRIVATE_FILE, userMessage } from '#shared/platform'
import { CODEX_ASKS_NOBODY, claudeArgs, codexArgs, modelArgs, type Provider } from './arguments.ts'
import { ACCESS_DISABLED, claudeAccessDisabled, optionRejected } from './refusals.ts'
import { type Said, saidIn, sentencesOf } from './said.ts'
import { findEngine, runToEnd } from './start.ts'

const TIMEOUT_MS = 45_000
/** No answer is longer; a program gone wrong may print without end. */
const OUTPUT_LIMIT = 4_000_000
const DETAIL_LENGTH = 300
/** Claude Code wanted to use a tool: what it said before that is the answer. */
const NO_TURNS_LEFT = 'error_max_turns'

/** Of each slot only the newest run goes on. */
type Slot = 'yelt' | 'draft' | `game ${number}` | `browser-run ${string}`

export interface EngineQuestion {
  engine: Provider
  system: string
  user: string
  /** Also holds the run's temporary files. */
  cwd: string
  model?: string
  /** For Claude Code only. */
  effort?: string
  /** For each of at most two attempts. */
  timeoutMs?: number
  /** What the network guard gives for the program. */
  env?: Record<string, string>
  slot?: Slot
  /**
   * The program gets no tools: for questions that need none, and above all for those that hold text of strangers, a web
   * page say, which it could otherwise obey.
   */
  unarmed?: true
}

export type EngineOutcome =
  { ok: true; text: string } | { ok: false; code: 'no-cli' | 'timeout' | 'empty' | 'failed'; detail?: string }

/** How a program is asked: with all options, and with those that every version knows. */
interface Asking {
  full: string[]
  plain: string[]
  input: string
  /** Where the program writes its answer, when not only to its output. */
  answerFile?: string
  /** Written before the start. */
  promptFile?: string
}

const runs = new Map<Slot, AbortController>()
/** Questions come out of the look-up in the order in which they were asked: the newest one keeps its slot. */
const lookUps = serialQueue()

/** Ends the run of the slot, or all runs. Each answers with what its program has printed so far. */
export function abortEngine(slot?: Slot): void {
  for (const [name, run] of runs) if (!slot || name === slot) run.abort()
}

const ASKING: Readonly<Record<Provider, (question: EngineQuestion, tag: string) => Asking>> = {
  claude({ user, cwd, env, model, effort, unarmed }, tag) {
    const promptFile = join(cwd, `yelt-system-${tag}.txt`)
    const plain = [...claudeArgs({ promptFile, maxTurns: 1, env }), ...modelArgs({ model })]
    // Kept in the second attempt too: a program that cannot do without tools is not asked.
    if (unarmed) plain.push('--strict-mcp-config', '--tools', '')
    // The empty value allows no tool.
    return { full: [...plain, '--allowedTools', '', ...modelArgs({ effort })], plain, input: user, promptFile }
  },
  codex({ system, user, cwd, env, model, unarmed }, tag) {
    const answerFile = join(cwd, `yelt-answer-${tag}.txt`)
    const settings = unarmed ? ['web_search="disabled"'] : []
    const full = codexArgs({ settings: [...settings, CODEX_ASKS_NOBODY], env, answerFile, model })
    return { full, plain: codexArgs({ settings, env, model }), input: `${system}\n\n${user}`, answerFile }
  },
}

const ANSWER_OF: Readonly<Record<Provider, (said: Said[]) => string>> = {
  claude: (said) =>
    said.findLast(({ result, failure }) => result !== undefined && !failure)?.result ||
    said.flatMap(sentencesOf).join('\n'),
  codex: (said) => said.flatMap(sentencesOf).join('\n'),
}

async function ask(path: string, question: EngineQuestion, signal: AbortSignal): Promise<EngineOutcome> {
  const { engine, system, cwd, env, timeoutMs = TIMEOUT_MS } = question
  const { full, plain, input, answerFile, promptFile } = ASKING[engine](question, randomBytes(4).toString('hex'))
  const start = { engine, input, cwd, env, signal, timeoutMs, mostOutput: OUTPUT_LIMIT }
  async function attempt(args: string[]) {
    const lines: string[] = []
    const end = await runToEnd(path, { ...start, args, onLine: (line) => lines.push(line) })
    return { ...end, lines }
  }
  try {
    if (promptFile) await writeFile(promptFile, system, { mode: PRIVATE_FILE })
    let output = await attempt(full)
    if (optionRejected(output.stderr) && !output.lines.join('').trim()) output = await attempt(plain)
    if (output.isLate) return { ok: false, code: 'timeout' }

    const { lines, stderr } = output
    const written = answerFile && (await readFile(answerFile, 'utf8').catch(() => ''))
    const said = lines.map((line) => saidIn(engine, line))
    const text = written?.trim() ? written : ANSWER_OF[engine](said)
    if (engine === 'claude' && claudeAccessDisabled([text, stderr, ...lines].join('\n')))
      return { ok: false, code: 'failed', detail: ACCESS_DISABLED }
    const failed = said.find(({ failure = NO_TURNS_LEFT }) => failure !== NO_TURNS_LEFT)
    const detail = foldSpaces(failed?.result || stderr).slice(0, DETAIL_LENGTH) || undefined
    if (failed) return { ok: false, code: 'failed', detail }
    return text.trim() ? { ok: true, text } : { ok: false, code: 'empty', detail }
  } catch (error) {
    return { ok: false, code: 'failed', detail: userMessage(error) }
  } finally {
    for (const file of [answerFile, promptFile]) if (file) await rm(file, { force: true }).catch(() => {})
  }
}

/** Asks an agent program one question, without a terminal and without tools. Never rejects. */
export async function runEngine(question: EngineQuestion): Promise<EngineOutcome> {
  const { engine, slot = 'yelt' } = question
  const path = await lookUps.run(() => findEngine(engine))
  if (!path) return { ok: false, code: 'no-cli' }
  abortEngine(slot)
  const run = new AbortController()
  runs.set(slot, run)
  try {
    return await ask(path, { ...question, model: asModel(question.model) }, run.signal)
  } finally {
    if (runs.get(slot) === run) runs.delete(slot)
  }
}
