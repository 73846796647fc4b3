import { readdir, rm, rmdir } from 'node:fs/promises'
import { join, resolve } from 'node:path'
import { yeltoPath } from '#main/base/platform'
import { isInside, orMissing, readWithBackup, readWithRetry, writeJsonAtomic } from '#shared/platform'
import type { ChatMeta } from '#shared/programs/chats'
import { normalizeChatMeta, safeChatId } from './meta.ts'
import { salvageUserFiles } from './trash.ts'

/** Where the chats of one process lie: a folder for each. */
export interface ChatStorage {
  scan(): Promise<ChatMeta[]>
  /** Throws for a chat that does not belong here. */
  dir(meta: ChatMeta): string
  write(meta: ChatMeta): Promise<void>
  remove(meta: ChatMeta): Promise<void>
  /** Where a thread works that was made without a folder. */
  defaultCwd(id: string): string
}

const META_NAME = 'meta.json'
/** There may be thousands, and the start waits for them. More at once would only use up file handles. */
const READ_AT_ONCE = 50

/** What the application puts into a chat's folder. All else is the user's. */
const CHAT_SERVICE_FILE =
  /^(meta\.json(\..+)?|events(\.\d+)?\.jsonl|system-prompt\.md(\..+)?|(settings|team-mcp)\.json|attachments)$/

async function foldersIn(root: string): Promise<string[]> {
  const entries = (await orMissing(readWithRetry(() => readdir(root, { withFileTypes: true })))) ?? []
  return entries.filter((entry) => entry.isDirectory()).map(({ name }) => name)
}

/** The threads in a folder, or with `agentId` that agent's chats. A record that was copied from elsewhere is left out. */
async function chatsIn(root: string, agentId?: string): Promise<ChatMeta[]> {
  const found: ChatMeta[] = []
  async function read(name: string) {
    const { value: meta } = await readWithBackup(join(root, name, META_NAME), normalizeChatMeta)
    if (meta?.id === name && meta.agentId === agentId) found.push(meta)
  }
  const names = await foldersIn(root)
  while (names.length > 0) await Promise.all(names.splice(0, READ_AT_ONCE).map(read))
  return found
}

const writeChatMeta = (dir: string, meta: ChatMeta) => writeJsonAtomic(join(dir, META_NAME), meta)
const removeFolder = (dir: string) => rm(dir, { recursive: true, force: true })

const threadsRoot = () => yeltoPath('threads')
const agentChatsRoot = (agentId: string) => yeltoPath('agents', agentId, 'chats')

function chatDir(meta: ChatMeta): string {
  const id = safeChatId(meta.id)
  if (!id) throw new Error('недопустимый id чата')
  if (meta.kind === 'thread') return join(threadsRoot(), id)
  const agentId = safeChatId(meta.agentId)
  if (!agentId) throw new Error('у чата агента нет agentId')
  return join(agentChatsRoot(agentId), id)
}

/** The program's files lie in the chat's own folder; those of older chats right among what the application keeps there. */
export const worksIn = (meta: ChatMeta, dir: string): boolean => isInside(resolve(dir), resolve(meta.cwd))

async function scanChats(): Promise<ChatMeta[]> {
  const chats = await chatsIn(threadsRoot())
  for (const id of await foldersIn(yeltoPath('agents'))) {
    const own = chatsIn(agentChatsRoot(id), id).catch((error) => {
      // The others still count.
      console.error(`[chat] чаты агента ${id} не прочитаны:`, error)
      return []
    })
    chats.push(...(await own))
  }
  return chats
}

/** Of a folder that holds files of the user: with its record the chat would be back at the next start. */
async function removeServiceFiles(dir: string): Promise<void> {
  const names = await readdir(dir)
  await Promise.all(names.filter((name) => CHAT_SERVICE_FILE.test(name)).map((name) => removeFolder(join(dir, name))))
}

async function removeChatDir(meta: ChatMeta): Promise<void> {
  const dir = chatDir(meta)
  try {
    if (worksIn(meta, dir)) {
      // An empty folder is nothing to keep. Beside it may lie copies of it, in which agents of panes have worked.
      await rmdir(meta.cwd).catch(() => {})
      await salvageUserFiles(dir, CHAT_SERVICE_FILE, `thread-${meta.id}`)
    }
  } catch (error) {
    console.error('[chat] файлы треда не перенесены в корзину — папку не удаляю:', error)
    return removeServiceFiles(dir)
  }
  await removeFolder(dir)
}

export const profileChatStorage: ChatStorage = {
  scan: scanChats,
  dir: chatDir,
  write: async (meta) => writeChatMeta(chatDir(meta), meta),
  remove: removeChatDir,
  // An agent that could write the chat's record would give itself the rights of its choice.
  defaultCwd: (id) => join(threadsRoot(), id, 'files'),
}

/** For a process that keeps threads of its own, apart from the profile's. */
export function isolatedChatStorage(root: string): ChatStorage {
  function dir({ id, kind }: ChatMeta) {
    if (safeChatId(id) !== id || kind !== 'thread') {
      throw new Error('Отдельный исполнитель поддерживает только треды задач')
    }
    return join(root, id)
  }
  return {
    scan: () => chatsIn(root),
    dir,
    write: async (meta) => writeChatMeta(dir(meta), meta),
    remove: async (meta) => removeFolder(dir(meta)),
    defaultCwd: (id) => join(root, safeChatId(id) ?? 'invalid'),
  }
}
