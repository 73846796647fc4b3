import { rmSync } from 'node:fs'
import { yeltoPath } from '#main/base/platform'
import { readJsonSync, writeJsonAtomicSync } from '#shared/platform'
import type { TurnStore } from './turn-resume.ts'

/** The interrupted turns of this profile. An older copy would bring back turns that have ended since. */
export function turnFile(path = yeltoPath('resume-turns.json')): TurnStore {
  return {
    read: () => readJsonSync(path),
    write: (file) => writeJsonAtomicSync(path, file, { backup: false, flush: false }),
    remove: () => rmSync(path, { force: true }),
  }
}
