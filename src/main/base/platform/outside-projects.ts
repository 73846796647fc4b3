// Version managers such as mise and asdf put a shim for each program on the PATH. It starts the version that the working
// folder names, and a stranger's project may name a program of its own. So what starts there before the user trusts it
// gets the programs that are his everywhere else.

import { mkdir, open, realpath } from 'node:fs/promises'
import { basename, delimiter, dirname, isAbsolute, join, resolve } from 'node:path'
import { PRIVATE_FOLDER, platform } from '#shared/platform'
import { globalPath } from './data-roots.ts'
import { outputOf } from './programs.ts'

/** What is started in projects by itself; `npm` and `npx` lie beside `node`. */
const PROGRAMS = ['node', 'claude', 'codex', 'opencode']

/** Version managers, which all answer `which`. A shim is a link to its manager or a short script that calls it. */
const MANAGERS = 'mise|asdf|volta|nodenv'
const LINKED = new RegExp(`^(${MANAGERS})\\b`)
const CALLED = new RegExp(`\\b(${MANAGERS})(?:\\.exe)?["']?\\s+(?:exec|x|run)\\b`)
const SCRIPT_BYTES = 1024

/** The user may choose other versions at any time. */
const REMEMBERED_MS = 60_000

/** An empty folder, for what would obey the settings of the folder in which it starts. */
export async function folderOutsideProjects(): Promise<string> {
  const folder = globalPath('outside-projects')
  await mkdir(folder, { recursive: true, mode: PRIVATE_FOLDER })
  return folder
}

async function startOf(path: string): Promise<string> {
  const file = await open(path)
  try {
    const { buffer, bytesRead } = await file.read(Buffer.alloc(SCRIPT_BYTES))
    return buffer.toString('latin1', 0, bytesRead)
  } finally {
    await file.close()
  }
}

async function managerBehind(program: string): Promise<string | null> {
  const real = await realpath(program)
  const linked = LINKED.exec(basename(real))?.[1]
  if (linked) return join(dirname(real), platform.exeName(linked))
  const called = CALLED.exec(await startOf(real))?.[1]
  return called ? platform.findExecutable(called, process.env) : null
}

/** Where the shim of a program lies, and the program that it starts outside of projects, if any. */
async function behindShim(name: string, path: string, cwd: string) {
  const shim = platform.findExecutable(name, { ...process.env, PATH: path })
  const manager = shim && (await managerBehind(shim).catch(() => null))
  if (!manager) return undefined
  const answer = await outputOf(manager, ['which', name], { cwd }).catch(() => undefined)
  const program = answer?.out.trim().split('\n', 1)[0] ?? ''
  return { shims: dirname(shim), program: isAbsolute(program) ? program : undefined }
}

async function pastShims(path: string): Promise<string> {
  const cwd = await folderOutsideProjects()
  const found = (await Promise.all(PROGRAMS.map((name) => behindShim(name, path, cwd)))).filter(
    (each) => each !== undefined,
  )
  const chosen = found.flatMap(({ program }) => (program ? dirname(program) : []))
  // Where only projects name a version, a stranger's would.
  const unsafe = found.flatMap(({ shims, program }) => (program ? [] : shims))
  const others = path.split(delimiter).filter((folder) => !unsafe.includes(resolve(folder)))
  return [...new Set([...chosen, ...others])].join(delimiter)
}

let known: { path: string; askedAt: number; answer: Promise<string> } | undefined

/** The PATH for programs that start in a project which the user doesn't trust. Without shims it is that of this process. */
export function pathOutsideProjects(): Promise<string> {
  const { PATH: path = '' } = process.env
  if (known?.path !== path || Date.now() - known.askedAt > REMEMBERED_MS) {
    known = { path, askedAt: Date.now(), answer: pastShims(path) }
  }
  return known.answer
}
