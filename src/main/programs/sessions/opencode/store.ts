import type { SessionStore } from '../types.ts'
import { opencodeAdapter } from './adapter.ts'
import { opencodeHome } from './command.ts'

export const opencodeStore: SessionStore = {
  adapter: opencodeAdapter,
  home: opencodeHome,
  slowListing: true,
  keepsFolder: true,
  continueBudget: 300_000,
}
