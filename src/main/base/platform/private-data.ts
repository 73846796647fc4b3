import { readdirSync, realpathSync, statSync } from 'node:fs'
import { homedir } from 'node:os'
import { join } from 'node:path'
import { closeToOthers } from '#shared/platform'

/**
 * What versions before the private data folder left at its top, with copies and drafts (".bak", ".tmp"). The list need
 * not grow: a folder that is new or empty at a start is closed before anything is written into it.
 */
const OLD_ENTRIES = new RegExp(
  `^(?:${[
    'app|profiles|instances|scrollback|launch|pane-skills|opencode|hotfix|sounds|backgrounds',
    '(?:profiles|control|instance|resume-turns|resume-chats|asleep-panes|opencode-connection)\\.json.*',
    'secrets\\.bin.*|ptyd\\..+|yelto-.+\\.mjs.*|term-debug\\.log.*',
  ].join('|')})$`,
)
const STICKY = 0o1000

/** A home folder or one like "/tmp" is never ours, even while it is empty. */
const isCommonPlace = (folder: string): boolean =>
  (statSync(folder).mode & STICKY) !== 0 || sameFolder(homedir(), folder)

function sameFolder(one: string, other: string): boolean {
  try {
    return realpathSync(one) === realpathSync(other)
  } catch {
    return false // a path that does not exist equals no other
  }
}

/**
 * Closes the folder that `YELTO_DATA_DIR` names to other users. One that serves other purposes too keeps its mode, and
 * only our own entries in it are closed.
 */
export function closeChosenDataFolder(folder: string): void {
  const names = readdirSync(folder)
  const ours = names.filter((name) => OLD_ENTRIES.test(name))
  if (ours.length === names.length && !isCommonPlace(folder)) closeToOthers(folder)
  else for (const name of ours) closeToOthers(join(folder, name))
}
