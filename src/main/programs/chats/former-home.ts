import { copyFile, mkdir, realpath, rm, stat } from 'node:fs/promises'
import { dirname, join, relative } from 'node:path'
import { codexSignedInAs, hasOtherCodexLogin, homesBefore, isDefaultProfile, profileEnv } from '#main/base/platform'
import { resetClaudeSessionCache, SESSION_STORES, sessionRegistry } from '#main/programs/sessions'
import type { ChatMeta } from '#shared/programs/chats'

type Conversation = Pick<ChatMeta, 'engine' | 'nativeSessionId' | 'cwd'>

/**
 * The user may have given the program another folder since the chat or pane was last at work: its session goes along. Where he has
 * copied the former one, the copy has the conversation only up to that day. `env`: with which the program will run.
 */
async function moveSession({ engine, nativeSessionId: id, cwd }: Conversation, env: Readonly<Record<string, string>>) {
  const { homeVariable, home } = SESSION_STORES[engine]
  const present = home(profileEnv(), cwd)
  const before = homesBefore(engine).filter((place) => place !== present)
  // Further accounts have folders of their own, and can't read what another one's model has thought.
  if (!homeVariable || !id || !isDefaultProfile() || before.length === 0 || home(env, cwd) !== present) return
  const sessionIn = async (place: string) => {
    const path = await sessionRegistry.locateForPane(engine, id, { cwd, env: { [homeVariable]: place } })
    return path ? [{ place, path, size: (await stat(path)).size }] : []
  }
  const found = (await Promise.all([present, ...before].map(sessionIn))).flat()
  // Programs only add to it.
  const [longest] = found.toSorted((one, other) => other.size - one.size)
  if (!longest || longest.place === present) return
  if (engine === 'codex' && hasOtherCodexLogin(codexSignedInAs(longest.place), present)) return
  const path = join(present, relative(longest.place, longest.path))
  // Links may lead from one folder into the other.
  if ((await realpath(path).catch(() => '')) === (await realpath(longest.path))) return
  await mkdir(dirname(path), { recursive: true })
  await copyFile(longest.path, path)
  // A copied list of Codex still names the former file, and the conversation goes on there.
  if (engine !== 'claude') return
  // Claude Code throws old sessions away. What is left here would then be taken for the whole conversation.
  await rm(longest.path)
  resetClaudeSessionCache()
}

/** Never rejects: without its session the chat goes on by its journal. */
export const takeSessionAlong = (meta: Conversation, env: Readonly<Record<string, string>> = {}): Promise<void> =>
  moveSession(meta, env).catch((error) => console.error('[chat] сессия осталась в прежней папке программы:', error))
