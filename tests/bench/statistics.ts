// Token statistics of a gigabyte of transcripts, and the dashboard of a user with many workspaces.

import { closeSync, mkdirSync, openSync, readFileSync, readSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { setTimeout as sleep } from 'node:timers/promises'
import type { Page } from 'playwright-core'
import { createPlace, startApplication } from '../journeys/support/application.ts'
import { SETTLED } from '../journeys/support/terminal.ts'
import { watchEchoes } from './support/echoes.ts'
import { atMost, atMostTimes, benchmark, median, percentile } from './support/measure.ts'
import { stateOfShells } from './support/saved-state.ts'

const FILES = 200
const FILE_BYTES = 2 ** 30 / FILES
const ROUNDS = 5
const KEY_GAP_MS = 10
const KEYS_AT_REST = 30
const REQUEST_GAP_MS = 20_000
const DAY_MS = 86_400_000

const CODE = 'export const user_name = (row: Row) => row.fields["name"] ?? \'\' // имя пользователя\n'

/** A request as Claude Code records it: a line for each block of the answer, then the result of the tool. */
function requestLines(sessionId: string, request: number, time: number): string {
  const timestamp = new Date(time).toISOString()
  const common = { parentUuid: sessionId, cwd: '/home/user/shop', sessionId, version: '2.1.0', timestamp }
  const usage = {
    input_tokens: 3,
    output_tokens: 200,
    cache_creation_input_tokens: 900,
    cache_read_input_tokens: 50_000,
  }
  const answer = (block: object) => ({
    ...common,
    type: 'assistant',
    requestId: `req_${sessionId}_${request}`,
    message: { id: `msg_${request}`, model: 'claude-opus-4-6', role: 'assistant', content: [block], usage },
  })
  const content = CODE.repeat(10 + ((request * 37) % 120))
  const lines = [
    answer({ type: 'text', text: 'Посмотрю, как устроен этот файл. '.repeat(8) }),
    answer({ type: 'tool_use', name: 'Edit', input: { new_string: CODE.repeat(1 + (request % 20)) } }),
    { ...common, type: 'user', message: { content: [{ type: 'tool_result', content }] }, toolUseResult: { content } },
  ]
  return lines.map((line) => `${JSON.stringify(line)}\n`).join('')
}

function writeTranscripts(home: string) {
  let requests = 0
  const paths = Array.from({ length: FILES }, (_, file) => {
    const folder = join(home, `.claude/projects/-home-user-project${file % 20}`)
    const pieces: Buffer[] = []
    for (let size = 0; size < FILE_BYTES; size += pieces.at(-1)!.length) {
      pieces.push(
        Buffer.from(
          requestLines(
            `session${file}`,
            requests++,
            Date.now() - (file % 28) * DAY_MS - pieces.length * REQUEST_GAP_MS,
          ),
        ),
      )
    }
    mkdirSync(folder, { recursive: true })
    const path = join(folder, `session${file}.jsonl`)
    writeFileSync(path, Buffer.concat(pieces), { flush: true })
    return path
  })
  return { paths, requests }
}

function plainRead(paths: readonly string[]): number {
  const start = performance.now()
  for (const path of paths) readFileSync(path)
  return performance.now() - start
}

/** The least that any program needs: all goes through one small buffer, as with `cat`. */
function bareRead(paths: readonly string[]): number {
  const buffer = Buffer.allocUnsafe(2 ** 17)
  const start = performance.now()
  for (const path of paths) {
    const file = openSync(path, 'r')
    while (readSync(file, buffer) > 0);
    closeSync(file)
  }
  return performance.now() - start
}

const timeSummary = (page: Page) =>
  page.evaluate(async () => {
    const start = performance.now()
    const { totals } = await yelto.usageSummary(true)
    return { ms: performance.now() - start, output: totals.output }
  })

/** From the click to the first picture in which cards reach the window's lower edge. */
const timeDashboard = (page: Page) =>
  page.getByRole('button', { name: 'Дашборд' }).evaluate(async (entry: HTMLElement) => {
    const start = performance.now()
    entry.click()
    const lowest = () => document.querySelector('.dash-card:last-of-type')?.getBoundingClientRect().bottom ?? 0
    do await new Promise(requestAnimationFrame)
    while (lowest() < innerHeight)
    await new Promise((drawn) => setTimeout(drawn))
    return performance.now() - start
  })

await benchmark(async (atEnd) => {
  const place = createPlace()
  atEnd(place.remove)
  place.write('app/settings.json', { ...SETTLED, renderer: 'dom' })
  const { paths, requests } = writeTranscripts(place.home)
  const times = {
    plain: [] as number[],
    bare: [] as number[],
    first: [] as number[],
    second: [] as number[],
    dashboard: [] as number[],
  }
  const delays: number[] = []
  const delaysAtRest: number[] = []

  // A new process for each round: only its first summary reads the files, and only its first dashboard loads a script.
  for (let round = 0; round < ROUNDS; round++) {
    place.write('app/state.json', stateOfShells(place.home, 50, 6))
    const application = await startApplication({ place })
    try {
      const { page } = application
      const echoes = await watchEchoes(page, 'w1p1')
      await sleep(1500)
      for (let key = 0; key < KEYS_AT_REST; key++) await echoes.press().then(() => sleep(KEY_GAP_MS))
      delaysAtRest.push(...(await echoes.take()))
      times.plain.push(plainRead(paths))
      times.bare.push(bareRead(paths))
      let reading = true
      const summary = timeSummary(page).finally(() => (reading = false))
      while (reading) await echoes.press().then(() => sleep(KEY_GAP_MS))
      const { ms, output } = await summary
      if (output !== requests * 200) throw new Error(`${output} tokens of output in ${requests} requests`)
      times.first.push(ms)
      delays.push(...(await echoes.take()))
      times.second.push((await timeSummary(page)).ms)
      times.dashboard.push(await timeDashboard(page))
    } finally {
      await application.quit()
    }
  }

  const first = median(times.first)
  return [
    {
      what: 'tokens of 1 GB of transcripts',
      unit: 'ms',
      ours: first,
      peer: 'readFile of each',
      theirs: median(times.plain),
      aim: atMostTimes(3),
    },
    { what: 'the same', unit: 'ms', ours: first, peer: 'reading into one buffer', theirs: median(times.bare) },
    {
      what: 'the same again',
      unit: 'ms',
      ours: median(times.second),
      peer: 'the first time',
      theirs: first,
      aim: atMostTimes(0.05),
    },
    {
      what: `a key's echo meanwhile, 99% of ${delays.length}`,
      unit: 'ms',
      ours: percentile(delays, 0.99),
      peer: 'at rest',
      theirs: percentile(delaysAtRest, 0.99),
      aim: atMost(20, 'ms'),
    },
    {
      what: 'dashboard of 50 workspaces and 300 panes',
      unit: 'ms',
      ours: median(times.dashboard),
      aim: atMost(100, 'ms'),
    },
  ]
})
