import { expect, test } from 'vitest'
import { visibleStrip } from './media/strip.ts'
import { ageText, casesWord, queueOf, sinceText } from './order.ts'
import { mediaAddress } from './service/api.ts'
import { startScript, tokenFile } from './service/companion.ts'
import { readSnapshot } from './service/records.ts'

test('skipped cases move to the end, the longest ago first, until there is news of them', () => {
  const panes = ['a', 'b', 'c', 'd'].map((id) => ({ id, last: 1 }))
  const goals = [{ id: 'g', last: 5 }]
  const snapshot = readSnapshot({ workspaces: [{ panes }], goals, queue: ['a', 'gone', 'b', 'c', 'g', 'd', 'd'] })
  const ids = queueOf(snapshot, { 'a:1': 20, 'b:1': 10, 'g:4': 30 }).map(({ id }) => id)
  expect(ids).toEqual(['c', 'g', 'd', 'b', 'a'])
})

test('whatever the service leaves out or gets wrong, the panel can be drawn', () => {
  const { workspaces, ...rest } = readSnapshot({ workspaces: [{ panes: [{ id: 7, options: 'x', send: 1 }, null] }] })
  expect(rest).toEqual({ closed: [], goals: [], queue: [], running: false, yelto_ok: true, minutes: 0 })
  expect(workspaces[0]?.panes).toMatchObject([{ id: '7', options: [], media: [], minutes: 5 }])
  expect(workspaces[0]?.panes[0]).not.toHaveProperty('send')
})

test.each([
  [undefined, '', ''],
  [0, '1 мин', 'только что'],
  [0.5, '30 мин', 'только что'],
  [23.4, '23 ч', '23 ч назад'],
  [36, '2 д', '2 д назад'],
])('%s hours', (hours, age, since) => expect([ageText(hours), sinceText(hours)]).toEqual([age, since]))

test('the word for a case goes with its number', () => {
  expect([1, 3, 11, 22, 25].map(casesWord)).toEqual(['дело', 'дела', 'дел', 'дела', 'дел'])
})

test.each([
  ['/t/ext', '/t/state/yelto-token.txt', '/t/start.sh'],
  ['/t/ext//', '/t/state/yelto-token.txt', '/t/start.sh'],
  ['C:\\t\\ext\\', 'C:\\t\\state\\yelto-token.txt', 'C:\\t\\start.cmd'],
])('the service of %s has its files beside it', (folder, token, script) => {
  expect([tokenFile(folder), startScript(folder)]).toEqual([token, script])
})

test('a picture is asked for under the very id that the service gave it', () => {
  expect(mediaAddress('a b', 'w:1/снимок 2.png?')).toBe(
    '/.queue/media/w:1/%D1%81%D0%BD%D0%B8%D0%BC%D0%BE%D0%BA%202.png%3F?t=a%20b',
  )
})

test.each([
  ['wholly in sight', { top: 100, bottom: 700 }, { x: 10, y: 100, width: 300, height: 600 }],
  ['cut at the top', { top: -440, bottom: 160.4 }, { x: 10, y: 0, width: 300, height: 160 }],
  ['with 159 px left', { top: 641, bottom: 1241 }, undefined],
])('a web page %s', (_, box, strip) => {
  expect(visibleStrip({ left: 10.2, right: 310.2, ...box }, { top: 0, bottom: 800 })).toEqual(strip)
})
