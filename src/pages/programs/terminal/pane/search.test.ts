// @vitest-environment happy-dom

import headless from '@xterm/headless'
import type { Terminal } from '@xterm/xterm'
import { expect, test, vi } from 'vitest'
import type { PaneCore } from './core.ts'
import { createSearch, type SearchStep } from './search.ts'

/** The terminal's own search, with what a window would have selected. */
async function printed(text: string) {
  const term = new headless.Terminal({ cols: 10, rows: 3, scrollback: 100, allowProposedApi: true })
  let from = 0
  let length = 0
  const windowed = Object.assign(term, {
    getSelectionPosition: () => (length ? { start: { x: from % 10, y: Math.floor(from / 10) } } : undefined),
    clearSelection() {
      length = 0
    },
    select(column: number, row: number, cells: number) {
      from = row * 10 + column
      length = cells
    },
  }) as unknown as Terminal
  await new Promise<void>((done) => term.write(text, done))
  const host = document.createElement('div')
  const search = createSearch({ host, widget: { term: windowed }, page: { show: vi.fn() } } as unknown as PaneCore)
  const find = (wanted: string, step: SearchStep) => {
    const { active, total } = search.find(wanted, step)
    return [`${active}/${total}`, from, length, term.buffer.active.viewportY]
  }
  return { find, host, windowed, selected: () => length }
}

test('a search begins with the latest match, goes up first, and round at the end', async () => {
  const { find } = await printed('Ошибка 1\r\nх\r\nх\r\nошибка 2\r\nх\r\nх\r\nх')
  expect(find('оши', 'here')).toEqual(['2/2', 30, 3, 2])
  // Letters that are typed on stay with the match.
  expect(find('ошибка', 'here')).toEqual(['2/2', 30, 6, 2])
  expect(find('ошибка', 'up')).toEqual(['1/2', 0, 6, 0])
  expect(find('ошибка', 'up')).toEqual(['2/2', 30, 6, 2])
  expect(find('ошибка', 'down')).toEqual(['1/2', 0, 6, 0])
  expect(find('нет', 'here').slice(0, 3)).toEqual(['0/0', 0, 0])
})

test('matches behind wide characters, and over the end of a row, are selected whole', async () => {
  const { find } = await printed('漢字 abc abc')
  expect(find('abc', 'here')).toEqual(['2/2', 9, 3, 0])
  expect(find('abc', 'up')).toEqual(['1/2', 5, 3, 0])
  expect(find('漢', 'here').slice(0, 3)).toEqual(['1/1', 0, 2])
})

test('what the search has marked is not selected by the user: his next key or press is about something else', async () => {
  const { find, host, windowed, selected } = await printed('FAIL\r\n')
  for (const type of ['keydown', 'pointerdown']) {
    find('fail', 'here')
    expect(selected()).toBe(4)
    host.dispatchEvent(new Event(type))
    expect(selected()).toBe(0)
  }
  windowed.select(0, 0, 2)
  host.dispatchEvent(new Event('keydown'))
  expect(selected()).toBe(2)
})
