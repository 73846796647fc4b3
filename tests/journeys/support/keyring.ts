import { type ChildProcess, spawn } from 'node:child_process'
import { once } from 'node:events'
import { mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import type { Readable } from 'node:stream'

export interface TestKeyring {
  /** What an application of this desktop session finds in its environment. */
  env: Record<string, string>
  close(): Promise<void>
}

const firstLine = async (stream: Readable) => String((await once(stream, 'data'))[0]).trim()

/** A desktop session of its own with an unlocked key ring. */
export async function startKeyring(): Promise<TestKeyring> {
  const folder = mkdtempSync(join(tmpdir(), 'yelto-keyring-'))
  const bus = spawn('dbus-daemon', ['--session', '--nofork', '--print-address', `--address=unix:dir=${folder}`], {
    stdio: ['ignore', 'pipe', 'inherit'],
  })
  const env = { DBUS_SESSION_BUS_ADDRESS: await firstLine(bus.stdout) }
  const service = spawn('gnome-keyring-daemon', ['--foreground', '--unlock', '--components=secrets'], {
    stdio: ['pipe', 'pipe', 'ignore'],
    env: { PATH: process.env.PATH, HOME: folder, XDG_DATA_HOME: folder, XDG_RUNTIME_DIR: folder, ...env },
  })
  service.stdin.end('password')
  await firstLine(service.stdout)

  const end = async (child: ChildProcess) => {
    const ended = once(child, 'exit')
    child.kill()
    await ended
  }
  return {
    env,
    async close() {
      await end(service)
      await end(bus)
      rmSync(folder, { recursive: true, force: true })
    },
  }
}
