import { spawn } from 'node:child_process'
import { dirname, resolve } from 'node:path'
import { pathToFileURL } from 'node:url'
import { connectBus, sessionBusPath } from '../protocol/dbus.ts'
import type { SystemOpener } from '../types.ts'
import { moveToTrash } from './trash.ts'

/** Some openers stay for as long as the program that they opened; one that still runs then has worked. */
const OPENED_MS = 3_000

/** What opens an address or a path, as its last argument. That of Windows is for addresses. */
const OPENERS: Partial<Record<NodeJS.Platform, string[]>> = {
  darwin: ['open'],
  win32: ['rundll32', 'url.dll,FileProtocolHandler'],
}

/** Resolves to an error's text, or to nothing when it opened. */
function open(target: string): Promise<string> {
  const [program, ...args] = OPENERS[process.platform] ?? ['xdg-open']
  const failure = (error: Error) => `${program}: ${error.message}`
  return new Promise<string>((done) => {
    const child = spawn(program!, [...args, target], { stdio: 'ignore', detached: true })
    const timer = setTimeout(() => done(''), OPENED_MS)
    const settle = (text: string) => {
      clearTimeout(timer)
      done(text)
    }
    child.on('error', (error) => settle(failure(error)))
    child.on('exit', (code) => settle(code === 0 ? '' : 'Не нашлось программы, которая это откроет'))
    child.unref()
    // An address that no program can be given is refused at once.
  }).catch(failure)
}

/** Its exit code says nothing. It understands quotes around a path, and not around the whole argument, as Node puts them. */
function runExplorer(argument: string): Promise<string> {
  const explorer = spawn('explorer.exe', [argument], {
    stdio: 'ignore',
    detached: true,
    windowsVerbatimArguments: true,
  })
  explorer.unref()
  return new Promise((done) => {
    explorer.on('spawn', () => done('')).on('error', (error) => done(`explorer.exe: ${error.message}`))
  })
}

/** What opens addresses under Windows loses the letters that the system's old code page doesn't have. */
const openAddress = (address: string) => open(URL.canParse(address) ? new URL(address).href : address)
const openPath = (path: string) => (process.platform === 'win32' ? runExplorer(`"${path}"`) : open(path))

const report = (error: string) => {
  if (error) console.error('[open]', error)
}

/** A file manager that can point at a file; else the folder is opened. */
async function showInFolder(path: string) {
  if (process.platform === 'darwin') {
    spawn('open', ['-R', path], { stdio: 'ignore' }).on('error', (error) => report(error.message))
    return
  }
  if (process.platform === 'win32') {
    report(await runExplorer(`/select,"${path}"`))
    return
  }
  const bus = await connectBus(sessionBusPath()).catch(() => undefined)
  try {
    if (!bus) throw new Error('no bus')
    await bus.call({
      to: 'org.freedesktop.FileManager1',
      path: '/org/freedesktop/FileManager1',
      method: 'org.freedesktop.FileManager1.ShowItems',
      signature: 'ass',
      values: [[pathToFileURL(path).href], ''],
    })
  } catch {
    report(await open(dirname(path)))
  } finally {
    bus?.close()
  }
}

export const systemOpener: SystemOpener = {
  openAddress,
  openPath: (path) => openPath(resolve(path)),
  showInFolder: (path) => void showInFolder(resolve(path)),
  moveToTrash,
}
