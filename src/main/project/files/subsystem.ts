import { join } from 'node:path'
import type { Settings } from '#main/base/platform'
import type { Subsystem } from '#main/base/subsystem'
import { trustWhenEmpty } from '#main/base/trust'
import { fsDelete, fsMkdir, fsRemoveEmpty, fsRename, fsStat, type Trash } from './entries.ts'
import { fsTree } from './folders.ts'
import { createPrompts } from './prompts.ts'
import { fsFindFiles } from './quick-open.ts'
import { fsRead } from './read.ts'
import { fsSearch } from './search.ts'
import { createPageWatches } from './watching/page-watches.ts'
import { watchTree } from './watching/tree-watcher.ts'
import { fsWrite } from './write.ts'

export interface FilesDeps {
  userData: string
  settings: Settings
  trash: Trash
}

/** Project folders for the pages: tree, editing, watching and search; and the user's saved prompts. */
export function createFiles({ userData, settings, trash }: FilesDeps) {
  const watches = createPageWatches(watchTree)
  const prompts = createPrompts(join(userData, 'prompts.json'))
  return {
    requests: {
      'fs:tree': (root, dir, namesOnly) =>
        fsTree(root, dir, { showHidden: settings.current().filesShowHidden, namesOnly }),
      'fs:read': fsRead,
      'fs:write': fsWrite,
      'fs:stat': fsStat,
      async 'fs:mkdir'(path, isProject) {
        await fsMkdir(path, isProject)
        if (isProject) await trustWhenEmpty(path)
      },
      'fs:remove-empty': fsRemoveEmpty,
      'fs:rename': fsRename,
      'fs:delete': (path) => fsDelete(path, trash),
      'fs:watch': watches.watch,
      'fs:unwatch': watches.unwatch,
      'fs:search': fsSearch,
      'fs:find-files': fsFindFiles,
      'prompts:list': prompts.listPrompts,
      'prompts:save': prompts.savePrompt,
      'prompts:delete': prompts.deletePrompt,
    },
  } satisfies Subsystem
}
