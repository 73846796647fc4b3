import { StringDecoder } from 'node:string_decoder'
import { findProgram, ownEnvironment, startProgram } from '#main/base/processes'
import { closeCodexSnapshots } from '#main/programs/sessions'
import { withDeadline } from '#shared/base'
import type { Provider } from './arguments.ts'

/** A line that is longer is no record of the program's. */
const LONGEST_LINE = 20_000_000

export interface Start {
  engine: Provider
  args: readonly string[]
  /** All that the program reads. */
  input: string
  /** A folder of the application: in a project, the project's own settings and programs could run. */
  cwd: string
  /** Added to the application's own environment. */
  env?: Record<string, string>
  signal: AbortSignal
  timeoutMs?: number
  /** A program that has printed more characters is ended. */
  mostOutput?: number
  onLine(line: string): void
}

export const findEngine = (engine: Provider) => findProgram(engine, { env: ownEnvironment() })

interface End {
  /** Nothing after a stop, a signal or a failed start. */
  code: number | null
  stderr: string
  /** The program took too long, and was ended. */
  isLate?: true
}

/** Lets an agent program answer one question and end. */
export async function runToEnd(path: string, start: Start): Promise<End> {
  const { engine, args, input, cwd, signal, onLine } = start
  const { timeoutMs = Number.POSITIVE_INFINITY, mostOutput = Number.POSITIVE_INFINITY } = start
  const env = { ...ownEnvironment(), ...start.env }
  if (engine === 'codex') await closeCodexSnapshots(env)
  if (signal.aborted) return { code: null, stderr: '' }
  const program = startProgram(path, args, { cwd, env })
  const kill = () => program.kill()
  signal.addEventListener('abort', kill)

  const decoder = new StringDecoder('utf8')
  let length = 0
  let rest = ''
  program.stdout.on('data', (piece: Buffer) => {
    if (length > mostOutput) return kill()
    const text = decoder.write(piece)
    length += text.length
    const lines = (rest + text).split('\n')
    rest = lines.pop() ?? ''
    for (const line of lines) onLine(line)
    if (rest.length > LONGEST_LINE) rest = ''
  })
  program.closeInput(input)
  try {
    const exit = await withDeadline(program.exited, timeoutMs, kill)
    if (!exit) return { code: null, stderr: '', isLate: true }
    onLine(rest + decoder.end())
    return exit
  } finally {
    signal.removeEventListener('abort', kill)
  }
}
