import { homedir } from 'node:os'
import type { AgentPlan } from '#shared/assistant'
import { isInside } from '#shared/platform'
import { escapeRegExp } from '#shared/programs/settings'

/** The folders that a plan names for new workspaces. */
export const foldersOf = ({ actions }: AgentPlan): string[] =>
  actions.flatMap((action) => (action.kind === 'createWorkspace' && action.root ? [action.root] : []))

const BEFORE = `(?<![^\\s"'«(])`
const AFTER = `(?=[\\\\/.]?(?:$|[\\s"'»),;!?]))`

/** The user's own words name the folder. What he calls `~/сайт` a plan names in full. */
export function namesFolder(words: string, folder: string): boolean {
  const inFull = words.replace(new RegExp(`${BEFORE}~(?=[\\\\/])`, 'g'), () => homedir())
  return new RegExp(`${BEFORE}${escapeRegExp(folder)}${AFTER}`).test(inFull)
}

/**
 * A model may have made a folder up, or taken it from somebody else's text. Agents only start in one that lies outside
 * the `known` folders and was not named by the user when he has agreed to it.
 */
export function withFolderNamed(plan: AgentPlan, { phrase, known }: { phrase: string; known: string[] }): AgentPlan {
  const isKnown = (folder: string) =>
    namesFolder(phrase, folder) || known.some((root) => root && isInside(root, folder))
  const strange = foldersOf(plan).find((folder) => !isKnown(folder))
  return strange ? { ...plan, needsConfirm: true, summary: `В папке ${strange}: ${plan.summary}` } : plan
}
