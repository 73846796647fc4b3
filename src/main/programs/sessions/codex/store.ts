import { codexHome } from '#main/base/platform'
import type { SessionStore } from '../types.ts'
import { codexAdapter } from './adapter.ts'
import { codexFolderOf, codexMovedTo } from './moved-to.ts'
import { locateCodexRollout } from './rollouts.ts'

export const codexStore: SessionStore = {
  adapter: codexAdapter,
  homeVariable: 'CODEX_HOME',
  home: (env) => env.CODEX_HOME || codexHome(),
  locateForPane: (sessionId, { home }) => locateCodexRollout(sessionId, home),
  folderOf: codexFolderOf,
  movedTo: codexMovedTo,
  universal: true,
  mostChars: 700_000,
  continueBudget: 420_000,
  changesFiles: true,
}
