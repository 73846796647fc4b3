import { ownEnvironment, startProgram } from '#main/base/processes'
import { userMessage } from '#shared/platform'
import { type BrainAnswer, failedAnswer, LATE, STOPPED, TURN_TIMEOUT_MS } from './answer.ts'
import { claudeArgs, modelArgs } from './arguments.ts'
import { optionRejected } from './refusals.ts'
import { saidByClaude, sentencesOf } from './said.ts'

const CLOSE_GRACE_MS = 5000

export interface BrainSpec {
  bin: string
  cwd: string
  /** Empty for the program's own. */
  model: string
  effort: string
  briefingPath: string
  /** Without a session, nothing of the conversation is stored. */
  session?: { id: string; resume: boolean }
  /** Added to the application's own environment. */
  env: Record<string, string>
  /** For a version that knows neither "--tools" nor "--effort". */
  legacy?: boolean
  /** Sees nothing of the user's set-up. */
  isolated?: boolean
}

function claudeStreamArgs({ model, effort, briefingPath, session, env, legacy, isolated }: BrainSpec): string[] {
  const ofSession = session ? [session.resume ? '--resume' : '--session-id', session.id] : ['--no-session-persistence']
  return [
    ...claudeArgs({ promptFile: briefingPath, isWholePrompt: isolated, env }),
    // With no configuration beside it: no servers of tools, not even the user's own.
    '--strict-mcp-config',
    ...(legacy ? [] : ['--tools', '']),
    ...(isolated ? ['--safe-mode', '--disable-slash-commands'] : []),
    ...modelArgs({ model, effort: legacy ? '' : effort }),
    ...ofSession,
  ]
}

/** A running process may serve another message only while this stays the same; its route and login are in `env`. */
export const specKey = ({ bin, model, effort, session, legacy, env }: BrainSpec): string =>
  [bin, model, effort, session?.id ?? '-', legacy ? 'L' : '', JSON.stringify(env)].join('|')

interface Waiting {
  answer(answer: BrainAnswer): void
  /** Ends the wait for time and stop. */
  rest(): void
}

/** Claude Code as a plain conversational model: its process stays between messages, and has no tools. */
export class ClaudeBrain {
  readonly key: string
  private program?: ReturnType<typeof startProgram>
  private waiting?: Waiting
  private blocks: string[] = []
  private startError = ''
  private hasSpoken = false

  constructor(private readonly spec: BrainSpec) {
    this.key = specKey(spec)
  }

  get alive(): boolean {
    return this.program !== undefined
  }

  get busy(): boolean {
    return this.waiting !== undefined
  }

  /** False when it could not be started. */
  start(): boolean {
    if (this.program) return true
    const { bin, cwd, env } = this.spec
    this.hasSpoken = false
    try {
      const program = startProgram(bin, claudeStreamArgs(this.spec), { cwd, env: { ...ownEnvironment(), ...env } })
      this.program = program
      program.onMessage((message) => this.program === program && this.take(message))
      void program.exited.then((exit) => this.program === program && this.ended(exit))
      return true
    } catch (error) {
      this.startError = userMessage(error)
      return false
    }
  }

  /** A stop ends the program. */
  ask(text: string, signal: AbortSignal): Promise<BrainAnswer> {
    if (signal.aborted) return Promise.resolve(STOPPED)
    if (this.waiting) return Promise.resolve({ ok: false, error: 'YeltoAgent ещё отвечает на прошлую фразу' })
    if (!this.start())
      return Promise.resolve({ ok: false, error: this.startError.trim() || 'не удалось запустить Claude Code' })
    this.blocks = []
    return new Promise((resolve) => {
      const timer = setTimeout(() => {
        this.answer(LATE)
        this.kill()
      }, TURN_TIMEOUT_MS)
      const stop = () => this.kill()
      signal.addEventListener('abort', stop)
      const rest = () => {
        clearTimeout(timer)
        signal.removeEventListener('abort', stop)
      }
      this.waiting = { answer: resolve, rest }
      // A program that no longer listens is ending, and its exit answers.
      this.program?.write({ type: 'user', message: { role: 'user', content: text } })
    })
  }

  /** Lets the program write its session. */
  close(): void {
    this.program?.closeInput()
    this.program?.kill(CLOSE_GRACE_MS)
  }

  kill(): void {
    const { program } = this
    // The next question gets a new process, not the one that is ending.
    this.program = undefined
    program?.kill()
    this.answer(STOPPED)
  }

  private answer(answer: BrainAnswer) {
    this.waiting?.rest()
    this.waiting?.answer(answer)
    this.waiting = undefined
    this.blocks = []
  }

  private take(record: Record<string, unknown>) {
    this.hasSpoken = true
    const said = saidByClaude(record)
    const { result, failure } = said
    this.blocks.push(...sentencesOf(said).filter((text) => text.trim()))
    if (result === undefined) return
    const text = result.trim() ? result : this.blocks.join('\n')
    if (failure) this.answer(failedAnswer('claude', text, `ответ с ошибкой: ${failure}`))
    else this.answer({ ok: true, text })
  }

  private ended({ code, stderr }: { code: number | null; stderr: string }) {
    this.program = undefined
    const answer = failedAnswer('claude', stderr, `Claude Code завершился с кодом ${code}`)
    this.answer(!this.hasSpoken && optionRejected(stderr) ? { ...answer, rejectedFlag: true } : answer)
  }
}
