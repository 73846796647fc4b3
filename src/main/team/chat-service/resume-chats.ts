import { readFile, rm } from 'node:fs/promises'
import { yeltoPath } from '#main/base/platform'
import { objectOrEmpty, onlyTexts } from '#shared/base'
import { writeJsonAtomicSync } from '#shared/platform'

// The chats whose turns an update cuts off, written down for the next start.

/** After a longer time the user no longer expects agents to go on by themselves. */
const VALID_MS = 60 * 60_000
/** The clock may have been set back a little. */
const AHEAD_MS = 60_000

const file = () => yeltoPath('resume-chats.json')

export function writeResumeChats(chats: readonly string[]): void {
  try {
    if (chats.length > 0) writeJsonAtomicSync(file(), { at: Date.now(), chats }, { backup: false })
  } catch (error) {
    console.error('[chat-resume]', error)
  }
}

/** Gives them once: a list that could not be deleted would be continued at every start. */
export async function takeResumeChats(): Promise<string[]> {
  try {
    const text = await readFile(file(), 'utf8')
    await rm(file())
    const { at, chats } = objectOrEmpty(JSON.parse(text))
    const age = typeof at === 'number' ? Date.now() - at : Number.NaN
    return age <= VALID_MS && age >= -AHEAD_MS ? [...new Set(onlyTexts(chats).filter(Boolean))] : []
  } catch {
    return [] // as at nearly every start
  }
}
