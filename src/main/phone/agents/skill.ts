import { syncOwnSkill } from '#main/programs/harness'
import text from './phone-skill.txt?raw'

/** Tells the agent programs when and how to use the phone, or no longer. Never fails. */
export const syncPhoneSkill = (enabled: boolean): void => syncOwnSkill({ name: 'yelto-phone', text }, enabled)
