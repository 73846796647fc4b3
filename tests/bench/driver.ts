// What agents do with a page, beside playwright-core on the same pages in the same browser.

import { once } from 'node:events'
import { mkdtempSync, rmSync } from 'node:fs'
import { createServer } from 'node:http'
import type { AddressInfo } from 'node:net'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { chromium } from 'playwright-core'
import { createMemoryDesktop } from '#desktop'
import { CdpDriver } from '#main/browser/automation'
import { findBrowser } from '../../src/desktop/browser/browser-program.ts'
import { createPartition } from '../../src/desktop/web/partition.ts'
import { atMostTimes, benchmark, sideBySide } from './support/measure.ts'

const ROUNDS = 15
const CLICKS = 40

const item = (index: number) =>
  `<li><a href="/item/${index}">Товар ${index}</a> <span>цена ${index * 7} ₽</span> <button>Купить ${index}</button></li>`
/** 5,000 elements. */
const SHOP = `<h1>Магазин</h1><ul>${Array.from({ length: 1250 }, (_, index) => item(index)).join('')}</ul>`
const COUNTER = '<button onclick="this.title = ++document.title">Ещё</button>'

const server = createServer(({ url }, response) => {
  response.setHeader('content-type', 'text/html; charset=utf-8')
  response.end(`<!doctype html><title>0</title>${url === '/shop' ? SHOP : COUNTER}`)
})
await once(server.listen(0, '127.0.0.1'), 'listening')
const site = `http://127.0.0.1:${(server.address() as AddressInfo).port}`

async function timed(work: () => Promise<unknown>): Promise<number> {
  const startedAt = performance.now()
  await work()
  return performance.now() - startedAt
}

await benchmark(async (atEnd) => {
  const folder = mkdtempSync(join(tmpdir(), 'bench-driver-'))
  atEnd(() => rmSync(folder, { recursive: true, force: true, maxRetries: 5 }))
  const partition = createPartition({
    folder: join(folder, 'data'),
    scaleFactor: () => 1,
    clipboard: createMemoryDesktop().clipboard,
    rules: {
      identity: ({ userAgent }) => ({ userAgent, acceptLanguage: 'ru', brands: [], platform: 'Linux' }),
      blockedPorts: () => [],
      allowsRequest: () => true,
      scripts: [],
    },
  })
  atEnd(partition.stop)
  const view = partition.createView({
    windowOpen() {},
    download: () => undefined,
    login: async () => undefined,
    dialog: async () => ({ accept: false }),
  })
  const driver = new CdpDriver({ paneId: 'p', tabId: 't', page: () => view })
  const browser = await chromium.launch({ executablePath: findBrowser(), args: ['--no-sandbox'] })
  atEnd(() => browser.close())
  const page = await browser.newPage()

  await Promise.all([driver.navigate(`${site}/shop`), page.goto(`${site}/shop`)])
  const read = await sideBySide(
    ROUNDS,
    () => timed(() => driver.snapshot()),
    () => timed(() => page.ariaSnapshot({ mode: 'ai' })),
  )
  const { text, omitted } = await driver.snapshot()
  const lines = text.split('\n').length
  // As if it were not cut.
  const length = { ours: (text.length * (lines + omitted)) / lines, theirs: (await page.ariaSnapshot()).length }

  await Promise.all([driver.navigate(site), page.goto(site)])
  const ref = await driver.refOf({ role: 'button', name: 'Ещё' })
  const click = await sideBySide(
    CLICKS,
    () => timed(() => driver.click(ref)),
    () => timed(() => page.getByRole('button').click()),
  )
  const peer = 'playwright-core'
  return [
    { what: 'Snapshot of 5,000 elements, median', unit: 'ms', peer, ...read, aim: atMostTimes(1) },
    { what: 'Its length', unit: 'characters', peer, ...length, aim: atMostTimes(1) },
    { what: 'Click on a button, median', unit: 'ms', peer, ...click, aim: atMostTimes(1) },
  ]
})
