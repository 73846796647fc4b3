import { once } from 'node:events'
import { join } from 'node:path'
import { Worker } from 'node:worker_threads'
import { claudeHome, codexHome } from '#main/base/platform'
import type { UsageSummary } from '#shared/online/statistics'
import { createFileCache, type Reader } from './file-cache.ts'
import { listSessionFiles } from './session-files.ts'
import { summarize } from './summary.ts'

const SUMMARY_FRESH_MS = 60_000

/** Lives for one summary: an idle application keeps no thread. */
function startThread(dist: string): Reader {
  const worker = new Worker(join(dist, 'token-reader.js'))
  return {
    async parse(job) {
      worker.postMessage(job)
      return (await once(worker, 'message'))[0]
    },
    close: () => void worker.terminate(),
  }
}

export interface TokenSources {
  /** The folder of the built programs. */
  dist: string
  /** Each further Codex account keeps its own sessions. */
  codexAccountHomes(): string[]
}

function sessionFolders({ codexAccountHomes }: TokenSources) {
  // Codex moves a session there that the user archives.
  const sessionsIn = (home: string) => [join(home, 'sessions'), join(home, 'archived_sessions')]
  const { YELTO_CODEX_SESSIONS_DIR: chosen } = process.env
  return {
    claude: process.env.YELTO_CLAUDE_PROJECTS_DIR || join(claudeHome(), 'projects'),
    codex: [...(chosen ? [chosen] : sessionsIn(codexHome())), ...codexAccountHomes().flatMap(sessionsIn)],
  }
}

/** Tokens and their cost, from the files that the agent programs write themselves. */
export function createTokenStatistics(sources: TokenSources, startReader = startThread) {
  const bringUpToDate = createFileCache(() => startReader(sources.dist))
  let last: UsageSummary | undefined
  let building: Promise<UsageSummary> | undefined

  async function buildUsageSummary(): Promise<UsageSummary> {
    try {
      last = await summarize(await bringUpToDate(await listSessionFiles(sessionFolders(sources))), Date.now())
      return last
    } finally {
      building = undefined
    }
  }

  return {
    async getUsageSummary(force: boolean): Promise<UsageSummary> {
      if (!force && last && Date.now() - last.updatedAt < SUMMARY_FRESH_MS) return last
      building ??= buildUsageSummary()
      return building
    },
  }
}
