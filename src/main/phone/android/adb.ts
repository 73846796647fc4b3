import { shellWord } from '#shared/platform'
import { PhoneError } from '../driver.ts'
import { type PhoneTools, run, runForBytes } from '../tools/index.ts'

const COMMAND_MS = 20_000

interface Limits {
  timeoutMs?: number
  signal?: AbortSignal
}

export type FindTool = Pick<PhoneTools, 'ensure'>

/** adb joins the words, and the phone's shell reads them anew: what comes from outside must stay one word. */
export const quoted = (text: string): string => shellWord(text.replaceAll('\0', ''))

/** The reason that a failed command printed. */
export const complaint = ({ stdout, stderr }: { stdout: string; stderr: string }): string =>
  (stderr.trim() || stdout.trim()).slice(0, 200)

/** adb, bound to one phone. */
export class Adb {
  constructor(
    private readonly tools: FindTool,
    readonly serial: string,
  ) {}

  async run(args: readonly string[], { timeoutMs = COMMAND_MS, signal }: Limits = {}) {
    return run(await this.program(), ['-s', this.serial, ...args], { timeoutMs, signal })
  }

  /** What a command printed on the phone, whatever became of it. */
  async ask(command: readonly string[], limits?: Limits): Promise<string> {
    return (await this.run(['shell', ...command], limits)).stdout
  }

  /** Lets the phone do something. Rejects when it says that it has not. */
  async tell(...command: string[]): Promise<void> {
    const outcome = await this.run(['shell', ...command])
    if (outcome.code === null || /^(?:adb|error): /m.test(outcome.stderr)) {
      throw new PhoneError('unreachable', `телефон не ответил adb: ${complaint(outcome)}`)
    }
    // Some of its programs fail with the code of success.
    if (outcome.code === 0 && !/^Error/m.test(outcome.stdout + outcome.stderr)) return
    throw new PhoneError('refused', `телефон не выполнил команду: ${complaint(outcome) || `код ${outcome.code}`}`)
  }

  async bytes(command: readonly string[]): Promise<Buffer> {
    const args = ['-s', this.serial, 'exec-out', ...command]
    const outcome = await runForBytes(await this.program(), args, { timeoutMs: COMMAND_MS })
    return outcome.stdout
  }

  program(): Promise<string> {
    return this.tools.ensure('adb')
  }
}
