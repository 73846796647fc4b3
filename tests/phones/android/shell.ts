import { execFile } from 'node:child_process'
import type { Duplex } from 'node:stream'
import { promisify } from 'node:util'

const HARMLESS = /^[\w@%+=:,./? -]*$/

/** The line as a real shell reads it: what was not quoted well becomes a command there, or is expanded. */
export async function wordsOf(line: string): Promise<string[]> {
  if (HARMLESS.test(line)) return line.split(' ').filter(Boolean)
  const { stdout } = await promisify(execFile)('/bin/sh', ['-c', `printf '%s\\0' ${line}`], {
    env: { PATH: '' },
  }).catch((error: { stderr: string }) => ({ stdout: `the shell failed\0${error.stderr}\0` }))
  return stdout.split('\0').slice(0, -1)
}

export interface Answer {
  out?: string | Buffer
  error?: string
  code?: number
}

/** A stream of the phone's shell: `adb shell` marks its parts, `adb exec-out` gets the bare output. */
export function shellOutput(stream: Duplex, marked: boolean) {
  const part = (id: number, content: string | Buffer) => {
    const data = Buffer.from(content)
    const head = Buffer.alloc(5)
    head[0] = id
    head.writeUInt32LE(data.length, 1)
    if (!stream.destroyed) stream.write(marked ? Buffer.concat([head, data]) : data)
  }
  return {
    /** The command says this, and goes on. */
    complain: (error: string) => part(2, error),
    end({ out = '', error = '', code = 0 }: Answer) {
      if (out.length > 0) part(1, out)
      if (error) part(2, error)
      if (marked) part(3, Buffer.of(code))
      stream.end()
    },
  }
}
