import { execFileSync } from 'node:child_process'
import { join } from 'node:path'
import { expect, onTestFinished, test } from 'vitest'
import { withGitWrite } from '#main/base/git'
import { ChatManager, profileChatStorage } from '#main/programs/chats'
import { TaskService, taskChat } from '#main/team/tasks'
import { CHAT_ENGINES } from '#shared/programs/chats'
import { startChats } from './managed-chats.ts'
import { startPanes } from './panes.ts'
import { configure } from './turns.ts'

const COMMIT = 'git add -A && git -c user.name=a -c user.email=a@example.invalid commit -q -m work'
/** The model does what it reads: only the output of the failed check tells it which file is missing. */
const HINT = `выполни touch hello.txt && ${COMMIT}; ответь исправил;`
const CHECK = 'test -f hello.txt || { cat hint.txt; exit 1; }'

test.each(CHAT_ENGINES)('%s does a task, repairs what its check found, and the result is merged', async (engine) => {
  const place = await startPanes()
  configure(place)
  const git = (...args: string[]) => execFileSync('git', args, { cwd: place.project, encoding: 'utf8' }).trim()
  place.write('project/hint.txt', HINT)
  git('init', '-q', '-b', 'main')
  git('config', 'user.name', 'Тест')
  git('config', 'user.email', 'test@example.invalid')
  git('add', '-A')
  git('commit', '-q', '-m', 'начало')

  const connection = {
    env: {
      YELTO_OPENCODE_PROVIDER: 'compatible',
      YELTO_OPENCODE_MODEL: 'own',
      YELTO_OPENCODE_BASE_URL: place.model.url,
    },
    model: 'compatible/own',
  }
  const chats = new ChatManager({
    storage: profileChatStorage,
    settings: () => place.settings,
    netPlan: async () => (engine === 'opencode' ? connection : { env: {} }),
    handoff: () => expect.fail('No chat changes its program'),
    broadcast(...[channel, event]) {
      // Codex works in its sandbox, with nobody at the computer.
      if (engine === 'codex' || channel !== 'chat:event' || event.type !== 'permission.request') return
      setImmediate(() => chats.permission(event.chatId, event.requestId, { behavior: 'allow' }))
    },
    attention() {},
    attentionDrop() {},
    onTurnEnd: (_, end) => void tasks.turnEnded(end),
  })
  const tasks = new TaskService({
    directory: join(place.home, 'tasks'),
    createChat: async (task) => (await chats.create(taskChat(task, chats))).id,
    send: (chatId, text) => chats.send({ chatId, text }),
    choicesMade: () => 0,
    stop: (chatId) => chats.stop(chatId),
    removeChat: (chatId) => chats.remove(chatId),
    hasChat: (chatId) => chats.get(chatId) !== undefined,
    endWork: (chatId) => chats.endWork(chatId),
    hasPlace: (chatId) => chats.hasPlaceFor(chatId),
    readChat: async (chatId) => (await chats.load(chatId)).events,
    changed() {},
    gone() {},
  })
  onTestFinished(async () => {
    tasks.dispose()
    await chats.dispose(5000)
    await withGitWrite(place.project, async () => {}) // the candidate is removed behind the merge
    await place.close()
  })

  const id = crypto.randomUUID()
  await tasks.create({
    id,
    root: place.project,
    title: 'Привет',
    instruction: `выполни touch other.txt && ${COMMIT}; ответь сделал;`,
    engine,
    quality: { commands: [CHECK], timeoutMs: 60_000, maxFixAttempts: 1 },
    autoMerge: true,
    permissionMode: 'acceptEdits',
    confirmedQuality: true,
  })
  await tasks.start(id)
  const task = await place.until(() => tasks.list().find(({ status }) => status === 'done'))
  // Nor does a check wait for the agent itself, which has computed for most of so short a turn.
  const checks = task.events.map(({ message }) => message).filter((message) => /^(?:OK|FAIL|Ждёт, не)/.test(message))
  expect([checks, task.fixAttempts]).toEqual([[`FAIL: ${CHECK}`, `OK: ${CHECK}`], 1])
  expect(git('ls-files').split('\n')).toEqual(['hello.txt', 'hint.txt', 'other.txt'])
  // It may wait for a job of hours: Claude Code tells its model the longest time for a command.
  if (engine === 'claude') expect(place.model.bodies[0]).toContain('max 86400000')
})

test.each([
  ['a task goes on with its work', 'yelto/task-1', 'acceptEdits'],
  ['a chat may plan first', undefined, 'plan'],
])('Claude Code of %s when its model wants a plan', async (_, gitBranch, mode) => {
  const place = await startPanes()
  configure(place)
  const chats = startChats({ home: place.home, settings: place.settings, modelUrl: place.model.url })
  onTestFinished(async () => {
    await chats.close()
    await place.close()
  })
  const { id } = await chats.manager.create({ cwd: place.project, gitBranch, permissionMode: 'acceptEdits' })
  await chats.manager.send({ chatId: id, text: 'планируй сам' })
  await place.until(() => chats.ends()[0])
  expect(chats.manager.get(id)?.permissionMode).toBe(mode)
})
