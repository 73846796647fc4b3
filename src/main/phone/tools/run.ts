import { execFile } from 'node:child_process'
import { messageOf } from '#shared/base'

const OUTPUT_LIMIT = 64 * 1024 * 1024

interface RunOptions {
  /** 30 seconds when not given. */
  timeoutMs?: number
  cwd?: string
  env?: NodeJS.ProcessEnv
  input?: string
  signal?: AbortSignal
}

interface Outcome<Output> {
  /** None when the program did not start or was stopped. */
  code: number | null
  stdout: Output
  /** What the program complained about, or why it did not start. */
  stderr: string
}

/** Never rejects. */
export function runForBytes(bin: string, args: readonly string[], options: RunOptions = {}): Promise<Outcome<Buffer>> {
  const { timeoutMs = 30_000, input = '', ...rest } = options
  const limits = { ...rest, timeout: timeoutMs, killSignal: 'SIGKILL', maxBuffer: OUTPUT_LIMIT } as const
  return new Promise((resolve) => {
    const finish = (error: Error | null, stdout: Buffer, stderr: string) => {
      const code = error ? Number((error as { code?: unknown }).code ?? Number.NaN) : 0
      if (Number.isInteger(code)) resolve({ code, stdout, stderr })
      else resolve({ code: null, stdout, stderr: stderr || messageOf(error) })
    }
    try {
      const child = execFile(bin, args, { ...limits, encoding: 'buffer', windowsHide: true }, (error, stdout, stderr) =>
        finish(error, stdout, stderr.toString()),
      )
      child.stdin?.on('error', () => {}).end(input) // its exit tells why it did not read
    } catch (error) {
      // An argument that no program can get, such as one with a zero byte.
      finish(error as Error, Buffer.alloc(0), '')
    }
  })
}

/** Never rejects. */
export async function run(bin: string, args: readonly string[], options?: RunOptions): Promise<Outcome<string>> {
  const outcome = await runForBytes(bin, args, options)
  return { ...outcome, stdout: outcome.stdout.toString() }
}
