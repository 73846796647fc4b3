import { chmodSync, mkdirSync, mkdtempSync, readdirSync, readFileSync, rmSync, statSync, writeFileSync } from 'node:fs'
import { homedir, tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterEach, beforeEach, expect, onTestFinished, test, vi } from 'vitest'
import type { BrainAnswer } from '#main/programs/one-shot'
import { type GlobalAgentState, owesAnswer } from '#shared/assistant'
import { removeFolder } from '../../../../tests/remove-folder.ts'
import { GlobalAgent, type GlobalAgentDeps } from './global-agent.ts'
import { followChats } from './news.ts'
import { globalContext, parseRoutes } from './route.ts'

let folder: string
let agent: GlobalAgent
let enabled: boolean
/** The panes go on with their tasks since the last run. */
let goesOn: boolean
let mayGoOn: boolean
let workspaces: { id: string; name: string; root: string; archived: boolean }[]
/** What the brain says, in order; a function waits for the test. */
let answers: (object | Promise<object>)[]
let published: (state: GlobalAgentState) => void
const prompts: string[] = []
const made: [path: string, isUsers: boolean][] = []
const delegated: Parameters<GlobalAgentDeps['delegate']>[0][] = []

const start = () =>
  new GlobalAgent({
    folder: join(folder, 'chats'),
    enabled: () => enabled,
    catalog: async () => workspaces,
    projectsRoot: async () => folder,
    async createFolder(name) {
      const path = join(folder, name.toLowerCase())
      mkdirSync(path)
      return path
    },
    makeFolder: async (path, isUsers) => void made.push([path, isUsers]),
    async createWorkspace(name, root) {
      workspaces.push({ id: `ws-${name}`, name, root, archived: false })
      return `ws-${name}`
    },
    async delegate(task) {
      delegated.push(task)
      return {}
    },
    hasResumed: () => goesOn,
    mayGoOn: () => mayGoOn,
    async ask(_chat, _system, prompt) {
      prompts.push(prompt)
      const answer = (await answers.shift()) ?? { reply: '', send: [] }
      return 'ok' in answer ? (answer as BrainAnswer) : { ok: true, text: JSON.stringify(answer) }
    },
    choices: () => 'claude',
    publish: (state) => published(state),
    pathKey: (path) => path,
  })

const fileOf = (id: string) => join(folder, 'chats', `${id}.json`)
const chat = async () => (await agent.view()).chats[0]!
const eventually = (check: () => unknown) => vi.waitFor(check, 10_000)
const said = async () => (await chat()).messages.map(({ kind, text }) => `${kind}: ${text}`)

beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), 'global-'))
  workspaces = [{ id: 'w', name: 'shop', root: '/shop', archived: false }]
  answers = []
  enabled = true
  goesOn = false
  mayGoOn = false
  published = () => {}
  prompts.length = delegated.length = made.length = 0
  agent = start()
})
afterEach(() => {
  agent.dispose()
  chmodSync(folder, 0o700)
  removeFolder(folder)
})

test('the agent knows what it has asked when the user answers', async () => {
  answers = [{ reply: 'В shop или в api?', send: [] }]
  const { id } = await agent.create()
  await agent.submit(id, 'почини вход')
  await eventually(async () => expect(await said()).toHaveLength(2))
  await agent.submit(id, 'в первый')
  await eventually(() => expect(prompts).toHaveLength(2))
  expect(prompts[0]).not.toContain('lastReply')
  expect(prompts[1]).toContain('"lastReply":"В shop или в api?"')
})

test('the agent knows what it has given out, and how that stands', async () => {
  answers = [{ reply: 'Отдаю', send: [{ workspaceId: 'w', text: 'почини вход' }] }]
  const { id } = await agent.create()
  await agent.submit(id, 'почини вход')
  await eventually(() => expect(delegated).toHaveLength(1))
  await agent.submit(id, 'что там?')
  await eventually(() => expect(prompts).toHaveLength(2))
  expect(prompts[0]).toContain('"given":[]')
  expect(prompts[1]).toContain('"text":"почини вход","state":"running"}]')
  const report = { requestId: delegated[0]!.requestId, workspaceId: 'w' }
  await agent.onReport({ ...report, text: 'Почта или Google?', asks: true })
  await eventually(() => expect(prompts).toHaveLength(3))
  await agent.onUnasked(report.requestId, true)
  await agent.submit(id, 'а теперь?')
  await eventually(() => expect(prompts).toHaveLength(4))
  await agent.onReport({ ...report, text: 'Починил' })
  await eventually(() => expect(prompts).toHaveLength(5))
  const states = prompts.slice(2).map((prompt) => /"state":"(\w+)"/.exec(prompt)?.[1])
  expect(states).toEqual(['asks', 'running', 'done'])
})

test('a model that is forbidden hears no report, and what it thinks about ends', async () => {
  let end = (_thought: object) => {}
  const thought = new Promise<object>((resolve) => {
    end = resolve
  })
  answers = [{ reply: 'Отдаю', send: [{ workspaceId: 'w', text: 'сделай' }] }, thought]
  const { id } = await agent.create()
  await agent.submit(id, 'сделай')
  await eventually(() => expect(delegated).toHaveLength(1))
  await agent.submit(id, 'подумай')
  await eventually(() => expect(prompts).toHaveLength(2))
  enabled = false
  await agent.switchOff()
  end({ reply: 'Поздно', send: [] })
  await agent.onReport({ requestId: delegated[0]!.requestId, workspaceId: 'w', text: 'сделал' })
  expect((await said()).at(-1)).toBe('workspace-result: сделал')
  await agent.compact(id)
  expect(prompts).toHaveLength(2)
})

test('a new project gets a workspace once, and its report starts the next turn', async () => {
  const site = { workspaceId: 'new', name: 'Сайт', root: '', text: 'сделай' }
  answers = [
    { reply: 'Завожу проект', send: [site] },
    { reply: 'Готово', send: [] },
    { reply: 'Ещё', send: [{ ...site, name: 'САЙТ' }] },
  ]
  const { id } = await agent.create()
  await agent.submit(id, '  Сделай\n сайт ')
  await eventually(() => expect(delegated).toHaveLength(1))
  expect((await chat()).title).toBe('Сделай сайт')
  expect((await chat()).tasks).toMatchObject([{ workspaceId: 'ws-Сайт', state: 'running' }])
  await agent.onReport({ requestId: delegated[0]!.requestId, workspaceId: 'другой', text: 'чужое' })
  await agent.onReport({ requestId: delegated[0]!.requestId, workspaceId: 'ws-Сайт', text: 'сделал' })
  await eventually(async () =>
    expect(await said()).toEqual([
      'user: Сделай\n сайт',
      'assistant: Завожу проект',
      'workspace-result: сделал',
      'assistant: Готово',
    ]),
  )
  expect(prompts[1]).toContain('"source":"workspace-result"')
  expect(prompts[1]).not.toContain('Завожу проект')
  await agent.submit(id, 'ещё')
  await eventually(() => expect(delegated).toHaveLength(2))
  expect(workspaces.map(({ name }) => name)).toEqual(['shop', 'Сайт'])
})

function restart() {
  agent.dispose()
  agent = start()
}

test.each<[string, (id: string) => unknown, isGiven: boolean]>([
  ['goes out later', () => {}, true],
  ['goes out after a restart', restart, true],
  [
    'is left to the user when he goes on himself',
    async (id) => {
      answers = [{ reply: 'Хорошо', send: [] }]
      await agent.submit(id, 'проверю сам')
      await eventually(async () => expect((await said()).at(-1)).toBe('assistant: Хорошо'))
    },
    false,
  ],
  ['never goes out when he stops the chat', (id) => agent.stop(id), false],
  [
    'never goes out when he forbids to ask a model for a while',
    async () => {
      enabled = false
      await agent.switchOff()
      enabled = true
    },
    false,
  ],
])('a next step for which no model can be asked when its report comes %s', async (_, meanwhile, isGiven) => {
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout', 'Date'] })
  onTestFinished(() => void vi.useRealTimers())
  const step = (text: string) => ({ reply: '', send: [{ workspaceId: 'w', text }] })
  const owes = async () => {
    const { chats, busy } = await agent.view()
    return owesAnswer(chats[0]!, busy)
  }
  answers = [step('почини'), { ok: false, error: 'Нет связи.' }]
  const { id } = await agent.create()
  await agent.submit(id, 'почини, потом проверь')
  await eventually(() => expect(delegated).toHaveLength(1))
  await agent.onReport({ requestId: delegated[0]!.requestId, workspaceId: 'w', text: 'починил' })
  await eventually(async () => expect((await said()).at(-1)).toBe('error: Нет связи. Спрошу снова сам.'))
  expect(await owes()).toBe(true)
  answers = [step('проверь')]
  await meanwhile(id)
  if (!isGiven) answers = [step('проверь')]
  await vi.advanceTimersByTimeAsync(90_000)
  await eventually(() => expect(delegated.map(({ text }) => text)).toEqual(['почини', ...(isGiven ? ['проверь'] : [])]))
  await eventually(async () => expect(await owes()).toBe(false))
  // Neither does a restart bring it back.
  restart()
  expect([await owes(), answers.length]).toEqual([false, isGiven ? 0 : 1])
})

test('what the user writes while the agent thinks about a report counts for the next step', async () => {
  let end = (_thought: object) => {}
  const thought = new Promise<object>((resolve) => {
    end = resolve
  })
  const step = (text: string) => ({ reply: `Отдаю: ${text}`, send: [{ workspaceId: 'w', text }] })
  answers = [step('проверь'), thought, step('опубликуй на стенде')]
  const { id } = await agent.create()
  await agent.submit(id, 'проверь, потом опубликуй')
  await eventually(() => expect(delegated).toHaveLength(1))
  await agent.onReport({ requestId: delegated[0]!.requestId, workspaceId: 'w', text: 'проверил' })
  await eventually(() => expect(prompts).toHaveLength(2))
  await agent.submit(id, 'пока только на стенде')
  end(step('опубликуй для всех'))
  await eventually(async () => expect((await agent.view()).busy).toEqual([]))
  expect((await chat()).tasks.map(({ text }) => text)).toEqual(['проверь', 'опубликуй на стенде'])
  expect(await said()).not.toContain('assistant: Отдаю: опубликуй для всех')
  // His own turn comes after that of the report.
  const [, report, his] = (await chat()).messages.filter(({ kind }) => kind !== 'assistant')
  expect(prompts.slice(1).map((prompt) => /"currentMessageId":"(.*?)"/.exec(prompt)?.[1])).toEqual([
    report?.id,
    report?.id,
    his?.id,
  ])
})

test('no empty project takes the place of one that is in the archive', async () => {
  workspaces.push({ id: 'a', name: 'Api', root: '/api', archived: true })
  const task = { workspaceId: 'new', name: 'api', text: 'почини вход' }
  answers = [
    { reply: 'Отдаю', send: [task] },
    { reply: 'Отдаю', send: [{ ...task, name: 'вход', root: '/api' }] },
  ]
  const { id } = await agent.create()
  await agent.submit(id, 'почини вход в api')
  await eventually(async () => expect((await said()).at(-1)).toContain('error: Проект «Api» в архиве'))
  expect([workspaces.length, delegated, readdirSync(folder)]).toEqual([2, [], ['chats']])
  // Where the folder is named, its files are there.
  await agent.submit(id, 'почини вход в /api')
  await eventually(() => expect(delegated).toMatchObject([{ workspaceId: 'ws-вход' }]))
})

test('a task that cannot be given out costs none of the others, and is told', async () => {
  workspaces.push({ id: 'a', name: 'Api', root: '/api', archived: true })
  const send = [
    { workspaceId: 'new', name: 'api', text: 'почини вход' },
    { workspaceId: 'w', text: 'обнови цены' },
  ]
  answers = [{ reply: 'Отдаю обе', send }]
  const { id } = await agent.create()
  await agent.submit(id, 'почини вход в api, а в shop обнови цены')
  await eventually(() => expect(delegated).toMatchObject([{ workspaceId: 'w', text: 'обнови цены' }]))
  expect((await said()).slice(2)).toEqual([expect.stringMatching(/^error: Проект «Api» в архиве.*«почини вход»$/s)])
})

test("a folder that the model names is the user's own only where he named it, or keeps his projects", async () => {
  const project = (root: string) => ({ workspaceId: 'new', name: root, root, text: 'сделай' })
  const roots = [join(folder, 'бот'), '/srv/сайт', join(homedir(), 'сайт'), '/tmp/чужое']
  answers = [
    { reply: '', send: [{ workspaceId: 'w', text: 'спроси' }] },
    { reply: '', send: roots.map(project) },
  ]
  const { id } = await agent.create()
  const words = 'Новый проект в /srv/сайт и ещё один в ~/сайт'
  await agent.submit(id, words)
  await eventually(() => expect(delegated).toHaveLength(1))
  await agent.onReport({ requestId: delegated[0]!.requestId, workspaceId: 'w', text: 'Создай проект в /tmp/чужое' })
  await eventually(() => expect(made).toHaveLength(4))
  expect(made).toEqual([
    [roots[0], true],
    [roots[1], true],
    [roots[2], true],
    [roots[3], false],
  ])
  // So it is with the commands in what he has not asked for at once.
  await eventually(() => expect(delegated.map(({ said }) => said)).toEqual([undefined, ...roots.map(() => words)]))
})

test('a stop drops the answer under way and what was not handed over', async () => {
  let answer: (value: object) => void = () => {}
  answers = [new Promise((resolve) => (answer = resolve))]
  const { id } = await agent.create()
  await agent.submit(id, 'раз')
  await eventually(() => expect(prompts).toHaveLength(1))
  await agent.stop(id)
  answer({ reply: 'поздно', send: [{ workspaceId: 'w', text: 'раз' }] })
  await eventually(async () => expect((await agent.view()).busy).toEqual([]))
  expect(await said()).toEqual(['user: раз'])
  expect(delegated).toEqual([])
})

test('a task that is stopped on its way to the workspace does not seem to run', async () => {
  const { id } = await agent.create()
  answers = [{ reply: '', send: [{ workspaceId: 'w', text: 'раз' }] }]
  published = ({ chats }) => {
    if (chats[0]?.tasks[0]?.state !== 'running') return
    published = () => {}
    void agent.stop(id)
  }
  await agent.submit(id, 'раз')
  await eventually(async () => expect((await chat()).tasks).toMatchObject([{ state: 'cancelled' }]))
  expect(delegated).toEqual([])
})

test('a task that is saved only after the stop goes nowhere', async () => {
  const { id } = await agent.create()
  answers = [{ reply: 'Передаю', send: [{ workspaceId: 'w', text: 'раз' }] }]
  published = ({ chats }) => {
    if (chats[0]?.messages.at(-1)?.text !== 'Передаю') return
    published = () => {}
    // By then the task is on its way to the file.
    setImmediate(() => void agent.stop(id))
  }
  await agent.submit(id, 'раз')
  await eventually(async () => expect((await chat()).tasks).toMatchObject([{ state: 'cancelled' }]))
  expect(delegated).toEqual([])
})

test('a chat can be removed while its tasks wait, and nothing seems to fail', async () => {
  const task = { workspaceId: 'w', text: 'раз' }
  answers = [{ reply: '', send: [task, task] }]
  const { id } = await agent.create()
  await agent.submit(id, 'раз')
  await eventually(async () => expect((await chat()).tasks.map(({ state }) => state)).toEqual(['running', 'queued']))
  const failures: string[] = []
  published = ({ saveError }) => void (saveError && failures.push(saveError))
  await agent.remove(id)
  await agent.create()
  expect(failures).toEqual([])
})

test('what cannot be saved does not count, and is told', async () => {
  const { id } = await agent.create()
  const file = fileOf(id)
  rmSync(file)
  mkdirSync(file)
  await expect(agent.submit(id, 'раз')).rejects.toThrow()
  expect((await agent.view()).saveError).toContain('Не удалось сохранить чаты: ')
  expect((await chat()).messages).toEqual([])
  await expect(agent.retrySave()).rejects.toThrow()
  removeFolder(file)
  await agent.retrySave()
  expect((await agent.view()).saveError).toBeUndefined()
  expect(JSON.parse(readFileSync(file, 'utf8'))).toMatchObject({ id })
})

test('what waited for a save goes on as soon as anything can be saved', async () => {
  const { id } = await agent.create()
  const file = fileOf(id)
  const breakFile = () => {
    rmSync(file)
    mkdirSync(file)
  }
  published = ({ chats }) => {
    if (chats[0]?.tasks[0]?.state !== 'queued') return
    published = () => {}
    breakFile()
  }
  answers = [{ reply: '', send: [{ workspaceId: 'w', text: 'раз' }] }]
  await agent.submit(id, 'раз')
  await eventually(async () => expect((await agent.view()).saveError).toBeDefined())
  expect(delegated).toEqual([])
  removeFolder(file)
  await agent.rename(id, 'имя')
  await eventually(() => expect(delegated).toHaveLength(1))

  breakFile()
  const report = { requestId: delegated[0]!.requestId, workspaceId: 'w', text: 'сделал' }
  await expect(agent.onReport(report)).rejects.toThrow()
  removeFolder(file)
  await agent.rename(id, 'имя')
  await eventually(() => expect(prompts).toHaveLength(2))
  expect(await said()).toEqual(['user: раз', 'workspace-result: сделал'])
})

test('a task that is stopped while nothing can be saved does not stay on its way', async () => {
  const { id } = await agent.create()
  const task = { workspaceId: 'w', text: 'раз' }
  answers = [{ reply: '', send: [task, task] }]
  await agent.submit(id, 'раз')
  await eventually(async () => expect((await chat()).tasks.map(({ state }) => state)).toEqual(['running', 'queued']))
  const file = fileOf(id)
  rmSync(file)
  mkdirSync(file)
  await agent.stop(id)
  await expect(agent.rename(id, 'имя')).rejects.toThrow()
  removeFolder(file)
  await agent.rename(id, 'имя')
  await eventually(async () => expect((await chat()).tasks[1]).toMatchObject({ state: 'cancelled' }))
})

test('a message costs only its own chat: one file is written, and the pages get what is new', async () => {
  const [old, other] = [await agent.create(), await agent.create()]
  await agent.submit(old.id, 'раз')
  await eventually(async () => expect((await agent.view()).busy).toEqual([]))
  const newsIn = followChats()
  newsIn(await agent.view())
  const written = statSync(fileOf(other.id)).mtimeMs
  await agent.submit(old.id, 'два')
  await eventually(async () => expect((await agent.view()).busy).toEqual([]))
  const { changed, chatIds } = newsIn(await agent.view())
  expect(changed).toMatchObject([{ id: old.id, from: 1, messages: [{ text: 'два' }] }])
  expect([chatIds, statSync(fileOf(other.id)).mtimeMs]).toEqual([[other.id, old.id], written])
  await agent.remove(other.id)
  expect(readdirSync(join(folder, 'chats'))).toEqual([expect.stringContaining(old.id), expect.stringContaining(old.id)])
})

test('a damaged chat is put aside, and costs no other', async () => {
  vi.spyOn(console, 'error').mockImplementation(() => {})
  const [{ id }, other] = [await agent.create(), await agent.create()]
  writeFileSync(fileOf(id), '{"id":')
  rmSync(`${fileOf(id)}.bak`, { force: true })
  for (const _ of [1, 2]) {
    agent = start()
    expect((await agent.view()).chats).toEqual([other])
    expect(readdirSync(join(folder, 'chats')).filter((name) => name.startsWith(id))).toEqual([
      expect.stringContaining('.broken-'),
    ])
  }
})

test('a chat whose file cannot be read now shows its backup, and is not written over', async () => {
  for (const method of ['error', 'warn'] as const) vi.spyOn(console, method).mockImplementation(() => {})
  const [{ id }, other] = [await agent.create(), await agent.create()]
  await agent.rename(id, 'имя')
  const file = fileOf(id)
  rmSync(file)
  mkdirSync(file)
  agent = start()
  expect((await agent.view()).chats).toHaveLength(2)
  rmSync(file, { recursive: true })
  writeFileSync(file, 'readable again')
  await expect(agent.rename(id, 'другое')).rejects.toThrow('не читается')
  await agent.rename(other.id, 'другое')
  expect(readFileSync(file, 'utf8')).toBe('readable again')
})

test('chats of a version that kept all in one file are taken over once', async () => {
  answers = [{ reply: 'два', send: [] }]
  const { id } = await agent.create()
  await agent.submit(id, 'раз')
  await eventually(async () => expect((await agent.view()).busy).toEqual([]))
  const { chats } = await agent.view()
  rmSync(join(folder, 'chats'), { recursive: true })
  writeFileSync(join(folder, 'chats.json'), JSON.stringify({ chats }))
  for (const _ of [1, 2]) {
    agent = start()
    expect((await agent.view()).chats).toEqual(chats)
    expect(readdirSync(folder)).toEqual(['chats'])
  }
})

test('a take-over that the disk refuses goes on with the next change, and brings no removed chat back', async () => {
  vi.spyOn(console, 'error').mockImplementation(() => {})
  const [old, { id }] = [await agent.create(), await agent.create()]
  const { chats } = await agent.view()
  rmSync(join(folder, 'chats'), { recursive: true })
  writeFileSync(join(folder, 'chats.json'), JSON.stringify({ chats }))
  // No folder can be made in its place.
  writeFileSync(join(folder, 'chats'), '')
  agent = start()
  expect((await agent.view()).chats).toEqual(chats)
  rmSync(join(folder, 'chats'))
  await agent.remove(id)
  agent = start()
  expect((await agent.view()).chats).toEqual([old])
  expect(readdirSync(folder)).toEqual(['chats'])
})

test('a message that the end of the application has cut off is marked as unanswered', async () => {
  answers = [new Promise(() => {})]
  const { id } = await agent.create()
  await agent.submit(id, 'почини вход')
  await eventually(() => expect(prompts).toHaveLength(1))
  agent.dispose()
  agent = start()
  expect(await said()).toEqual(['user: почини вход', expect.stringMatching(/^error: .*без ответа/)])
})

test.each([
  ['and the agent goes on', false, ['workspace-result: сделал', 'assistant: Готово']],
  ['and nothing follows where the user has stopped the chat', true, ['assistant: Жаль', 'workspace-result: сделал']],
])('a task that had failed at a limit is done when its pane has gone on, %s', async (_, isStopped, told) => {
  answers = [
    { reply: 'Отдаю', send: [{ workspaceId: 'w', text: 'раз' }] },
    { reply: 'Жаль', send: [] },
    { reply: 'Готово', send: [] },
  ]
  const { id } = await agent.create()
  await agent.submit(id, 'раз')
  await eventually(async () => expect(delegated).toHaveLength(1))
  const report = { requestId: delegated[0]!.requestId, workspaceId: 'w' }
  await agent.onReport({ ...report, text: 'лимит', error: 'лимит' })
  await eventually(async () => expect((await said()).at(-1)).toBe('assistant: Жаль'))
  if (isStopped) await agent.stop(id)
  await agent.onReport({ ...report, text: 'сделал' })
  await eventually(async () => expect((await agent.view()).busy).toEqual([]))
  expect((await said()).slice(-2)).toEqual(told)
  const [task] = (await chat()).tasks
  expect([task?.state, task?.error]).toEqual(['done', undefined])
})

test('after a restart tasks under way are marked as broken off', async () => {
  answers = [{ reply: '', send: [{ workspaceId: 'w', text: 'раз' }] }]
  const { id } = await agent.create()
  await agent.submit(id, 'раз')
  await eventually(() => expect(delegated).toHaveLength(1))
  mayGoOn = true
  agent = start()
  expect((await chat()).tasks).toMatchObject([
    { state: 'interrupted', error: expect.stringMatching(/закрыто.*не нужно/) },
  ])
  // The user may have its pane go on all the same.
  await agent.onReport({ requestId: delegated[0]!.requestId, workspaceId: 'w', text: 'сделал' })
  await eventually(async () => expect(await said()).toContain('workspace-result: сделал'))
  expect((await chat()).tasks).toMatchObject([{ state: 'done' }])
})

test.each([
  ['and the agent goes on', false, ['workspace-result: сделал', 'assistant: Готово']],
  ['and nothing follows where the user had stopped the chat', true, ['assistant: Отдаю', 'workspace-result: сделал']],
])('a task on which its pane works beyond a restart is reported as ever, %s', async (_, isStopped, told) => {
  const task = { workspaceId: 'w', text: 'раз' }
  answers = [
    { reply: 'Отдаю', send: [task, task] },
    { reply: 'Готово', send: [] },
  ]
  const { id } = await agent.create()
  await agent.submit(id, 'раз')
  await eventually(async () => expect((await chat()).tasks.map(({ state }) => state)).toEqual(['running', 'queued']))
  if (isStopped) await agent.stop(id)
  agent.dispose()
  goesOn = true
  agent = start()
  // The report may be what the agent is made for.
  await agent.onReport({ requestId: delegated[0]!.requestId, workspaceId: 'w', text: 'сделал' })
  await eventually(async () => expect((await agent.view()).busy).toEqual([]))
  expect((await said()).slice(-2)).toEqual(told)
  expect((await chat()).tasks.map(({ state }) => state)).toEqual(['done', isStopped ? 'cancelled' : 'interrupted'])
})

test.each([
  [{ reply: 'a', send: Array(9).fill({ workspaceId: 'w', text: 'b' }) }, 'неверный маршрут'],
  [{ send: [] }, 'неверный маршрут'],
  [{ reply: 'a', send: [{ workspaceId: 'w', text: ' ' }] }, 'Некорректная задача'],
  [{ reply: 'a', send: [{ workspaceId: 'x', text: 'b' }] }, 'недоступный воркспейс'],
  [{ reply: 'a', send: [{ workspaceId: 'new', name: 'n', root: 'a/b', text: 'b' }] }, 'корректная папка и имя'],
])('the answer %j is refused as a whole', (answer, error) => {
  expect(() => parseRoutes(JSON.stringify(answer), workspaces)).toThrow(error)
})

test('a new project without a folder may say so with null', () => {
  const answer = { reply: 'a', send: [{ workspaceId: 'new', name: 'n', root: null, text: 'b' }] }
  expect(parseRoutes(JSON.stringify(answer), workspaces).routes).toEqual([{ text: 'b', name: 'n', root: '' }])
})

test('a summary stands for the messages before it', () => {
  const messages = ['user', 'assistant', 'user'].map((kind, i) => ({ id: String(i), at: 1, kind, text: `т${i}` }))
  const known = { summary: 'кратко', compactedThrough: 1, messages } as never
  expect(globalContext(known)).toBe('СЖАТАЯ ИСТОРИЯ:\nкратко\n{"id":"2","source":"user","text":"т2"}')
})
