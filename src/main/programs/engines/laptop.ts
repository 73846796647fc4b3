import { access, readFile } from 'node:fs/promises'
import { hostname } from 'node:os'
import { join, win32 } from 'node:path'
import { platform } from '#shared/platform'

/** The launcher's path goes into a command line, so it must hold no quote or line break. */
const isLauncher = (path: unknown): path is string =>
  typeof path === 'string' && win32.isAbsolute(path) && !/["\r\n]/.test(path) && /\.ps1$/i.test(path)

/** The script that runs Claude Code on the user's other computer; most users have none. */
export async function findLaptopEngine(
  folder: string,
  { isWindows } = platform,
  computer = hostname(),
): Promise<string | undefined> {
  if (!isWindows) return
  try {
    const text = await readFile(join(folder, 'claude-laptop.json'), 'utf8')
    const { enabled, computer: named, launcher } = JSON.parse(text.replace(/^\uFEFF/, ''))
    if (enabled !== true || String(named).toLowerCase() !== computer.toLowerCase() || !isLauncher(launcher)) return
    await access(launcher)
    return launcher
  } catch {
    // Without a readable file and its launcher there is no such engine.
  }
}
