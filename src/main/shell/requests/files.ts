import type { Handlers } from '#bridge'
import type { AppPage } from '#desktop'
import { fsMkdir, fsTree } from '#main/files'
import type { Services } from '../services.ts'
import { path, textOnly } from './arguments.ts'

export function fileRequests({ settings }: Services) {
  return {
    'fs:tree': async ([root, dir]) => {
      const { filesShowHidden } = await settings.loadSettings()
      return fsTree(path(root, 'root'), textOnly(dir) ?? '', filesShowHidden)
    },
    'fs:mkdir': ([folder]) => fsMkdir(path(folder, 'path')),
  } satisfies Handlers<AppPage>
}
