import { existsSync, mkdirSync, readdirSync, utimesSync, writeFileSync } from 'node:fs'
import { readdir } from 'node:fs/promises'
import { dirname, join } from 'node:path'
import { beforeEach, expect, test, vi } from 'vitest'
import type { ChatMeta } from '#shared/programs/chats'
import { normalizeChatMeta } from './meta.ts'
import { ChatRecords } from './records.ts'
import { isolatedChatStorage, profileChatStorage } from './storage.ts'
import { createDataFolder } from './testing.ts'
import { purgeOldTrash } from './trash.ts'

vi.mock('node:fs/promises', { spy: true })

let data: string
beforeEach(() => {
  data = createDataFolder()
})

const metaOf = (fields: object) => normalizeChatMeta({ id: 'a', cwd: '/p', ...fields }) as ChatMeta

function put(file: string, content: unknown = '') {
  mkdirSync(dirname(join(data, file)), { recursive: true })
  writeFileSync(join(data, file), JSON.stringify(content))
}

test.each<[object, object | null]>([
  [
    { id: ' a1 ', title: ' ', engine: 'gemini' },
    { id: 'a1', title: 'Без названия', engine: 'claude', kind: 'thread' },
  ],
  [{ status: 'needs_you' }, { status: 'idle', unread: true }],
  [
    { status: 'stopped', planRevisions: 2.7 },
    { status: 'stopped', planRevisions: 2 },
  ],
  [{ lastUsage: { costUsd: 0.5, turns: '3' } }, { lastUsage: { costUsd: 0.5, turns: 0, costSource: 'estimate' } }],
  ...['-a', '.a', 'a/b', '', 'a'.repeat(82)].map((id): [object, null] => [{ id }, null]),
  [{ kind: 'agent', agentId: '..' }, null],
  [{ cwd: ' ' }, null],
])('the stored record %j', (stored, read) => {
  if (read) expect(metaOf(stored)).toMatchObject(read)
  else expect(metaOf(stored)).toBeNull()
})

test('what has no value, or no place in the record, is left out', () => {
  const rights = { engine: 'opencode', permissionMode: 'bypassPermissions' }
  const meta = metaOf({ ...rights, agentId: 'x', pinned: 'true', planRevisions: -1, model: ' ', other: 1 })
  expect(Object.keys(meta)).toEqual(['id', 'kind', 'cwd', 'engine', 'title', 'status', 'createdAt', 'updatedAt'])
  // Those of a task's agent the user has chosen.
  expect(metaOf({ ...rights, gitBranch: 'yelto/task-1' }).permissionMode).toBe('bypassPermissions')
})

test('a scan takes only the chats that lie where they belong', async () => {
  await profileChatStorage.write(metaOf({ id: 'thread' }))
  await profileChatStorage.write(metaOf({ id: 'own', kind: 'agent', agentId: 'ann' }))
  put('threads/abc/meta.json', metaOf({ id: 'abd' }))
  put('threads/stray/meta.json', metaOf({ id: 'stray', kind: 'agent', agentId: 'ann' }))
  put('agents/bob/chats/copy/meta.json', metaOf({ id: 'copy', kind: 'agent', agentId: 'ann' }))
  put('threads/broken/meta.json', 'текст')
  put('agents/empty/agent.json')
  expect((await profileChatStorage.scan()).map(({ id }) => id)).toEqual(['thread', 'own'])
})

test('chats that cannot be listed now are there as soon as they can', async () => {
  await profileChatStorage.write(metaOf({ id: 'thread' }))
  const records = new ChatRecords(profileChatStorage, () => {})
  vi.mocked(readdir).mockRejectedValueOnce(Object.assign(new Error('EIO'), { code: 'EIO' }))
  await expect(records.load()).rejects.toThrow('EIO')
  await records.load()
  expect(records.list()).toHaveLength(1)
})

test("the user's files in a thread's own folder go to the trash, from which old ones go for good", async () => {
  for (const [name, days] of Object.entries({ old: 31, young: 29 })) {
    put(`trash/${name}/file`)
    const then = new Date(Date.now() - days * 86_400_000)
    utimesSync(join(data, 'trash', name), then, then)
  }
  // In copies of the folder, beside it, agents of panes work.
  const users = ['files/итог.md', 'files-worktrees/p-1/черновик.md']
  for (const name of ['meta.json.1.tmp', 'events.1.jsonl', 'attachments/x', ...users]) put(`threads/a/${name}`)
  await profileChatStorage.remove(metaOf({ cwd: profileChatStorage.defaultCwd('a') }))

  expect(readdirSync(join(data, 'threads'))).toEqual([])
  await purgeOldTrash()
  const trash = readdirSync(join(data, 'trash')).sort()
  expect(trash).toEqual([expect.stringMatching(/^thread-a-[\dT-]+Z$/), 'young'])
  const saved = join(data, 'trash', trash[0]!)
  expect(readdirSync(saved).sort()).toEqual(['files', 'files-worktrees'])
  for (const name of users) expect(existsSync(join(saved, name))).toBe(true)
})

test('a thread without files leaves nothing in the trash', async () => {
  for (const name of ['meta.json', 'attachments/x']) put(`threads/a/${name}`)
  const cwd = profileChatStorage.defaultCwd('a')
  mkdirSync(cwd)
  await profileChatStorage.remove(metaOf({ cwd }))
  expect(readdirSync(data)).toEqual(['threads'])
})

test('in an older thread its files lie among those of the application', async () => {
  for (const name of ['meta.json', 'system-prompt.md.heard.json', 'attachments/x', 'итог.md']) put(`threads/a/${name}`)
  await profileChatStorage.remove(metaOf({ cwd: join(data, 'threads/a') }))
  expect(readdirSync(join(data, 'trash')).map((name) => readdirSync(join(data, 'trash', name)))).toEqual([['итог.md']])
})

test("files that cannot be saved stay without the chat, and a project's are never touched", async () => {
  vi.spyOn(console, 'error').mockImplementation(() => {})
  for (const file of ['trash', 'threads/a/итог.md', 'threads/b/meta.json', 'project/код.ts']) put(file)
  await profileChatStorage.write(metaOf({ cwd: join(data, 'threads/a') }))
  await profileChatStorage.remove(metaOf({ cwd: join(data, 'threads/a') }))
  await profileChatStorage.remove(metaOf({ id: 'b', cwd: join(data, 'project') }))
  const left = ['threads/a/итог.md', 'threads/b', 'project/код.ts'].map((file) => existsSync(join(data, file)))
  expect(left).toEqual([true, false, true])
  expect(await profileChatStorage.scan()).toEqual([])
})

test('a storage of its own holds threads only, and only inside its folder', async () => {
  const storage = isolatedChatStorage(join(data, 'own'))
  const meta = metaOf({})
  await storage.write(meta)
  expect(await storage.scan()).toEqual([meta])
  expect(await profileChatStorage.scan()).toEqual([])
  for (const other of [{ kind: 'agent' as const }, { id: '..' }]) {
    await expect(storage.remove({ ...meta, ...other })).rejects.toThrow('только треды задач')
  }
  expect(storage.defaultCwd('a/b')).toBe(join(data, 'own', 'invalid'))
})
