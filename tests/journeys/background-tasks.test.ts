import { execFileSync } from 'node:child_process'
import { appendFileSync, existsSync, mkdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import type { Page } from 'playwright-core'
import { expect, test } from 'vitest'
import type { ExecutorEndpoint } from '#shared/team/executor'
import type { TaskCreateInput, TaskRecord } from '#shared/team/tasks'
import { createAgentUser, isRunning } from './support/agents.ts'
import { until } from './support/application.ts'

// Tasks in the executor, with requests sent as a page sends them.

const user = createAgentUser()

const taskInput = (instruction: string): TaskCreateInput => ({
  id: crypto.randomUUID(),
  root: user.agents.project,
  title: 'Привет',
  instruction,
  engine: 'claude',
  quality: { commands: ['test -f hello.txt'], timeoutMs: 60_000, maxFixAttempts: 3 },
  autoMerge: true,
  confirmedQuality: true,
  execution: 'background',
})

const endpoint = (): ExecutorEndpoint =>
  JSON.parse(readFileSync(user.path('.yeltocode/execution/endpoint.json'), 'utf8'))

const create = (page: Page, input: TaskCreateInput) => page.evaluate((input) => yelto.taskCreate(input), input)

const COMMIT = 'выполни echo привет > hello.txt && git add -A && git commit -qm привет; ответь сделано'

const reaches = (page: Page, id: string, status: TaskRecord['status']) =>
  until(`the task is ${status}`, () =>
    page.evaluate(
      async ([id, status]) => (await yelto.tasksList()).find((task) => task.id === id && task.status === status),
      [id, status] as const,
    ),
  )

const executorEnds = (pid: number) => until('the executor has ended', () => !isRunning({ pid }))

test('a task in the background outlives window and application, and ends in a checked merge', async () => {
  user.makeRepository()
  let page = await user.start()
  // The agent works until the application is back.
  const work = user.path('work.sh')
  writeFileSync(work, 'while [ -e "$0" ]; do sleep 0.1; done\n')
  const input = taskInput(`начни; выполни sh ${work}; ${COMMIT}`)
  const { chatId = '', ...task } = await create(page, input)
  expect(task).toMatchObject({ id: input.id, status: 'queued' })
  // What the user writes in its chat is the task's next turn, and the first one brings the task itself.
  const say = (text: string) =>
    page.evaluate(([chatId, text]) => yelto.chatSend({ chatId, text }), [chatId, text] as const)
  expect(await say('Коротко.')).toMatchObject({ ok: true })
  const { pid } = endpoint()

  // Otherwise the page objects: the work would end with the application.
  await page.evaluate(() => dispatchEvent(new Event('pagehide')))
  await page.reload()
  await reaches(page, input.id, 'running')
  await user.crashMain()
  page = await user.start()
  const replayed = await page.evaluateHandle(() => {
    const events: unknown[] = []
    yelto.onChatEvent((event) => void (event.type === 'turn.start' && events.push(event)))
    return events
  })
  rmSync(work)
  const done = await reaches(page, input.id, 'done')
  expect(endpoint().pid).toBe(pid)
  expect(user.git('rev-parse', 'main')).toBe(done.mergedCommit)
  const { events } = await page.evaluate((id) => yelto.taskDetails(id), input.id)
  expect(events.slice(-4).map(({ message }) => message)).toEqual([
    'OK: test -f hello.txt',
    'Все проверки точного кандидата прошли',
    'Интеграция проверенного кандидата',
    'Результат принят. Push и deploy не выполнялись.',
  ])

  const chat = await page.evaluate((id) => yelto.chatLoad(id), chatId)
  expect(chat.meta).toMatchObject({ title: 'Привет', lastText: expect.stringMatching(/^сделано/) })
  expect(chat.events.some(({ type }) => type === 'turn.start')).toBe(true)
  expect(await replayed.jsonValue()).toEqual([])
  expect(await say('ещё')).toEqual({
    ok: false,
    error: 'Результат задачи уже принят. Для продолжения поставьте новую задачу.',
  })
  expect(await page.evaluate((id) => yelto.chatUpdate(id, { title: 'Иначе' }), chatId)).toMatchObject({
    title: 'Иначе',
  })

  await user.quit()
  await executorEnds(pid)
})

test('what the executor was doing when it died is found again and never done twice', async () => {
  user.makeRepository()
  // No new copy is ready while the file is there.
  const slow = user.path('slow')
  const bin = user.path('bin')
  const real = execFileSync('which', ['git'], { encoding: 'utf8' }).trim()
  mkdirSync(bin)
  writeFileSync(slow, '')
  writeFileSync(
    join(bin, 'git'),
    `#!/bin/sh\n"${real}" "$@"; code=$?\ncase "$*" in *"worktree add"*) [ -e "${slow}" ] && echo >"${slow}.made"; while [ -e "${slow}" ]; do sleep 0.1; done;; esac\nexit $code\n`,
    { mode: 0o755 },
  )
  appendFileSync(user.path('.bash_profile'), `export PATH='${bin}':"$PATH"\n`)
  const page = await user.start()
  const input = taskInput(`начни; ${COMMIT}`)
  const creation = create(page, input).then(
    () => 'created',
    (error: Error) => error.message,
  )
  await until('a copy', () => existsSync(`${slow}.made`))
  const { pid } = endpoint()
  process.kill(pid, 'SIGKILL')
  expect(await creation).toContain('Связь с исполнителем потеряна')
  rmSync(slow)

  const receipt = await until('the receipt', () =>
    page.evaluate(async () => (await yelto.executionOperations()).find(({ state }) => state !== 'running')),
  )
  expect(receipt).toMatchObject({
    kind: 'task.create',
    state: 'complete',
    message: expect.stringContaining('Сохранённая задача найдена'),
  })
  expect(user.git('worktree', 'list').split('\n')).toHaveLength(2)
  const { pid: next } = endpoint()
  expect(next).not.toBe(pid)
  await user.quit()
  await executorEnds(next)
})
