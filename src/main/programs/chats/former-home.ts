import { randomUUID } from 'node:crypto'
import { copyFile, mkdir, readFile, realpath, rm, stat, writeFile } from 'node:fs/promises'
import { basename, dirname, join, relative } from 'node:path'
import { codexSignedInAs, hasOtherCodexLogin, homesBefore, isDefaultProfile, profileEnv } from '#main/base/platform'
import { locateClaudeSession, resetClaudeSessionCache, SESSION_STORES, sessionRegistry } from '#main/programs/sessions'
import type { ChatMeta } from '#shared/programs/chats'

interface Conversation extends Pick<ChatMeta, 'engine' | 'nativeSessionId' | 'cwd'> {
  /** The pane's own shell may still name the former folder to the program. So the session stays there as well. */
  inPane?: boolean
}

/** Both may have gone on since the folder was copied. Turns that only the shorter one has stay as a session of their own. */
async function keepApart(shorter: string, longer: string, id: string) {
  const [own, other] = await Promise.all([shorter, longer].map((path) => readFile(path)))
  if (!own || other?.subarray(0, own.length).equals(own)) return
  const name = randomUUID()
  const path = join(dirname(shorter), basename(shorter).replace(id, name))
  await writeFile(path, own.toString().replaceAll(id, name), { mode: 0o600 })
}

/**
 * The user may have given the program another folder since the chat or pane was last at work: its session goes along. Where he has
 * copied the former one, the copy has the conversation only up to that day. `env`: with which the program will run.
 */
async function moveSession(conversation: Conversation, env: Readonly<Record<string, string>>) {
  const { engine, nativeSessionId: id, cwd, inPane } = conversation
  const { homeVariable, home } = SESSION_STORES[engine]
  const present = home(profileEnv(), cwd)
  const before = homesBefore(engine).filter((place) => place !== present)
  // Further accounts have folders of their own, and can't read what another one's model has thought.
  if (!homeVariable || !id || !isDefaultProfile() || before.length === 0 || home(env, cwd) !== present) return
  const sessionIn = async (place: string) => {
    const path =
      engine === 'claude'
        ? // It may have begun in another folder than it works in now, as in the project before the pane had a copy.
          (await locateClaudeSession(id, { home: place, cwd })).path
        : await sessionRegistry.locateForPane(engine, id, { cwd, env: { [homeVariable]: place } })
    // What was found before may be gone.
    const file = path && (await stat(path).catch(() => undefined))
    return path && file ? [{ place, path, size: file.size }] : []
  }
  const found = (await Promise.all([present, ...before].map(sessionIn))).flat()
  // Programs only add to it.
  const [longest] = found.toSorted((one, other) => other.size - one.size)
  if (!longest || longest.place === present) return
  if (engine === 'codex' && hasOtherCodexLogin(codexSignedInAs(longest.place), present)) return
  const replaced = found.find(({ place }) => place === present)?.path
  const path = replaced ?? join(present, relative(longest.place, longest.path))
  // Links may lead from one folder into the other.
  if ((await realpath(path).catch(() => '')) === (await realpath(longest.path))) return
  if (replaced) await keepApart(replaced, longest.path, id)
  await mkdir(dirname(path), { recursive: true })
  await copyFile(longest.path, path)
  // A copied list of Codex still names the former file, and the conversation goes on there.
  if (engine !== 'claude') return
  // Claude Code throws old sessions away. What is left here would then be taken for the whole conversation.
  if (!inPane) await rm(longest.path)
  resetClaudeSessionCache()
}

/** Never rejects: without its session the chat goes on by its journal. */
export const takeSessionAlong = (meta: Conversation, env: Readonly<Record<string, string>> = {}): Promise<void> =>
  moveSession(meta, env).catch((error) => console.error('[chat] сессия осталась в прежней папке программы:', error))
