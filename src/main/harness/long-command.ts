import { chmodSync, mkdirSync, writeFileSync } from 'node:fs'
import { dirname } from 'node:path'
import { globalPath } from '#main/platform'
import { quoted, type ShellKind } from './launch-parts.ts'

/**
 * A terminal whose shell has not taken over line editing yet keeps 4095 bytes of a typed line and drops the rest
 * without a word; a launch with many overrides is longer.
 */
const TYPED_BYTES = 4000

/** The command as it can be typed: a long one goes into a file that only its owner reads, which the shell runs. */
export function typeable(command: string, paneId: string, shell: ShellKind): string {
  if (Buffer.byteLength(command) <= TYPED_BYTES) return command
  // It stays: the shell's history leads back to it.
  const file = globalPath('launch', `${paneId.replace(/[^A-Za-z0-9-]/g, '_').slice(0, 64)}.sh`)
  try {
    mkdirSync(dirname(file), { recursive: true })
    writeFileSync(file, `${command}\n`, { mode: 0o600 })
    chmodSync(file, 0o600) // the mode above does not reach a file that exists already
    return `. ${quoted(file, shell).text}`
  } catch (error) {
    console.warn('[spawn] длинная команда запуска вводится целиком:', error)
    return command
  }
}
