import { expect, test } from 'vitest'
import { committedChanges } from '#main/base/git'
import { taskInput, taskProject, taskService } from '#main/team/tasks/testing'
import type { ChatEvent } from '#shared/programs/chats'
import { type TaskRecord, type TeamRecord, withoutRules } from '#shared/team/tasks'
import { changesIn } from './changes.ts'
import { receiverOf, sendResultOf } from './messages.ts'

const task = (part: Partial<TaskRecord>) =>
  ({ id: 't', chatId: 'now', previousChats: ['before'], mode: 'agent', status: 'ready', ...part }) as TaskRecord
const team = (launched: boolean) => ({ steps: [{ taskId: 't', launched }] }) as TeamRecord

test.each<[what: string, chatId: string, part: Partial<TaskRecord>, teams: TeamRecord[], takes: RegExp | boolean]>([
  ['of another chat', 'other', {}, [], false],
  ['ready', 'now', {}, [], true],
  ['paused', 'now', { status: 'paused' }, [], true],
  ['of an earlier mode', 'before', {}, [], /прежнего режима/],
  ['being checked', 'now', { status: 'checking' }, [], /проверка/],
  ['accepted', 'now', { status: 'done', mergedCommit: 'c' }, [], /уже принят/],
  ['an answered analysis', 'now', { status: 'done', mode: 'plan' }, [], true],
  ['a role that waits', 'now', { status: 'queued' }, [team(false)], /не дошла/],
  ['a role at work', 'now', {}, [team(true)], true],
])('a task that is %s takes a message as it can', (_what, chatId, part, teams, takes) => {
  const receiver = receiverOf(chatId, { tasks: [task(part)], teams })
  if (takes === false) expect(receiver).toBeUndefined()
  else if (takes === true) expect(receiver).toHaveProperty('task')
  else expect(receiver).toMatchObject({ refusal: expect.stringMatching(takes) })
})

test('the first message brings the task along, the next is sent alone, and an answered analysis goes on', async () => {
  const project = taskProject()
  const said: ChatEvent[] = []
  const { service, prompts, reaches } = taskService(
    project,
    (_copy, text) => {
      said.push({ type: 'turn.start', chatId: 'c', turnId: 't', ts: 1, text })
    },
    { readChat: async () => said },
  )
  const { id, chatId = '' } = await service.create(taskInput(project.root, { mode: 'plan' }))
  expect(await changesIn(chatId, service.list())).toBeUndefined()
  for (const text of ['Коротко.', 'SQLite']) {
    await service.say(id, text)
    await reaches(id, 'done')
  }
  expect(prompts.map((prompt) => withoutRules(prompt).text)).toEqual(['Напиши приветствие\n\nКоротко.', 'SQLite'])
})

test('all that is written to a task that waits for its place reaches the agent, also over a restart', async () => {
  const project = taskProject()
  const full = taskService(project, () => undefined, { hasPlace: () => false }).service
  const { id } = await full.create(taskInput(project.root))
  // From two windows at once.
  for (const taken of await Promise.all(['Коротко.', 'С датой.'].map((text) => full.say(id, text)))) {
    expect(sendResultOf(taken)).toMatchObject({ ok: true, note: expect.stringContaining('место') })
  }
  await full.say(id, 'датой.') // the end of the one before
  await expect(full.check(id)).rejects.toThrow('Задачу сейчас нельзя проверить')
  full.dispose()

  const { service, prompts, until } = taskService(project, () => undefined)
  expect(await service.get(id)).toMatchObject({ status: 'paused', cutOff: true })
  await service.say(id, 'По-русски.')
  await until(id, ({ status }) => status === 'checking')
  const all = 'Напиши приветствие\n\nКоротко.\n\nС датой.\n\nдатой.\n\nПо-русски.'
  expect(prompts.map((prompt) => withoutRules(prompt).text)).toEqual([all])
})

test('of a message that was refused the agent hears nothing: the user has it back', async () => {
  const project = taskProject()
  const prompts: string[] = []
  let refuses = true
  const { service } = taskService(project, () => undefined, {
    async send(_chatId, text) {
      if (refuses) return { ok: false, error: 'Сеть закрыта' }
      prompts.push(withoutRules(text).text)
      return { ok: true, turnId: 'turn' }
    },
  })
  const { id } = await service.create(taskInput(project.root))
  expect(sendResultOf(await service.say(id, 'Удали таблицу'))).toEqual({ ok: false, error: 'Сеть закрыта' })
  refuses = false
  await service.say(id, 'Переименуй таблицу')
  expect(prompts).toEqual(['Напиши приветствие\n\nПереименуй таблицу'])
})

test('a task shows what its acceptance brings, before and after it, and nothing of what others did', async () => {
  const project = taskProject()
  const { service, reaches } = taskService(project, (copy) => copy.commit({ 'hello.txt': 'привет\n' }))
  project.commit({ 'mine.txt': 'своё\n' })
  const { id, chatId = '' } = await service.create(taskInput(project.root, { autoMerge: false }))
  const shown = async () => {
    const { accepted, range, root } = (await changesIn(chatId, service.list()))!
    return [accepted, (await committedChanges(root, range)).files.map(({ path }) => path)]
  }
  expect(await shown()).toEqual([false, []])
  await service.start(id)
  await reaches(id, 'ready')
  project.commit({ 'other.txt': 'чужое\n' })
  expect(await shown()).toEqual([false, ['hello.txt']])
  project.git('reset', '-q', '--soft', 'HEAD~2')
  project.git('commit', '-q', '-m', 'в одном')
  expect(await shown()).toEqual([false, ['hello.txt']])
  await service.check(id)
  await reaches(id, 'ready')
  await service.merge(id)
  await reaches(id, 'done')
  project.commit({ 'later.txt': 'потом\n' })
  expect(await shown()).toEqual([true, ['hello.txt']])
})
