import { yeltoPath } from '#main/platform'
import { writeJsonAtomicSync } from '#shared/platform'
import type { Clock } from '../clock.ts'
import { pause } from '../prompts/pause.ts'
import type { TurnResume } from '../resume/turn-resume.ts'

const COOKIES_MS = 1500
const MIRRORS_MS = 4000
const STATE_MS = 2000

export interface PrepareUpdateDeps {
  turns: Pick<TurnResume, 'freeze'>
  /** the chats whose agents work right now */
  workingChats(): string[]
  flushCookies(): Promise<unknown>
  saveMirrors(): Promise<unknown>
  flushState(): Promise<unknown>
  flushLinks(): Promise<unknown>
  clock: Clock
}

/** Saves what an update script would lose when it ends the application's processes without a normal quit. */
export function createPrepareUpdate(deps: PrepareUpdateDeps) {
  /** What takes longer goes on behind the answer; what fails was worth a try. */
  const within = async (ms: number, ...work: (() => Promise<unknown>)[]) => {
    const started = work.map(async (run) => run())
    await Promise.race([Promise.allSettled(started), pause(deps.clock, ms)])
  }

  return async (): Promise<{ panes: number; chats: number }> => {
    const panes = deps.turns.freeze()
    const chats = [...new Set(deps.workingChats().filter(Boolean))]
    if (chats.length > 0) {
      try {
        writeJsonAtomicSync(yeltoPath('resume-chats.json'), { at: deps.clock.now(), chats }, { backup: false })
      } catch (error) {
        console.error('[chat-resume]', error)
      }
    }
    await within(COOKIES_MS, deps.flushCookies)
    await within(MIRRORS_MS, deps.saveMirrors)
    await within(STATE_MS, deps.flushState, deps.flushLinks)
    return { panes, chats: chats.length }
  }
}
