import { execFile, spawn } from 'node:child_process'
import { once } from 'node:events'
import { existsSync } from 'node:fs'
import { join } from 'node:path'
import { promisify } from 'node:util'
import { until } from './application.ts'

/** A sound server with a microphone that hears nothing; it knows who listens. Start with its `env`. */
export async function startSoundServer(folder: string) {
  const socket = join(folder, 'sound')
  const env = { PULSE_SERVER: `unix:${socket}`, XDG_RUNTIME_DIR: folder }
  const parts = ['null-source', 'null-sink', `native-protocol-unix auth-anonymous=1 socket=${socket}`]
  const server = spawn(
    'pulseaudio',
    ['-n', '--daemonize=no', '--exit-idle-time=-1', ...parts.flatMap((part) => ['-L', `module-${part}`])],
    { stdio: 'ignore', env: { ...process.env, ...env, HOME: folder } },
  )
  await until('the sound server', () => existsSync(socket))
  return {
    env,
    /** How many programs hold the microphone. */
    async listeners(): Promise<number> {
      const { stdout } = await promisify(execFile)('pactl', ['list', 'short', 'source-outputs'], {
        env: { ...process.env, ...env },
      })
      return stdout.split('\n').filter(Boolean).length
    },
    async close() {
      const ended = once(server, 'exit')
      server.kill()
      await ended
    },
  }
}
