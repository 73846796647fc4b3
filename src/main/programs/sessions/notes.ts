import { globalPath } from '#main/base/platform'
import { isRecord } from '#shared/base'
import { readJsonSync, writeJsonAtomicSync } from '#shared/platform'

/** What was found out about a program and is worth knowing at the next start: one file for each matter. */
export function openNotes(program: 'codex' | 'opencode', name: string) {
  const file = () => globalPath(program, `${name}.json`)
  const all = () => readJsonSync<Record<string, unknown>>(file(), (read) => (isRecord(read) ? read : null)) ?? {}

  return {
    get: (key: string): unknown => all()[key],
    set(key: string, value: unknown): void {
      const notes = all()
      if (notes[key] === value) return
      try {
        writeJsonAtomicSync(file(), { ...notes, [key]: value }, { backup: false, flush: false })
      } catch (error) {
        console.warn(`[${program}] не записано (${name}):`, error)
      }
    },
  }
}
