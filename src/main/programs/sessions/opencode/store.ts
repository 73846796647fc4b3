import { opencodeProfileEnv } from '#main/base/platform'
import type { SessionStore } from '../types.ts'
import { opencodeAdapter } from './adapter.ts'
import { opencodeHome } from './command.ts'
import { opencodeFolderOf } from './stored-session.ts'

export const opencodeStore: SessionStore = {
  adapter: opencodeAdapter,
  home: (env) => opencodeHome({ ...opencodeProfileEnv(), ...env }),
  slowListing: true,
  keepsFolder: true,
  folderOf: opencodeFolderOf,
  continueBudget: 300_000,
}
