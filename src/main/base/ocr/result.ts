import { execFile } from 'node:child_process'
import type { OcrResult } from '#shared/screenshots'

/** The time limit of one recognition. */
const OCR_HARD_MS = 8_000
const OUTPUT_BYTES = 8 * 1024 * 1024

export const failed = (error: string, ms = 0): OcrResult => ({ ok: false, blocks: [], ms, error })

export const msSince = (started: number): number => Math.round(performance.now() - started)

interface RunOptions {
  timeoutMs?: number
  signal?: AbortSignal
  env?: NodeJS.ProcessEnv
  input?: Uint8Array
}

/** A recogniser's output; rejects when it fails, hangs or is stopped, with what it said about that. */
export function run(file: string, args: string[], options: RunOptions = {}): Promise<string> {
  const { timeoutMs = OCR_HARD_MS, signal, env, input } = options
  return new Promise((done, fail) => {
    const limits = { timeout: timeoutMs, maxBuffer: OUTPUT_BYTES, windowsHide: true }
    const child = execFile(file, args, { ...limits, signal, env, encoding: 'utf8' }, (error, stdout, stderr) => {
      if (!error) done(stdout)
      else if (error.killed && !signal?.aborted) fail(new Error(`не уложилось в ${timeoutMs} мс`))
      else fail(new Error(stderr.trim() || error.message))
    })
    // A program that ends early takes no more input; why it ended is what counts.
    child.stdin?.on('error', () => {}).end(input)
  })
}
