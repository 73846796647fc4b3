import { claudeHome } from '#main/base/platform'
import type { SessionStore } from '../types.ts'
import { claudeAdapter } from './adapter.ts'
import { locateTranscript } from './listing.ts'
import { claudeMovedTo } from './moved-to.ts'

export const claudeStore: SessionStore = {
  adapter: claudeAdapter,
  homeVariable: 'CLAUDE_CONFIG_DIR',
  home: (env) => env.CLAUDE_CONFIG_DIR || claudeHome(),
  locateForPane: (sessionId, { home, cwd }) => locateTranscript(home, cwd, sessionId, { shallow: true }),
  movedTo: claudeMovedTo,
  universal: true,
  mostChars: 1_500_000,
  continueBudget: 300_000,
}
