// The task board with a long past, while agents work on ten tasks.
import { execFileSync } from 'node:child_process'
import { randomUUID } from 'node:crypto'
import { existsSync } from 'node:fs'
import { join, resolve } from 'node:path'
import { setTimeout as sleep } from 'node:timers/promises'
import type { Page } from 'playwright-core'
import type { TaskRecord, TaskStatus } from '#shared/team/tasks'
import { createAgentHome } from '../agents/home.ts'
import { createPlace, type Place, startApplication, until } from '../journeys/support/application.ts'
import { startDisplay } from '../journeys/support/display.ts'
import { SETTLED, savedState, workspace } from '../journeys/support/terminal.ts'
import { atMost, benchmark, median, percentile } from './support/measure.ts'

/** A year of use: half of the tasks ran in the background. */
const TASKS = 2000
const CHATS = 1000
const RUNNING = 10
const OPENINGS = 9
const KEYS = 300
const KEY_PAUSE_MS = 30
/** Then the programs of the start have ended. */
const REST_MS = 5000
const STATUSES: readonly TaskStatus[] = ['queued', 'ready', 'paused', 'done', 'done', 'archived']

function storeChat(place: Place, folder: string, id: string, fields: object) {
  const more = { id, kind: 'thread', engine: 'claude', status: 'idle', createdAt: 1, updatedAt: 1 }
  place.write(join(folder, id, 'meta.json'), { cwd: place.home, lastText: 'Готово. '.repeat(50), ...more, ...fields })
}

function store(place: Place, root: string) {
  for (let index = 0; index < CHATS; index++) storeChat(place, 'threads', randomUUID(), { title: `Беседа ${index}` })
  for (let index = 0; index < TASKS; index++) {
    const id = randomUUID()
    const inBackground = index % 2 === 1
    const chatId = inBackground ? `rt-${id}` : `chat-${id}`
    const title = `Задача ${index}`
    storeChat(place, inBackground ? 'execution/chats' : 'threads', chatId, { title, gitBranch: `yelto/task-${id}` })
    const status = STATUSES[index % STATUSES.length]!
    const output = 'ok 1 - корзина считает скидку\n'.repeat(300)
    const task: TaskRecord = {
      id,
      version: 1,
      requestHash: '',
      root,
      title,
      instruction: 'Исправь расчёт скидки. '.repeat(20),
      engine: 'claude',
      mode: 'agent',
      teamMode: 'solo',
      quality: { commands: ['npm test'], timeoutMs: 600_000, maxFixAttempts: 3 },
      autoMerge: false,
      target: { kind: 'local' },
      status,
      createdAt: index + 1,
      updatedAt: index + 1,
      fixAttempts: 0,
      chatId,
      result: 'Скидка считалась дважды. '.repeat(40),
      checks: [{ command: 'npm test', ok: true, output, durationMs: 900 }],
      events: Array.from({ length: 12 }, (_, event) => ({
        seq: event + 1,
        at: index + event,
        type: status,
        message: 'Все проверки точного кандидата прошли',
      })),
    }
    place.write(`${inBackground ? 'execution/tasks' : 'development-tasks'}/${id}.json`, task)
  }
  place.write('execution/endpoint.json', {}) // an executor has been there
}

/** Tasks whose agents write without a pause, and whose checks fail and send them back to work. */
async function startTasks(page: Page, root: string) {
  const inputs = Array.from({ length: RUNNING }, (_, index) => ({
    id: randomUUID(),
    root,
    title: `В работе ${index}`,
    instruction: 'начни; поток 8000 200',
    engine: 'claude' as const,
    quality: { commands: ['false'], timeoutMs: 60_000, maxFixAttempts: 3 },
    confirmedQuality: true,
  }))
  await page.evaluate(async (inputs) => {
    for (const input of inputs) {
      await yelto.taskCreate(input)
      await yelto.taskStart(input.id)
    }
  }, inputs)
}

/** From the click to the picture that has the cards. */
const openingMs = (page: Page): Promise<number> =>
  page.getByRole('button', { name: 'Дашборд', exact: true }).evaluate(async (button: HTMLElement) => {
    const startedAt = performance.now()
    button.click()
    do await new Promise(requestAnimationFrame)
    while (!document.querySelector('.task-column .task-card'))
    await new Promise((resolve) => setTimeout(resolve))
    return performance.now() - startedAt
  })

/** Types into the form of a new task; answers the delays from each key to its picture. */
async function keyDelays(page: Page): Promise<number[]> {
  const toggle = page.locator('.task-board > header > button')
  await toggle.click()
  const field = page.getByRole('textbox', { name: 'Что нужно сделать' })
  const delays = await field.evaluateHandle((field: HTMLTextAreaElement) => {
    const delays: number[] = []
    let pressedAt = 0
    field.addEventListener('keydown', ({ timeStamp }) => {
      pressedAt = timeStamp
    })
    field.addEventListener('input', () => requestAnimationFrame(() => delays.push(performance.now() - pressedAt)))
    return delays
  })
  await field.click()
  for (let key = 0; key < KEYS; key++) {
    await page.keyboard.press('x')
    await sleep(KEY_PAUSE_MS)
  }
  await toggle.click()
  return delays.jsonValue()
}

await benchmark(async (atEnd) => {
  const display = await startDisplay()
  atEnd(display.close)
  const agents = createAgentHome()
  atEnd(agents.remove)
  const git = (...args: string[]) => execFileSync('git', ['-C', agents.project, ...args])
  git('init', '-q', '-b', 'main')
  for (const setting of ['user.name', 'user.email']) git('config', setting, 'bench@example.invalid')
  git('commit', '-q', '--allow-empty', '-m', 'начало')

  const place = createPlace()
  atEnd(place.remove)
  place.write('app/settings.json', { ...SETTLED, chatMaxConcurrent: RUNNING })
  place.write('app/state.json', savedState(workspace('w1', agents.project, [])))
  store(place, agents.project)
  // Bundled, the home no longer lies beside its stand-ins.
  const env = { ...agents.env, PATH: `${resolve('tests/agents')}:${process.env.PATH}` }
  const start = () => startApplication({ place, display: display.name, env })
  // After a year of use this is not the first start: the one before has left its index of the journals.
  const earlier = await start()
  const indexes = ['development-tasks', 'execution/tasks'].map((folder) => join(place.data, folder, 'index.jsonl'))
  await until('the indexes', () => indexes.every((file) => existsSync(file)))
  await earlier.quit()
  const application = await start()
  atEnd(application.quit)
  const { page } = application
  await sleep(REST_MS)

  const first = await openingMs(page)
  const atRest = await keyDelays(page)
  await startTasks(page, agents.project)
  const working = page.getByRole('region', { name: 'Работа', exact: true }).locator('h3 > .ui-badge')
  await until('all tasks', async () => (await working.textContent()) === String(RUNNING))
  const openings: number[] = []
  for (let round = 0; round < OPENINGS; round++) {
    await page.locator('.ws-name', { hasText: 'w1' }).click()
    await page.locator('.task-board').waitFor({ state: 'detached' })
    openings.push(await openingMs(page))
  }
  const delays = await keyDelays(page)
  const board = `a board of ${TASKS} tasks`
  return [
    { what: `${board}: opened the first time`, unit: 'ms', ours: first, aim: atMost(300, 'ms') },
    { what: `${board}: opened again, ${RUNNING} run`, unit: 'ms', ours: median(openings), aim: atMost(300, 'ms') },
    {
      what: `a key in its form, ${RUNNING} run: 99%`,
      unit: 'ms',
      ours: percentile(delays, 0.99),
      peer: 'the same while none runs',
      theirs: percentile(atRest, 0.99),
      aim: atMost(20, 'ms'),
    },
  ]
})
