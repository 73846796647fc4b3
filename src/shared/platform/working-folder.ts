import { existsSync } from 'node:fs'

/** Before a program starts in it: for a folder that is gone the system would blame the program. */
export function requireFolder(cwd: string): void {
  if (!existsSync(cwd)) throw new Error(`Рабочая папка не найдена: ${cwd}`)
}
