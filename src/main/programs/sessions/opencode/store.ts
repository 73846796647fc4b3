import type { SessionStore } from '../types.ts'
import { opencodeAdapter } from './adapter.ts'
import { opencodeHome } from './command.ts'
import { opencodeFolderOf } from './stored-session.ts'

export const opencodeStore: SessionStore = {
  adapter: opencodeAdapter,
  home: opencodeHome,
  slowListing: true,
  keepsFolder: true,
  folderOf: opencodeFolderOf,
  continueBudget: 300_000,
}
