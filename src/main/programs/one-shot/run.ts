import { randomBytes } from 'node:crypto'
import { readFile, rm, writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import { asModel, findProgram, ownEnvironment, startProgram } from '#main/programs/chats'
import { messageOf, serialQueue, withDeadline } from '#shared/base'
import { PRIVATE_FILE } from '#shared/platform'
import { ANSWER_IN, claudeAccessDisabled, detailOf, optionRejected } from './output.ts'

const TIMEOUT_MS = 45_000
/** No answer is longer; a program gone wrong may print without end. */
const OUTPUT_LIMIT = 4_000_000

export type Provider = 'claude' | 'codex'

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

interface Attempt {
  args: string[]
  input: string
}

/** How a program is asked: with all options, and with those that every version knows. */
interface Asking {
  full: Attempt
  plain: Attempt
  /** Where the program writes its answer, when not only to its output. */
  answerFile?: string
  /** Written before the start. */
  promptFile?: string
}

class Run {
  private kill?: () => void
  private isAborted = false

  abort(): void {
    this.isAborted = true
    this.kill?.()
  }

  async attempt(path: string, { args, input }: Attempt, { cwd, env, timeoutMs = TIMEOUT_MS }: EngineQuestion) {
    if (this.isAborted) return { stdout: '', stderr: '' }
    const program = startProgram(path, args, { cwd, env: { ...ownEnvironment(), ...env } })
    this.kill = program.kill
    let stdout = ''
    program.stdout.setEncoding('utf8').on('data', (piece: string) => {
      if (stdout.length <= OUTPUT_LIMIT) stdout += piece
      else program.kill()
    })
    program.closeInput(input)
    const exit = await withDeadline(program.exited, timeoutMs, () => program.kill())
    return exit && { stdout, stderr: exit.stderr }
  }
}

const runs = new Map<Slot, Run>()
/** Questions come out of the look-up in the order in which they were asked: the newest one keeps its slot. */
const lookUps = serialQueue()

/** Ends the run of the slot, or all runs. Each answers with what its program has printed so far. */
export function abortEngine(slot?: Slot): void {
  for (const [name, run] of runs) if (!slot || name === slot) run.abort()
}

const ASKING: Readonly<Record<Provider, (question: EngineQuestion, tag: string) => Asking>> = {
  claude({ user, cwd, model, effort, unarmed }, tag) {
    const promptFile = join(cwd, `yelt-system-${tag}.txt`)
    const base = ['-p', '--output-format', 'stream-json', '--verbose', '--max-turns', '1']
    base.push('--append-system-prompt-file', promptFile, ...(model ? ['--model', model] : []))
    // Also in the second attempt: a program that cannot do without tools is not asked.
    if (unarmed) base.push('--strict-mcp-config', '--tools', '')
    // The empty value allows no tool.
    const full = [...base, '--allowedTools', '', ...(effort ? ['--effort', effort] : [])]
    return { full: { args: full, input: user }, plain: { args: base, input: user }, promptFile }
  },
  codex({ system, user, cwd, model, unarmed }, tag) {
    const answerFile = join(cwd, `yelt-answer-${tag}.txt`)
    const base = ['exec', '--json', '--skip-git-repo-check', '-s', 'read-only']
    if (unarmed) base.push('-c', 'features.shell_tool=false', '-c', 'web_search="disabled"')
    const last = [...(model ? ['-m', model] : []), '-']
    const full = [...base, '-c', 'approval_policy="never"', '--output-last-message', answerFile, ...last]
    const input = `${system}\n\n${user}`
    return { full: { args: full, input }, plain: { args: [...base, ...last], input }, answerFile }
  },
}

async function ask(run: Run, path: string, question: EngineQuestion): Promise<EngineOutcome> {
  const { engine, system } = question
  const { full, plain, answerFile, promptFile } = ASKING[engine](question, randomBytes(4).toString('hex'))
  try {
    if (promptFile) await writeFile(promptFile, system, { mode: PRIVATE_FILE })
    let output = await run.attempt(path, full, question)
    if (output && optionRejected(output)) output = await run.attempt(path, plain, question)
    if (!output) return { ok: false, code: 'timeout' }

    const { stdout, stderr } = output
    const written = answerFile && (await readFile(answerFile, 'utf8').catch(() => ''))
    const text = written?.trim() ? written : ANSWER_IN[engine](stdout)
    if (engine === 'claude' && claudeAccessDisabled([text, stderr, stdout].join('\n'))) {
      return {
        ok: false,
        code: 'failed',
        detail: 'Your organization has disabled Claude subscription access for Claude Code',
      }
    }
    return text.trim() ? { ok: true, text } : { ok: false, code: 'empty', detail: detailOf(stderr) }
  } catch (error) {
    return { ok: false, code: 'failed', detail: messageOf(error) }
  } finally {
    for (const file of [answerFile, promptFile]) if (file) await rm(file, { force: true }).catch(() => {})
  }
}

/** Asks an agent program one question, without a terminal and without tools. Never rejects. */
export async function runEngine(question: EngineQuestion): Promise<EngineOutcome> {
  const { engine, slot = 'yelt' } = question
  const path = await lookUps.run(() => findProgram(engine, { env: ownEnvironment() }))
  if (!path) return { ok: false, code: 'no-cli' }
  abortEngine(slot)
  const run = new Run()
  runs.set(slot, run)
  try {
    return await ask(run, path, { ...question, model: asModel(question.model) })
  } finally {
    if (runs.get(slot) === run) runs.delete(slot)
  }
}
