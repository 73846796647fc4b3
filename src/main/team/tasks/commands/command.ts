import { spawn } from 'node:child_process'
import { activatedIn, cargoEnvironment, goEnvironment, runGit } from '#main/base/git'
import { pathInProject } from '#main/base/platform'
import { endWithApplication, hasOutsideEnvironments, IN_TASK_COPY } from '#main/base/processes'
import { afterAwake } from '#main/base/timing'
import { decodeOutput, platform, requireFolder } from '#shared/platform'
import { outputText } from '#shared/programs/terminals'
import type { CommandResult } from '#shared/team/tasks'
import { bareEnvironment } from '../environment.ts'
import { projectCommandPlan } from './plan.ts'

const OUTPUT_KEPT = 64_000
/** What a command leaves running, such as a compiler's server, holds its pipes. It gets this long to let go of them. */
const LAST_WORDS_MS = 2000

/** A letter of UTF-8 has at most so many. */
const LETTER_BYTES = 4

const PORT_NAME = /^YELTO_PORT_[A-Z0-9_]{1,40}$/

const isPort = (value: string) => /^\d{4,5}$/.test(value) && Number(value) >= 1024 && Number(value) <= 65_535

/**
 * Where CI is set, electron-builder uploads what it builds to the release that the user prepares, and fails without the login for
 * that. Not for a pull request, which it knows by the first variable, and which the result of a task is too. Without the second
 * one it would leave that unsigned, and many a Mac doesn't start such an application.
 */
async function withoutUpload(folder: string): Promise<Record<string, string>> {
  const search = ['--no-literal-pathspecs', 'grep', '-q', '-F', '-e', '"electron-builder"', '--', ':/*package.json']
  const isUsed = await runGit(folder, search).then(
    () => true,
    () => false,
  )
  return isUsed ? { BITRISE_PULL_REQUEST: '1', CSC_FOR_PULL_REQUEST: 'true' } : {}
}

async function environmentFor(
  folder: string,
  path: string | undefined,
  approved: readonly string[],
  ports: Readonly<Record<string, string>>,
  source: NodeJS.ProcessEnv,
) {
  const env: Record<string, string> = {
    CI: '1',
    NO_COLOR: '1',
    ...bareEnvironment(process.env),
    ...(path && { PATH: path }),
    ...(await goEnvironment(folder)),
    ...(await cargoEnvironment(folder)),
    ...(await withoutUpload(folder)),
  }
  if (hasOutsideEnvironments(folder)) Object.assign(env, IN_TASK_COPY)
  for (const name of approved) {
    const value = source[name]
    if (value !== undefined) env[name] = value
  }
  Object.assign(env, await activatedIn(folder, env))
  for (const [name, port] of Object.entries(ports)) {
    if (!PORT_NAME.test(name) || !isPort(port)) throw new Error('Некорректный runtime-порт')
    env[name] = port
  }
  return env
}

/**
 * What a command has written under Windows, with a letter for each byte: most programs write in UTF-8, and Windows itself in
 * the code page of the console.
 */
function readable(bytes: string): string {
  const lines = bytes.split('\n').map((line) => decodeOutput(Buffer.from(line, 'latin1'), true))
  return lines.join('\n').slice(-OUTPUT_KEPT)
}

/**
 * Runs a command of the project that the user approved. It gets no variable that wasn't approved too, and ends with all
 * that it started: at the time limit (0 is none), at the signal, or with the application.
 */
export async function runQualityCommand(
  folder: string,
  command: string,
  timeoutMs: number,
  signal: AbortSignal,
  approvedNames: readonly string[] = [],
  runtimePorts: Readonly<Record<string, string>> = {},
  source: NodeJS.ProcessEnv = process.env,
): Promise<CommandResult> {
  const startedAt = Date.now()
  const path = await pathInProject(folder)
  const env = await environmentFor(folder, path, approvedNames, runtimePorts, source)
  // Nothing is awaited from here until the command can be stopped.
  if (signal.aborted) throw new Error('Проверка остановлена')
  requireFolder(folder)
  const plan = projectCommandPlan(command, platform.id)
  const child = spawn(plan.bin, plan.args, {
    cwd: folder,
    env,
    stdio: ['ignore', 'pipe', 'pipe'],
    detached: plan.detached,
    windowsVerbatimArguments: plan.verbatim,
    windowsHide: true,
  })
  const { pid } = child
  const release = pid && plan.detached ? endWithApplication(pid) : undefined

  const { isWindows } = platform
  const kept = isWindows ? OUTPUT_KEPT * LETTER_BYTES : OUTPUT_KEPT
  let output = ''
  for (const stream of [child.stdout, child.stderr]) {
    stream.setEncoding(isWindows ? 'latin1' : 'utf8').on('data', (piece: string) => {
      output = (output + piece).slice(-kept)
    })
  }
  const kill = async () => {
    if (!pid) return
    await platform.killProcessTree(pid)
    // A program that left the tree may still hold the pipes, and would keep the command from ending.
    child.stdout.destroy()
    child.stderr.destroy()
  }
  let timedOut = false
  const atLimit = () => {
    timedOut = true
    void kill()
  }
  const limit = timeoutMs > 0 ? afterAwake(timeoutMs, atLimit) : undefined
  let lastWords: NodeJS.Timeout | undefined
  child.on('exit', () => {
    if (!limit) return // a preview may go on behind the program that started it
    limit.cancel()
    lastWords = setTimeout(kill, LAST_WORDS_MS)
  })
  signal.addEventListener('abort', kill, { once: true })

  try {
    const code = await new Promise<number | null>((resolve, reject) => {
      child.on('error', reject)
      child.on('close', resolve)
    })
    const ending = timedOut ? '\nПревышено время проверки' : signal.aborted ? '\nОстановлено' : ''
    const ok = code === 0 && !ending
    // Many a script colours its words whatever the variables say.
    const words = outputText(isWindows ? readable(output) : output)
    return { command, ok, output: words + ending, durationMs: Date.now() - startedAt }
  } finally {
    limit?.cancel()
    clearTimeout(lastWords)
    signal.removeEventListener('abort', kill)
    release?.()
  }
}
