// A further account of Codex is a home of its own. Only its login and its conversations are that account's: what the user
// has set up belongs to all of them.

import {
  appendFile,
  copyFile,
  cp,
  lstat,
  mkdir,
  readdir,
  readFile,
  readlink,
  rename,
  rm,
  stat,
  symlink,
} from 'node:fs/promises'
import { basename, join, resolve } from 'node:path'
import { codexHome, codexProxies } from '#main/base/platform'
import { serialQueue } from '#shared/base'
import { copyFileAtomic, isMissing, PRIVATE_FILE, PRIVATE_FOLDER, pathKey, replaceText } from '#shared/platform'

/** Settings and their profiles, instructions, hooks, logins to servers, approved commands and what extends the program. */
const SETUP =
  /^(?:(?:.+\.)?config\.toml|AGENTS(?:\.override)?\.md|hooks\.json|\.credentials\.json|skills|prompts|rules|agents|plugins|themes)$/
const CONFIG = 'config.toml'
/** The login would go to the key ring, where nobody sees whether there is one. */
const LOGIN_STORE = /^[ \t]*cli_auth_credentials_store[ \t]*=.*$/gm

const EVERYTHING = /(?:^|[\s,"'])\*(?:$|[\s,"'])/
const byNumber = (address: string) => address.replace('localhost', '127.0.0.1')

/** The line of Codex's own file that leads past this server, which the environment names. */
export function linePast(server: string, home: string): string | undefined {
  const { file, HTTPS_PROXY, NO_PROXY } = codexProxies(home)
  if (HTTPS_PROXY !== undefined && !byNumber(HTTPS_PROXY).includes(byNumber(server))) return `HTTPS_PROXY в ${file}`
  return NO_PROXY && EVERYTHING.test(NO_PROXY) ? `NO_PROXY в ${file}` : undefined
}

const found = (path: string) => lstat(path).catch(() => undefined)

/** Where no link can be made, the later of the two counts: the program writes into its settings too. */
async function copyNewer(from: string, to: string): Promise<void> {
  const [source, copy] = await Promise.all([stat(from), found(to)])
  if (copy && copy.mtimeMs >= source.mtimeMs) return
  if (source.isDirectory()) return cp(from, to, { recursive: true })
  if (copy) await copyFile(to, `${to}.before`)
  // Skills and plugins also hold files that are no texts.
  if (!from.endsWith(CONFIG)) return copyFileAtomic(from, to)
  const text = await readFile(from, 'utf8')
  await replaceText(to, text.replace(LOGIN_STORE, ''), { mode: PRIVATE_FILE })
}

/** A folder with things of its own, as the program makes one for its skills, gets the rest of the main one. */
async function shareWithin(from: string, to: string): Promise<void> {
  for (const name of await readdir(to)) {
    const entry = join(to, name)
    const isGone = (await found(entry))?.isSymbolicLink() && !(await stat(entry).catch(() => undefined))
    if (isGone) await rm(entry)
  }
  for (const name of await readdir(from)) {
    if (!(await found(join(to, name)))) await share(join(from, name), join(to, name))
  }
}

async function share(from: string, to: string): Promise<void> {
  const there = await found(to)
  if (there?.isDirectory()) return shareWithin(from, to)
  const isLink = there?.isSymbolicLink() === true
  const isOwn = from.endsWith(CONFIG) && (await readFile(from, 'utf8')).search(LOGIN_STORE) >= 0
  if (isLink && !isOwn && resolve(await readlink(to)) === resolve(from)) return
  if (isLink) await rm(to)
  if (isOwn) return copyNewer(from, to)
  const link = `${to}.new`
  try {
    await rm(link, { force: true })
    // On Windows a link to a file needs rights that most users lack; a junction, which only leads to folders, needs none.
    await symlink(from, link, (await stat(from)).isDirectory() ? 'junction' : 'file')
  } catch {
    return copyNewer(from, to)
  }
  if (there && !isLink) {
    // The settings are a copy, made when the account was added. Anything else the user has written for this account alone.
    if (basename(to) !== CONFIG) return rm(link)
    await rename(to, `${to}.before-${Date.now()}`)
  }
  await rename(link, to)
}

const sharing = serialQueue()

/** Has Codex find in this home all that the user has set up in his main one, as it is now. */
export const shareCodexSetup = (home: string): Promise<void> =>
  sharing.run(async () => {
    const main = codexHome()
    // The application was started by an agent that works in this very account: its files would become links to themselves.
    if (pathKey(main) === pathKey(home)) return
    const names = await readdir(main).catch(() => [])
    await mkdir(home, { recursive: true, mode: PRIVATE_FOLDER })
    for (const name of names.filter((name) => SETUP.test(name))) {
      await share(join(main, name), join(home, name)).catch((error) => {
        console.warn(`[network] аккаунт Codex остался без ${name}:`, error)
      })
    }
  })

/** Answers how many files went along; one that is there already stays. */
async function moveFiles(from: string, to: string): Promise<number> {
  let moved = 0
  for (const entry of await readdir(from, { withFileTypes: true }).catch(() => [])) {
    const [source, target] = [join(from, entry.name), join(to, entry.name)]
    if (entry.isDirectory()) moved += await moveFiles(source, target)
    else if (!(await found(target))) {
      await mkdir(to, { recursive: true, mode: PRIVATE_FOLDER })
      // The homes may lie on different disks. Half a copy on a full one would pass for the conversation.
      await rename(source, target).catch(() => copyFileAtomic(source, target).then(() => rm(source)))
      moved++
    }
  }
  return moved
}

const SESSIONS = ['sessions', 'archived_sessions']

/** Also when that cannot be seen. */
export async function holdsConversations(home: string): Promise<boolean> {
  const hasFiles = (name: string) =>
    readdir(join(home, name), { recursive: true, withFileTypes: true }).then(
      (entries) => entries.some((entry) => !entry.isDirectory()),
      (error) => !isMissing(error),
    )
  return (await Promise.all(SESSIONS.map(hasFiles))).includes(true)
}

/** Takes the conversations of an account that is no longer there into the main one. */
export async function bringConversations(home: string): Promise<void> {
  try {
    const main = codexHome()
    const moved = await Promise.all(SESSIONS.map((name) => moveFiles(join(home, name), join(main, name))))
    if (moved.every((count) => count === 0)) return
    const names = await readFile(join(home, 'session_index.jsonl'), 'utf8').catch(() => '')
    if (names) await appendFile(join(main, 'session_index.jsonl'), names, { mode: PRIVATE_FILE })
  } catch (error) {
    console.error('[network] беседы удалённого аккаунта остались в его папке:', error)
  }
}
