import { existsSync, mkdirSync, mkdtempSync, readFileSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterAll, afterEach, beforeAll, expect, test, vi } from 'vitest'
import { withForms } from '#bridge'
import type { PtyDataEvent, PtyExitEvent } from '#shared/programs/terminals'
import { removeFolder } from '../../../../tests/remove-folder.ts'
import { appendTermDebug } from './debug-log.ts'
import { until } from './test-daemon.ts'
import { attachView, createTestTerminals, linesOf, TestPage, type TestTerminals } from './testing.ts'

const folder = mkdtempSync(join(tmpdir(), 'panes-'))
let terminals: TestTerminals

beforeAll(() => {
  vi.stubEnv('HOME', folder)
  vi.stubEnv('YELTO_DATA_DIR', folder)
})
afterEach(() => terminals.shutdown())
afterAll(async () => {
  await diagnosticsWritten()
  vi.unstubAllEnvs()
  removeFolder(folder)
})

/** Lines reach the file in their order. */
const diagnosticsWritten = () => appendTermDebug({})

const outputOf = (page: TestPage) =>
  page
    .payloads<PtyDataEvent>('pty:data')
    .map(({ data }) => data)
    .join('')

const command = (paneId: string, customCommand: string) => ({
  paneId,
  workspaceId: 'w1',
  cwd: folder,
  agent: 'custom',
  customCommand,
  cols: 80,
  rows: 24,
})

const ended = (page: TestPage, paneId: string) =>
  page.payloads<PtyExitEvent>('pty:exit').some((event) => event.paneId === paneId)

test('a page that reloads in the middle of a flood misses no line and repeats none', async () => {
  let page = new TestPage()
  const pages = [page]
  terminals = createTestTerminals(pages)
  const more = 'seq $((i+1)) $((i+10000)); i=$((i+10000))'
  terminals.requests['pty:watch']('t1', page.page)
  // The program waits for a key at its end, so that its pane is still there for the last look.
  terminals.requests['pty:spawn'](
    command('t1', `i=0; until [ -e stop ]; do ${more}; done; ${more}; echo last $i.; read key`),
  )
  await until(() => page.payloads('pty:data').length > 2)

  let view = await attachView(terminals, page, 't1')
  for (let reload = 0; reload < 3; reload++) {
    await until(() => view.batches.length > 5)
    page.emit('navigated', { sameDocument: false })
    page = new TestPage()
    pages[0] = page
    const left = terminals.mirror.screen('t1')
    await until(() => terminals.mirror.screen('t1') !== left)
    view = await attachView(terminals, page, 't1')
  }
  writeFileSync(join(folder, 'stop'), '')
  const lastLine = () => /^last (\d+)\.$/m.exec(linesOf(view.term, 24).join('\n'))
  await until(lastLine)
  const last = Number(lastLine()![1])

  const numbers = linesOf(view.term)
    .filter((line) => /^\d+$/.test(line))
    .slice(-10_000)
    .map(Number)
  expect(numbers).toEqual(Array.from({ length: 10_000 }, (_, index) => last - 9999 + index))
  let { seq } = view.snapshot!
  for (const batch of view.batches.filter((each) => each.seq! > view.snapshot!.seq)) {
    seq += batch.data.length
    expect(batch.seq).toBe(seq)
  }
  expect(terminals.has('t1')).toBe(true)
})

test('a flood that nobody watches neither stops nor outruns the mirror', async () => {
  const page = new TestPage()
  terminals = createTestTerminals([page])
  let largest = 0
  const watch = setInterval(() => {
    largest = Math.max(largest, terminals.mirror.backlog('t1'))
  }, 1)
  terminals.requests['pty:spawn'](
    command('t1', `head -c 10000000 /dev/zero | tr '\\0' x | fold -w 79; echo; echo done`),
  )
  await until(() => ended(page, 't1'))
  clearInterval(watch)
  await until(() => terminals.mirror.screen('t1').includes('done'))
  expect(largest).toBeLessThan(2_000_000)
})

test('typing in one pane is answered while another floods', async () => {
  const page = new TestPage()
  terminals = createTestTerminals([page])
  terminals.requests['pty:spawn'](command('flood', 'yes "some text of a long log line that never ends"'))
  terminals.requests['pty:spawn'](command('typed', 'cat'))
  terminals.requests['pty:watch']('typed', page.page)
  await until(() => terminals.has('typed') && terminals.mirror.screen('flood').includes('log line'))
  for (const typed of ['a', 'ab', 'abc']) {
    terminals.requests['pty:input']({ paneId: 'typed', data: typed.slice(-1), binary: false })
    await until(() => outputOf(page) === typed && terminals.mirror.screen('typed').trim() === typed)
  }
  expect(terminals.has('flood')).toBe(true)
})

test('two spawns at once start one program; a kill stops a spawn that is still prepared', async () => {
  const page = new TestPage()
  const plans: (() => void)[] = []
  terminals = createTestTerminals([page])
  terminals.stages.push({ name: 'plan', run: () => new Promise((resolve) => plans.push(() => resolve(undefined))) })
  const { requests } = terminals
  requests['pty:spawn'](command('t1', 'echo first'))
  requests['pty:spawn'](command('t1', 'echo second'))
  await until(() => plans.length === 1)
  requests['pty:kill']({ paneId: 't1' })
  requests['pty:spawn'](command('t1', 'echo third; read key'))
  await until(() => plans.length === 2)
  for (const plan of plans) plan()
  requests['pty:watch']('t1', page.page)
  await until(() => outputOf(page).includes('third'))
  expect(outputOf(page)).not.toMatch(/first|second/)
})

test('what is typed while a start is prepared reaches the program, also a later one, and reports do not', async () => {
  const page = new TestPage()
  const plans: (() => void)[] = []
  terminals = createTestTerminals([page])
  terminals.stages.push({ name: 'plan', run: () => new Promise((resolve) => plans.push(() => resolve(undefined))) })
  const { requests } = terminals
  const type = (data: string) => requests['pty:input']({ paneId: 't1', data, binary: false })
  type('nobody ')
  requests['pty:spawn'](command('t1', 'read line; echo "got $line."'))
  type('one ')
  type('\x1b[I')
  requests['pty:kill']({ paneId: 't1' })
  requests['pty:spawn'](command('t1', 'read line; echo "got $line."'))
  type('two\r')
  await until(() => plans.length === 1)
  plans[0]!()
  requests['pty:watch']('t1', page.page)
  await until(() => outputOf(page).includes('got one two.'))
})

test.each([
  { name: 'a stage that refuses', block: 'Нет сети', refusal: 'Нет сети' },
  { name: 'a stage that fails', block: undefined, refusal: 'Не удалось запустить панель: сломано' },
])('$name ends the pane with its reason', async ({ block, refusal }) => {
  const page = new TestPage()
  terminals = createTestTerminals([page])
  const later = vi.fn()
  const released = vi.fn()
  terminals.stages.push(
    { name: 'guard', run: () => (block ? { refuse: block } : Promise.reject(new Error('сломано'))) },
    { name: 'later', run: later },
  )
  terminals.on('released', released)
  terminals.requests['pty:spawn'](command('t1', 'echo RAN'))
  await until(() => ended(page, 't1'))
  expect(page.sent).toEqual([['pty:exit', { paneId: 't1', exitCode: 1, refusal }]])
  expect(terminals.has('t1')).toBe(false)
  expect(later).not.toHaveBeenCalled()
  expect(released).toHaveBeenCalledExactlyOnceWith('t1')
})

test('a closed pane starts no program for the view that it still has for a moment', async () => {
  terminals = createTestTerminals([])
  const launching = vi.fn()
  terminals.on('launching', launching)
  terminals.requests['scrollback:delete']('t1')
  terminals.requests['pty:spawn'](command('t1', 'read key'))
  terminals.requests['pty:spawn'](command('t2', 'read key'))
  await until(() => terminals.has('t2'))
  expect(launching.mock.calls).toEqual([['t2']])
})

test('a program that cannot be started ends its pane, and nobody takes it for started', async () => {
  const page = new TestPage()
  terminals = createTestTerminals([page])
  const heard: string[] = []
  for (const event of ['spawned', 'exited', 'released'] as const) terminals.on(event, () => heard.push(event))
  terminals.requests['pty:spawn']({ ...command('t1', 'echo RAN'), cwd: join(folder, 'gone') })
  await until(() => ended(page, 't1'))
  expect(heard).toEqual(['exited', 'released'])
})

test('a launch that is called off frees what its stages have prepared, unless the next one has begun', async () => {
  terminals = createTestTerminals([])
  const { stages, requests, on } = terminals
  const heard: string[] = []
  const finish: (() => void)[] = []
  stages.push({ name: 'slow', run: () => new Promise((resolve) => finish.push(() => resolve(undefined))) })
  on('released', () => heard.push('released'))
  const prepare = async () => {
    const { length } = finish
    requests['pty:spawn'](command('t1', 'echo RAN'))
    await until(() => finish.length > length)
  }
  await prepare()
  requests['pty:kill']({ paneId: 't1' })
  await prepare()
  finish[0]!()
  await new Promise(setImmediate)
  expect(heard).toEqual([])
  requests['pty:kill']({ paneId: 't1' })
  finish[1]!()
  await until(() => heard.length > 0)
  expect(terminals.has('t1')).toBe(false)
})

test('a saved pane whose id is not a safe file name is told why it does not start', () => {
  const page = new TestPage()
  terminals = createTestTerminals([page])
  const launching = vi.fn()
  terminals.on('launching', launching)
  withForms('pty:spawn', terminals.requests['pty:spawn'])([command('../t1', 'echo RAN')], page.page)
  const refusal = expect.stringContaining('недопустимый идентификатор')
  expect(page.sent).toEqual([['pty:exit', { paneId: '../t1', exitCode: 1, refusal }]])
  expect(launching).not.toHaveBeenCalled()
})

test('each stage sees what the earlier ones amended, and the program starts with all of it', async () => {
  const page = new TestPage()
  terminals = createTestTerminals([page])
  const spawned = vi.fn()
  terminals.on('spawned', spawned)
  for (const name of ['first', 'second']) {
    terminals.stages.push({
      name,
      async run({ options }) {
        options.customCommand += ` ${name}`
      },
    })
  }
  terminals.requests['pty:watch']('t1', page.page)
  terminals.requests['pty:spawn'](command('t1', 'echo asked'))
  await until(() => ended(page, 't1'))
  expect(outputOf(page)).toContain('asked first second')
  expect(spawned.mock.calls).toMatchObject([[{ options: { customCommand: 'echo asked first second' } }]])
})

test('the diagnostics tell how long a start took, and begin anew when they are large', async () => {
  const log = join(folder, '.yeltocode', 'term-debug.log')
  await diagnosticsWritten()
  mkdirSync(join(folder, '.yeltocode'))
  writeFileSync(log, 'x'.repeat(1_000_001))
  terminals = createTestTerminals([new TestPage()])
  terminals.stages.push({ name: 'plan', run: () => undefined })
  terminals.requests['pty:spawn'](command('t1', 'echo ready; read key'))
  await until(() => existsSync(`${log}.1`) && existsSync(log) && readFileSync(log, 'utf8').endsWith('\n'))
  const record = JSON.parse(readFileSync(log, 'utf8').split('\n')[0]!)
  expect(record).toMatchObject({ ev: 'spawn', pane: 't1', agent: 'custom', bg: false, size: '80x24', end: 'text' })
  const phases = ['gate', 'plan', 'freshScreen', 'specMs', 'ptySpawnMs']
  expect(Object.keys(record).filter((key) => phases.includes(key))).toEqual(phases)
})
