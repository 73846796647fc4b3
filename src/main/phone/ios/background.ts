import { spawn } from 'node:child_process'
import { mkdir, open, stat } from 'node:fs/promises'
import { join } from 'node:path'
import { readTailText } from '#main/programs/sessions'
import { PRIVATE_FILE, PRIVATE_FOLDER } from '#shared/platform'
import { PhoneError } from '../driver.ts'

/** Enough for forty long lines. */
const TAIL_BYTES = 65_536
const TAIL_LENGTH = 800

const logFile = (dataDir: string, name: string) => join(dataDir, 'logs', `${name}.log`)

/** Starts a program that outlives the application. What it prints goes to the log of that name. */
export async function startInBackground(bin: string, args: string[], dataDir: string, name: string): Promise<number> {
  await mkdir(join(dataDir, 'logs'), { recursive: true, mode: PRIVATE_FOLDER })
  const log = await open(logFile(dataDir, name), 'w', PRIVATE_FILE)
  try {
    const stdio = ['ignore', log.fd, log.fd] as const
    const child = spawn(bin, args, { cwd: dataDir, detached: true, windowsHide: true, stdio: [...stdio] })
    child.on('error', (error) => console.error(`[phone] ${name} не запустился:`, error))
    if (!child.pid) throw new PhoneError('spawn', `не удалось запустить ${name}`)
    child.unref()
    return child.pid
  } finally {
    await log.close()
  }
}

/** The last lines in one, of which the end says why a program ended. */
export async function logTail(dataDir: string, name: string, lines: number): Promise<string> {
  try {
    const path = logFile(dataDir, name)
    const { text } = await readTailText(path, (await stat(path)).size, TAIL_BYTES)
    const written = text.split('\n').map((line) => line.trim())
    return written.filter(Boolean).slice(-lines).join(' | ').slice(-TAIL_LENGTH)
  } catch {
    return ''
  }
}
