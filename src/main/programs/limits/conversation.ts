import { spawn } from 'node:child_process'
import { homedir } from 'node:os'
import { admitProgram } from '#main/base/processes'
import { codexMayEnd, codexTakesSessionsIn } from '#main/programs/sessions'
import { objectOnly, parsedOrNothing } from '#shared/base'
import { encodeFrame, platform } from '#shared/platform'
import type { ProgramLaunch } from './launch.ts'

/** No answer is longer; a program may print without end. */
const OUTPUT_LIMIT = 1_000_000

export type Message = Record<string, unknown>

interface Refusals {
  late: string
  notStarted?: string
  deaf?: string
  ended(code: number | null): string
}

/** What is said to a program, and what makes up its answer. Whatever throws ends the conversation. */
export interface Conversation<Answer> {
  launch: ProgramLaunch
  env: Record<string, string | undefined>
  timeoutMs: number
  /** How long the program may take to end by itself once it has answered. */
  graceMs: number
  isCodex?: true
  refusals: Refusals
  /** The first messages; without them the program's input is closed at once. */
  hello?: readonly object[]
  /** Takes a message of the program; answers once all is known. */
  take?(message: Message, send: (message: object) => void): Answer | undefined
  /** Reads what is left of the output when the program has ended. */
  read?(output: string): Answer | undefined
}

/** By process: whether it can be killed without harm. */
const running = new Map<number, () => boolean>()

/** Ends every program that is still being asked, but for those that end by themselves once this process is gone. */
export const endConversations = (): Promise<void> =>
  platform.killProcessTrees([...running].flatMap(([pid, mayEnd]) => (mayEnd() ? pid : [])))

/** Starts a program, gets one answer out of it, and leaves no process behind. */
export function converse<Answer>(talk: Conversation<Answer>): Promise<Answer> {
  const { launch, refusals, hello, take, read } = talk
  return new Promise((resolve, reject) => {
    const env = { ...talk.env, ...launch.env }
    const admitted = admitProgram(env)
    const child = spawn(launch.file, launch.args, {
      cwd: homedir(),
      env,
      shell: launch.shell,
      windowsHide: true,
      windowsVerbatimArguments: launch.verbatim,
    })
    admitted(child)
    const { pid, stdin, stdout, stderr } = child
    if (pid) running.set(pid, () => !talk.isCodex || !codexTakesSessionsIn(env))
    let rest = ''
    let over = false

    const kill = async () => {
      if (talk.isCodex) await codexMayEnd(env)
      // First of all: a program that ends because its input does leaves behind what it has started.
      if (pid && running.has(pid)) await platform.killProcessTree(pid)
      for (const pipe of [stdin, stdout, stderr]) pipe.destroy()
    }
    const settle = (tell: () => void, graceMs = 0) => {
      if (over) return
      over = true
      clearTimeout(deadline)
      tell()
      if (graceMs === 0) return void kill()
      stdin.end()
      const ending = setTimeout(kill, graceMs)
      child.once('exit', () => clearTimeout(ending))
    }
    const fail = (error: Error) => settle(() => reject(error))
    const answer = (found: Answer) => settle(() => resolve(found), talk.graceMs)
    const deadline = setTimeout(() => fail(new Error(refusals.late)), talk.timeoutMs)
    const send = (message: object) => stdin.write(encodeFrame(message))

    const takeLines = () => {
      const lines = rest.split('\n')
      rest = lines.pop() ?? ''
      for (const line of lines) {
        const message = over ? undefined : objectOnly(parsedOrNothing(line))
        const found = message && take?.(message, send)
        if (found !== undefined) answer(found)
      }
    }
    /** Whatever a step throws is the reason of the failure. */
    const guarded = (step: () => void) => {
      try {
        step()
      } catch (error) {
        fail(error as Error)
      }
    }

    stdout.setEncoding('utf8').on('data', (piece: string) => {
      if (over) return
      rest += piece
      if (take) guarded(takeLines)
      if (rest.length > OUTPUT_LIMIT) fail(new Error('Слишком большой ответ CLI.'))
    })
    stderr.resume()
    child.once('exit', () => pid && running.delete(pid))
    child.once('error', (error) => fail(new Error(refusals.notStarted ?? error.message)))
    stdin.on('error', (error) => fail(new Error(refusals.deaf ?? error.message)))
    // The last output may still be on its way when the process has ended.
    child.once('close', (code) =>
      guarded(() => {
        const found = over ? undefined : read?.(rest)
        if (found === undefined) fail(new Error(refusals.ended(code)))
        else answer(found)
      }),
    )
    for (const message of hello ?? []) send(message)
    if (!hello) stdin.end()
  })
}
