import type { Settings } from '#main/platform'
import type { Subsystem } from '#main/subsystem'
import { fsMkdir, fsTree } from './folders.ts'

/** Looks into project folders. */
export function createFiles({ settings }: { settings: Settings }) {
  return {
    requests: {
      'fs:tree': (root, dir) => fsTree(root, dir, settings.current().filesShowHidden),
      'fs:mkdir': (path) => fsMkdir(path),
    },
  } satisfies Subsystem
}
