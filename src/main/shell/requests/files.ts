import type { Handlers } from '#bridge'
import type { AppPage } from '#desktop'
import { fsMkdir, fsTree } from '#main/files'
import type { Services } from '../services.ts'
import { path, textOnly } from './arguments.ts'

export function fileRequests({ currentSettings }: Services) {
  return {
    'fs:tree': ([root, dir]) => fsTree(path(root, 'root'), textOnly(dir) ?? '', currentSettings().filesShowHidden),
    'fs:mkdir': ([folder]) => fsMkdir(path(folder, 'path')),
  } satisfies Handlers<AppPage>
}
