import { open, realpath, stat } from 'node:fs/promises'
import { extname } from 'node:path'
import type { SystemOpener } from '#desktop'
import { fileToOpen, placeAfterCopy } from '#main/base/git'
import { isDocPath, isNetworkPath } from '#shared/base'
import { pathCandidates } from './path-candidates.ts'

/** Only a document modified within this time opens automatically. */
const DOC_FRESH_MS = 600_000
/** An agent that writes many documents must not flood the screen with windows. */
const AUTO_OPEN_BURST = 3
const AUTO_OPEN_WINDOW_MS = 60_000
const AUTO_OPEN_GAP_MS = 1_000
const AUTO_OPENED_KEPT = 2000

const BUNDLE = /\.(app|pkg|workflow|action)$/i
/** The first bytes of a script and of an ELF program. */
const PROGRAM_START = /^(?:#!|\x7fELF)/
const EXECUTABLE_SHOWN = 'исполняемый файл не открываем — показали его в папке'

export interface PathInfo {
  exists: boolean
  isDir: boolean
  mtimeMs?: number
}

export interface OpenDeps {
  system: SystemOpener
  /** Extensions of programs on this system, in lower case. */
  executableExtensions: ReadonlySet<string>
  isWindows: boolean
  autoOpenAllowed: () => boolean
  /** No program has taken the address: the user would wait for it in vain. */
  addressRefused(address: string): void
  now?: () => number
}

/** Everything that leaves the application for the system's other programs passes here. */
export interface Opener {
  /** Of any kind, such as one of another application: the caller has checked it. What doesn't open the user is told of. */
  openAddress(address: string): void
  /** A web or mail address; any other is ignored. */
  openExternalSafe(address: string): void
  isExecutablePath(path: string): boolean
  openPath(path: string): Promise<string>
  showInFolder(path: string): void
  pathInfo(path: string): Promise<PathInfo>
  /** `toOpen`: see `fileToOpen`. */
  pathResolve(text: string, cwd: string, toOpen?: boolean): Promise<PathInfo & { path: string }>
  openDoc(path: string): Promise<string>
}

async function look(path: string): Promise<PathInfo> {
  try {
    const found = await stat(path)
    return { exists: true, isDir: found.isDirectory(), mtimeMs: found.mtimeMs }
  } catch {
    return { exists: false, isDir: false }
  }
}

async function firstThere(paths: readonly string[]): Promise<(PathInfo & { path: string }) | undefined> {
  for (const path of paths) {
    const found = await look(path)
    if (found.exists) return { ...found, path }
  }
}

/** On Linux and macOS the mode makes a program. It alone does not tell: on a FAT drive every document has that mode. */
async function isProgramFile(path: string): Promise<boolean> {
  const found = await stat(path)
  if (!found.isFile() || (found.mode & 0o111) === 0) return false
  if (!extname(path)) return true
  const file = await open(path).catch(() => undefined)
  if (!file) return true // a program need not be readable to run
  const { buffer } = await file.read(Buffer.alloc(4)).finally(() => file.close())
  return PROGRAM_START.test(buffer.toString('latin1'))
}

export function createOpener(deps: OpenDeps): Opener {
  const { system, executableExtensions, isWindows, autoOpenAllowed, addressRefused, now = Date.now } = deps
  const autoOpened = new Set<string>()
  let autoOpenTimes: number[] = []

  const isExecutablePath = (path: string) => {
    const written = path.split(/[/\\]/).pop() ?? ''
    // Windows drops dots and blanks at the end of a name, and behind a colon any file may hide a program.
    if (isWindows && written.replace(/^[a-z]:/i, '').includes(':')) return true
    const name = isWindows ? written.replace(/[. ]+$/, '') : written
    return executableExtensions.has((name.split('.').pop() ?? '').toLowerCase())
  }

  /** A harmless name may be a link to a program or into the network: what it leads to decides as well. */
  const faces = async (path: string) => [path, await realpath(path)]

  const allowAutoOpenNow = () => {
    const time = now()
    autoOpenTimes = autoOpenTimes.filter((at) => time - at <= AUTO_OPEN_WINDOW_MS)
    const last = autoOpenTimes.at(-1)
    if (autoOpenTimes.length >= AUTO_OPEN_BURST) return false
    if (last !== undefined && time - last < AUTO_OPEN_GAP_MS) return false
    autoOpenTimes.push(time)
    return true
  }

  const openAddress = (address: string) =>
    void system.openAddress(address).then((problem) => {
      if (!problem) return
      console.error('[open]', problem)
      addressRefused(address)
    })

  return {
    isExecutablePath,
    openAddress,

    openExternalSafe(address) {
      if (/^(https?|mailto):/i.test(address)) openAddress(address)
    },

    async openPath(raw) {
      const named = raw.trim()
      if (!named) return 'пустой путь'
      if (isNetworkPath(named)) return 'сетевые пути (UNC) не открываем'
      const path = await fileToOpen(named)
      const found = await look(path)
      if (!found.exists) return 'путь не найден'
      const names = (await faces(path)).map((name) => name.replace(/[/\\]+$/, ''))
      if (names.some(isNetworkPath)) return 'сетевые пути (UNC) не открываем'
      const runs = names.some((name) => (!found.isDir || BUNDLE.test(name)) && isExecutablePath(name))
      if (!runs && !(await isProgramFile(path))) return system.openPath(path)
      system.showInFolder(path)
      return EXECUTABLE_SHOWN
    },

    showInFolder(raw) {
      const path = raw.trim()
      if (path && !isNetworkPath(path)) system.showInFolder(path)
    },

    async pathInfo(raw) {
      const path = raw.trim()
      return !path || isNetworkPath(path) ? { exists: false, isDir: false } : look(path)
    },

    async pathResolve(text, cwd, toOpen) {
      const candidates = pathCandidates(text, cwd)
      const found =
        (await firstThere(candidates)) ?? (await firstThere(candidates.flatMap((path) => placeAfterCopy(path) ?? [])))
      const path = found && toOpen ? await fileToOpen(found.path) : found?.path
      if (path && path !== found?.path) return { ...(await look(path)), path }
      return found ?? { exists: false, isDir: false, path: '' }
    },

    async openDoc(raw) {
      const path = raw.trim()
      if (!path) return 'пустой путь'
      if (isNetworkPath(path)) return 'сетевой путь'
      if (!autoOpenAllowed()) return 'автооткрытие выключено'
      if (!isDocPath(path)) return 'не документ'
      if (isExecutablePath(path)) return 'исполняемый файл'
      const key = path.toLowerCase()
      if (autoOpened.has(key)) return 'уже открывали'
      const found = await look(path)
      if (!found.exists) return 'путь не найден'
      if (found.isDir) return 'это папка'
      const target = await realpath(path)
      if (isNetworkPath(target)) return 'сетевой путь'
      if (isExecutablePath(target) || (await isProgramFile(target))) return 'исполняемый файл'
      if (!isDocPath(target)) return 'не документ'
      if (now() - (found.mtimeMs ?? 0) > DOC_FRESH_MS) return 'файл не новый'
      if (!allowAutoOpenNow()) return 'слишком часто'
      autoOpened.add(key)
      if (autoOpened.size > AUTO_OPENED_KEPT) autoOpened.clear()
      return system.openPath(path)
    },
  }
}
