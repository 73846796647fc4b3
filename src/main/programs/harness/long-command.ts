import { chmodSync, mkdirSync, writeFileSync } from 'node:fs'
import { dirname } from 'node:path'
import { instancePath, paneFile } from '#main/base/platform'
import { PRIVATE_FILE, PRIVATE_FOLDER, platform } from '#shared/platform'
import { isUsual, quoted, shellKind } from './launch-parts.ts'

/** These know no `.`, but the same by another name. Nu stands still in a line of 2 KB that is higher than its pane. */
const SOURCES = /(?:^|\/)(?:nu|t?csh)$/

/**
 * A terminal whose shell has not taken over line editing yet keeps 4095 bytes of a typed line, on a Mac 1024, and drops the
 * rest without a word; a launch with many overrides is longer.
 */
const typedBytes = (shell: string) => (platform.isMac || SOURCES.test(shell) ? 1000 : 4000)

export const longCommandFile = (paneId: string): string | undefined => paneFile(instancePath('launch'), paneId, '.sh')

/**
 * The command as it can be typed: a long one goes into a file that only its owner reads, which the shell runs. `shell`: its
 * program.
 */
export function typeable(command: string, paneId: string, shell: string): string {
  const run = isUsual(shell) ? '.' : SOURCES.test(shell) && 'source'
  if (Buffer.byteLength(command) <= typedBytes(shell) || !run) return command
  // The file stays as long as the pane: the user may run it again from the shell's history.
  const file = longCommandFile(paneId)
  if (!file) return command
  try {
    mkdirSync(dirname(file), { recursive: true, mode: PRIVATE_FOLDER })
    writeFileSync(file, `${command}\n`, { mode: PRIVATE_FILE })
    chmodSync(file, PRIVATE_FILE) // the mode above applies only to a new file
    return `${run} ${quoted(file, shellKind(shell)).text}`
  } catch (error) {
    console.warn('[spawn] длинная команда запуска вводится целиком:', error)
    return command
  }
}
