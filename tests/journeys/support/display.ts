import { type ChildProcess, spawn } from 'node:child_process'
import { once } from 'node:events'
import type { Readable } from 'node:stream'

export interface TestDisplay {
  /** Value for the variable DISPLAY. */
  name: string
  close(): Promise<void>
}

async function end(child: ChildProcess) {
  if (child.exitCode !== null || child.signalCode !== null) return
  const ended = once(child, 'exit')
  child.kill()
  await ended
}

/** A screen of its own with a small window manager, so that windows are real and disturb nobody. */
export async function startDisplay(size = '1400x900x24'): Promise<TestDisplay> {
  // The server looks for a free number itself and writes it to descriptor 3.
  const server = spawn('Xvfb', ['-displayfd', '3', '-screen', '0', size, '-nolisten', 'tcp'], {
    // It reports every number that was taken.
    stdio: ['ignore', 'ignore', 'ignore', 'pipe'],
  })
  const failed = once(server, 'exit').then(([code]) => {
    throw new Error(`Xvfb ended with code ${code}`)
  })
  failed.catch(() => {})
  const [number] = await Promise.race([once(server.stdio[3] as Readable, 'data'), failed])
  const name = `:${String(number).trim()}`
  const manager = spawn('openbox', [], { stdio: 'ignore', env: { ...process.env, DISPLAY: name } })
  return {
    name,
    async close() {
      await end(manager)
      await end(server)
    },
  }
}
