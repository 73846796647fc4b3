import { type ChildProcess, spawn, spawnSync } from 'node:child_process'
import { once } from 'node:events'
import { mkdtempSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { removeFolder } from '../../remove-folder.ts'
import { until } from './application.ts'

export interface TestKeyring {
  /** What an application of this desktop session finds in its environment. */
  env: { DBUS_SESSION_BUS_ADDRESS: string }
  close(): Promise<void>
}

/** Asking for the service itself would make the bus start another one, which is locked. */
const ASK_OWNER = [
  '--print-reply',
  '--dest=org.freedesktop.DBus',
  '/org/freedesktop/DBus',
  'org.freedesktop.DBus.NameHasOwner',
  'string:org.freedesktop.secrets',
]

/** A desktop session of its own with an unlocked key ring. */
export async function startKeyring(): Promise<TestKeyring> {
  const folder = mkdtempSync(join(tmpdir(), 'yelto-keyring-'))
  const bus = spawn('dbus-daemon', ['--session', '--nofork', '--print-address', `--address=unix:dir=${folder}`], {
    stdio: ['ignore', 'pipe', 'inherit'],
  })
  const [address] = await once(bus.stdout, 'data')
  const env = { DBUS_SESSION_BUS_ADDRESS: String(address).trim() }
  const service = spawn('gnome-keyring-daemon', ['--foreground', '--unlock', '--components=secrets'], {
    stdio: ['pipe', 'ignore', 'ignore'],
    env: { PATH: process.env.PATH, HOME: folder, XDG_DATA_HOME: folder, XDG_RUNTIME_DIR: folder, ...env },
  })
  service.stdin.end('password')
  await until('the key ring', () =>
    spawnSync('dbus-send', ASK_OWNER, { env: { PATH: process.env.PATH, ...env }, encoding: 'utf8' }).stdout.includes(
      'true',
    ),
  )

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
      removeFolder(folder)
    },
  }
}
