import { stat } from 'node:fs/promises'
import { join } from 'node:path'
import { commonDirOf, GitBusyError, underLock } from '#main/base/git'

/** An agent that forgot to say `done` holds up the others for this long. */
export const HOLD_MS = 40 * 60_000
/** After a crash the number of its process may belong to another program, which would hold up everybody for days. */
const LEFT_MS = 2 * HOLD_MS

interface Turn {
  end(): void
  limit: NodeJS.Timeout
}

/**
 * Each account of the computer has a queue of its own. So whoever deploys holds a lock in the repository too, which all of them
 * see. It ends with the application at the latest.
 */
export class AccountTurns {
  private readonly held = new Map<string, Turn>()

  /** Answers nothing once the pane has the turn, else since when somebody else has it. */
  begin(repo: string, paneId: string): Promise<number | undefined> {
    const held = this.held.get(paneId)
    if (held) {
      held.limit.refresh()
      return Promise.resolve(undefined)
    }
    return this.enter(repo, (end) => {
      this.held.set(paneId, { end, limit: setTimeout(() => this.end(paneId), HOLD_MS).unref() })
    })
  }

  end(paneId: string): void {
    const turn = this.held.get(paneId)
    this.held.delete(paneId)
    clearTimeout(turn?.limit)
    turn?.end()
  }

  /** Since when somebody else has the turn. */
  takenSince(repo: string): Promise<number | undefined> {
    return this.enter(repo, (end) => end())
  }

  private async enter(repo: string, take: (end: () => void) => void): Promise<number | undefined> {
    // Outside of git there is no such place.
    const common = await commonDirOf(repo).catch(() => undefined)
    if (!common) return undefined
    const lock = join(common, 'yelto-release.lock')
    try {
      await new Promise<void>((resolve, reject) => {
        const turn = () =>
          new Promise<void>((end) => {
            take(end)
            resolve()
          })
        underLock(lock, turn).catch(reject)
      })
    } catch (error) {
      if (error instanceof GitBusyError) {
        const since = await stat(lock).then(({ mtimeMs }) => mtimeMs, Date.now)
        return Math.abs(Date.now() - since) < LEFT_MS ? since : undefined
      }
      console.warn('[parallel] другие пользователи компьютера не видят очереди выпуска:', error)
    }
    return undefined
  }
}
