import { type OwnSkill, syncOwnSkill } from '#main/programs/harness'
import text from './browser-skill.txt?raw'

export const BROWSER_SKILL: OwnSkill = { name: 'yelto-browser', text }

/** Tells the agent programs when to use the browser, or no longer. Never fails. */
export const syncBrowserSkill = (enabled: boolean): void => syncOwnSkill(BROWSER_SKILL, enabled)
