import { randomUUID } from 'node:crypto'
import { accessSync, constants, mkdirSync, statSync, writeFileSync } from 'node:fs'
import { constants as system } from 'node:os'
import { delimiter, dirname, resolve } from 'node:path'
import { StringDecoder } from 'node:string_decoder'
import type { ReadStream } from 'node:tty'
import { type IPty, spawn } from 'node-pty'
import {
  firstProcessFile,
  leaveProgramUnit,
  PRIVATE_FILE,
  PRIVATE_FOLDER,
  platform,
  SPAWN_MARK,
} from '#shared/platform'
import type { ProgramEnd } from '#shared/programs/terminals'
import { withClosedDescriptors } from './closed-descriptors.ts'
import type { PtyProcess, PtySpawnSpec } from './spec.ts'
import { readToTheEnd, TerminalInput } from './unix-terminal.ts'

const TERMINAL_TYPE = 'xterm-256color'

/**
 * Killed within ten seconds, Claude Code starts with its old display the next time, and after several times for good. Its
 * shell may need a while before that.
 */
const STARTING_MS = 30_000
const COUNTS_STARTS = /\bclaude\b/

/** Members of node-pty's terminal that its types do not declare. */
type Handle = IPty & {
  fd: number
  _socket: ReadStream
  /** Windows: reads the pseudo-console's output in the background and outlives it unless it is ended */
  _agent?: { _conoutSocketWorker?: { dispose(): void } }
}

const conptyDllProcesses = new WeakSet<PtyProcess>()

/** The process runs on node-pty's bundled ConPTY library (Windows). */
export const usesConptyDll = (process: PtyProcess): boolean => conptyDllProcesses.has(process)

/** Starts a pane's program; throws a text for the user when it cannot be started. */
export function spawnPtyProcess(spec: PtySpawnSpec): PtyProcess {
  const started = platform.isWindows ? spawnOnWindows(spec) : spawnOnUnix(spec)
  if (platform.isWindows || platform.isMac) noteFirstProcess(spec, started)
  return started
}

function noteFirstProcess({ paneId, env }: PtySpawnSpec, { pid }: PtyProcess): void {
  if (!env.YELTO_CONTROL_FILE) return
  const file = firstProcessFile(env.YELTO_CONTROL_FILE, paneId)
  try {
    mkdirSync(dirname(file), { recursive: true, mode: PRIVATE_FOLDER })
    writeFileSync(file, String(pid), { mode: PRIVATE_FILE })
  } catch {} // on a full disk the pane matters more
}

const spawnRaw = ({ file, args, cols, rows, cwd, env }: PtySpawnSpec, useConptyDll = false): Handle =>
  spawn(file, args, { name: TERMINAL_TYPE, cols, rows, cwd, env, useConptyDll }) as Handle

function spawnOnUnix(spec: PtySpawnSpec): PtyProcess {
  checkStart(spec)
  const pty = spawnRaw(withClosedDescriptors({ ...spec, env: { ...spec.env, [SPAWN_MARK]: randomUUID() } }))
  // Ubuntu and Fedora end whole units when the memory runs out: not all panes for the one that has grown.
  void leaveProgramUnit(undefined, pty.pid)
  const input = new TerminalInput(pty.fd)
  const utf8 = new StringDecoder()
  const startedAt = performance.now()
  let ended = false
  // Bytes, so that one decoder sees the stream to its very end; the terminal itself stays in UTF-8 mode.
  pty._socket.setEncoding('latin1')
  readToTheEnd(pty._socket, pty.fd, () => {
    ended = true
    input.close()
  })
  return {
    pid: pty.pid,
    isStarting: () => COUNTS_STARTS.test(spec.agentCommand ?? '') && performance.now() - startedAt < STARTING_MS,
    keepsHistory: spec.agentCommand === null,
    write: (data) => input.write(data),
    resize: (cols, rows) => {
      if (!ended) pty.resize(cols, rows)
    },
    pause: () => pty.pause(),
    resume: () => pty.resume(),
    kill: () => {
      if (!ended) pty.kill()
    },
    onData: (handler) => void pty.onData((bytes) => handler(utf8.write(Buffer.from(bytes, 'latin1')))),
    onExit: (handler) => void pty.onExit(({ exitCode, signal }) => handler(signal ? endBy(signal) : { exitCode })),
  }
}

/** For a program killed by a signal node-pty reports exit code 0 and the signal's number. */
function endBy(signal: number): ProgramEnd {
  const [name] = Object.entries(system.signals).find(([, number]) => number === signal) ?? [String(signal)]
  return { exitCode: 128 + signal, signal: name }
}

function spawnOnWindows(spec: PtySpawnSpec): PtyProcess {
  let pty: Handle | undefined
  if (spec.tryConptyDll) {
    try {
      pty = spawnRaw(spec, true)
    } catch {} // an older Windows: its own pseudo-console serves
  }
  const ownLibrary = pty !== undefined
  const handle = pty ?? spawnRaw(spec)
  const releaseReader = () => {
    try {
      handle._agent?._conoutSocketWorker?.dispose()
    } catch {} // the reader has ended by itself
  }
  handle.onExit(releaseReader)
  const process: PtyProcess = {
    pid: handle.pid,
    // There no program can be asked to end.
    isStarting: () => false,
    keepsHistory: false,
    write: (data) => handle.write(data),
    resize: (cols, rows) => handle.resize(cols, rows),
    pause: () => handle.pause(),
    resume: () => handle.resume(),
    kill: () => {
      handle.kill()
      releaseReader()
    },
    onData: (handler) => void handle.onData(handler),
    onExit: (handler) => void handle.onExit(({ exitCode }) => handler({ exitCode })),
  }
  if (ownLibrary) conptyDllProcesses.add(process)
  return process
}

/** On macOS and Linux a missing program or folder is no error of the start: the pane would only close again. */
function checkStart({ file, cwd, env }: PtySpawnSpec): void {
  if (!isUsable(cwd, 'folder')) throw new Error(`папка «${cwd}» не найдена или недоступна`)
  const places = file.includes('/') ? [cwd] : (env.PATH ?? '/usr/bin:/bin').split(delimiter)
  if (!places.some((place) => isUsable(resolve(cwd, place, file), 'program'))) {
    throw new Error(`программа «${file}» не найдена или не может быть запущена`)
  }
}

function isUsable(path: string, kind: 'folder' | 'program'): boolean {
  try {
    accessSync(path, constants.X_OK)
    return statSync(path).isDirectory() === (kind === 'folder')
  } catch {
    return false
  }
}
