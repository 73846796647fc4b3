import { readFile } from 'node:fs/promises'
import { join } from 'node:path'
import { objectOrEmpty, onlyObjects } from '#shared/base'

interface Session {
  /** in which Claude Code was started */
  folder: string
  sessionId: string
  /** of the program: after "/clear" it has the jobs of the session before */
  pid?: number
}

/**
 * How many jobs for later the session has saved, as for "check this every day". They outlive the program, but are only run while one
 * is up in the folder, and Claude Code's own lists of timers leave them out.
 */
export async function savedClaudeJobs({ folder, sessionId, pid = 0 }: Session): Promise<number> {
  try {
    const saved: unknown = JSON.parse(await readFile(join(folder, '.claude/scheduled_tasks.json'), 'utf8'))
    const isOwn = (job: Record<string, unknown>) => job.createdBySessionId === sessionId || job.createdByPid === pid
    return onlyObjects(objectOrEmpty(saved).tasks).filter(isOwn).length
  } catch {
    return 0 // most folders have none
  }
}
