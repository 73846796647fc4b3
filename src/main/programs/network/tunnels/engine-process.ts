import { spawn } from 'node:child_process'
import { once } from 'node:events'
import { mkdir, readdir, readFile, rm, writeFile } from 'node:fs/promises'
import { connect } from 'node:net'
import { join } from 'node:path'
import { setTimeout as pause } from 'node:timers/promises'
import { stripVTControlCharacters } from 'node:util'
import type { ParsedProxy } from '#main/base/http'
import { guardLoopbackPort } from '#main/base/platform'
import { messageOf, settledWithin } from '#shared/base'
import { PRIVATE_FILE, PRIVATE_FOLDER, pidAlive, platform } from '#shared/platform'
import { type Entrance, engineConfig, secretsOf } from './engine-config.ts'

const POLL_MS = 50
const EXIT_MS = 2000
const LOG_LENGTH = 16_000
const REASON_LENGTH = 200

export interface EngineRun {
  engine: { path: string; version: string }
  /** Holds `<id>.pid` and `<id>.log`. */
  folder: string
  id: string
  proxy: ParsedProxy
  entrance: Entrance
  /** How long the engine may take to open the port. */
  startMs: number
  /** The engine ended by itself after it had been up. */
  onDeath(reason: string): void
}

function accepts(port: number): Promise<boolean> {
  const socket = connect(port, '127.0.0.1')
  return once(socket, 'connect')
    .then(
      () => true,
      () => false,
    )
    .finally(() => socket.destroy())
}

export async function startEngine(run: EngineRun): Promise<{ stop(): Promise<void> }> {
  const { engine, folder, id, proxy, entrance } = run
  const { port } = entrance
  const config = engineConfig(proxy, entrance, engine.version)
  const pidFile = join(folder, `${id}.pid`)
  await mkdir(folder, { recursive: true, mode: PRIVATE_FOLDER })

  // The configuration holds the proxy's keys, so it goes through a pipe and never into a file.
  const { bin, args, verbatim } = platform.spawnPlan(engine.path, ['run', '-c', 'stdin', '-D', folder])
  const child = spawn(bin, args, {
    stdio: ['pipe', 'ignore', 'pipe'],
    windowsHide: true,
    windowsVerbatimArguments: verbatim,
  })
  child.stdin.on('error', () => {}).end(JSON.stringify(config)) // its exit tells why it did not read
  let printed = ''
  child.stderr.setEncoding('utf8').on('data', (piece: string) => {
    printed = (printed + piece).slice(-LOG_LENGTH)
  })
  const pidWritten = child.pid ? writeFile(pidFile, String(child.pid), { mode: PRIVATE_FILE }) : undefined

  let up = false
  let death: string | undefined
  const ended = Promise.allSettled([once(child, 'close'), pidWritten]).then(async ([closed]) => {
    const log = secretsOf(config).reduce(
      (rest, secret) => rest.replaceAll(secret, '•••'),
      stripVTControlCharacters(printed),
    )
    const last = closed.status === 'rejected' ? messageOf(closed.reason) : log.trim().split('\n').at(-1)
    await Promise.allSettled([rm(pidFile), writeFile(join(folder, `${id}.log`), log, { mode: PRIVATE_FILE })])
    death = `sing-box завершился${last ? `: ${last.slice(0, REASON_LENGTH)}` : ''}`
    if (up) run.onDeath(death)
  })

  guardLoopbackPort(port, ended)

  async function stop() {
    up = false
    child.kill()
    await settledWithin(ended, EXIT_MS)
    child.kill('SIGKILL')
  }

  const deadline = Date.now() + run.startMs
  while (!(await accepts(port)) && !death && Date.now() < deadline) await pause(POLL_MS)
  if (death) throw new Error(death)
  if (!(await accepts(port))) {
    await stop()
    throw new Error('sing-box не открыл порт вовремя')
  }
  up = true
  return { stop }
}

/** Ends the engines that a killed application left behind: nothing leads to them any more. */
export async function sweepEngines(folder: string): Promise<void> {
  const names = await readdir(folder).catch(() => [])
  for (const name of names.filter((each) => each.endsWith('.pid'))) {
    const pid = Number(await readFile(join(folder, name), 'utf8').catch(() => 0))
    // The number may belong to another program by now.
    const runs = async () => pidAlive(pid) && (await platform.processCommandLine(pid)).includes(folder)
    if (await runs()) await platform.killProcessTree(pid)
    const deadline = Date.now() + EXIT_MS
    while (Date.now() < deadline && (await runs())) await pause(POLL_MS)
    await rm(join(folder, name), { force: true })
  }
}
