import { expect, test } from 'vitest'
import { PageLog } from './page-log.ts'

test('a log keeps its newest messages and pages, and counts what it dropped', () => {
  const log = new PageLog()
  for (let page = 1; page <= 9; page++) log.newPage(`https://a.example/${page}`)
  log.console('error', 'внутреннее', 'chrome-extension://x/y.js')
  for (let seq = 1; seq <= 402; seq++) log.console('verbose', 'я'.repeat(3000))
  expect(log.pages.map(({ page }) => page)).toEqual([2, 3, 4, 5, 6, 7, 8, 9])
  expect(log.messages).toHaveLength(400)
  expect(log.messages[0]).toMatchObject({ seq: 3, page: 9, level: 'info', text: 'я'.repeat(2000) })
  expect(log.dropped).toBe(2)
})

test('who gets the tab later does not read of its earlier pages', () => {
  const log = new PageLog()
  for (const page of ['bank', 'mail', 'own']) {
    log.newPage(`https://${page}.example/`)
    log.console('error', page)
  }
  log.forgetEarlierPages()
  expect([log.pages.map(({ url }) => url), log.messages.map(({ text }) => text)]).toEqual([
    ['https://own.example/'],
    ['own'],
  ])
})

test('a page that writes down a saved password tells it to no agent', () => {
  const log = new PageLog()
  log.secrets.add('п@роль 1')
  log.console('info', 'вход {"password":"п@роль 1"}')
  log.network({
    method: 'GET',
    url: `https://a.example/?${new URLSearchParams({ p: 'п@роль 1' })}`,
    status: 404,
    error: '',
  })
  expect(log.messages.map(({ text }) => text)).toEqual([
    'вход {"password":"•••"}',
    'GET https://a.example/?p=••• — 404',
  ])
})
