import { type ChildProcess, spawn } from 'node:child_process'
import { once } from 'node:events'
import type { Readable } from 'node:stream'
import { connectScreen } from './application.ts'
import { onScreen } from './screen.ts'
import { placeDisplays, spawnServerWithOutputs } from './two-displays.ts'

/** A request to the X server, and its field for keys that are held down. */
const CHANGE_KEYBOARD = 102
const AUTO_REPEAT = 1 << 7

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

async function failureOf(child: ChildProcess): Promise<never> {
  const [code] = await once(child, 'exit')
  throw new Error(`${child.spawnfile} ended with code ${code}`)
}

/** The server looks for a free number itself and writes it to descriptor 3. */
const spawnServer = (size: string) =>
  spawn('Xvfb', ['-displayfd', '3', '-screen', '0', size, '-noreset', '-nolisten', 'tcp'], {
    // Its errors stay unread: the server reports every number that was taken.
    stdio: ['ignore', 'ignore', 'ignore', 'pipe'],
  })

/**
 * A screen of its own with a small window manager, so that windows are real and disturb nobody. With several sizes there
 * are as many displays, from the left to the right.
 */
export async function startDisplay(size = '1400x900x24', ...others: string[]): Promise<TestDisplay> {
  const server = others.length > 0 ? spawnServerWithOutputs() : spawnServer(size)
  const [number] = await Promise.race([once(server.stdio[3] as Readable, 'data'), failureOf(server)])
  const name = `:${String(number).trim()}`
  if (others.length > 0) await placeDisplays(name, [size, ...others])
  // With the first key of a display the server changes its keyboard, and the manager then binds its own keys anew: a
  // key that came in between would be lost.
  await onScreen(name, 'xdotool', 'key', 'shift')
  const manager = spawn('openbox', ['--startup', 'echo ready'], {
    stdio: ['ignore', 'pipe', 'ignore'],
    env: { ...process.env, DISPLAY: name },
  })
  // A window that opens before its manager has no title bar and no focus.
  await Promise.race([once(manager.stdout, 'data'), failureOf(manager)])
  // A tool that has to wait for the processor between pressing a key and letting it go would type it many times.
  const x = await connectScreen(name)
  await x.attempt(CHANGE_KEYBOARD, [AUTO_REPEAT, 0]).finally(x.close)
  return {
    name,
    async close() {
      await end(manager)
      await end(server)
    },
  }
}
