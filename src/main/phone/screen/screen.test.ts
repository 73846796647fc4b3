import { expect, test } from 'vitest'
import type { PhoneNode, PhoneScreen } from '../driver.ts'
import { findByText } from './find.ts'
import { clip } from './nodes.ts'
import { dedupe } from './order.ts'
import { read } from './read.ts'
import { RefTable } from './refs.ts'
import { diffScreens, formatNode, formatScreen } from './text.ts'

const node = (label: string, more: Partial<PhoneNode> = {}): PhoneNode => ({
  role: 'btn',
  label,
  x: 0,
  y: 0,
  w: 100,
  h: 40,
  ref: '',
  ...more,
})
const rows = (labels: string[], more: Partial<PhoneNode> = {}) =>
  labels.map((label, row) => node(label, { y: row * 50, ...more }))
const screen = (nodes: PhoneNode[], app = 'demo'): PhoneScreen => ({
  app,
  w: 400,
  h: 800,
  nodes,
  keyboard: false,
  via: 'ax',
})
const refs = (nodes: readonly PhoneNode[]) => nodes.map(({ ref }) => ref).join(' ')
const labels = (nodes: readonly PhoneNode[]) => nodes.map(({ label }) => label).join(' ')

test('a label keeps whole characters when it is cut', () => {
  expect(clip(`  а\n б${'в'.repeat(77)}`)).toBe(`а б${'в'.repeat(77)}`)
  const cut = clip(`${'в'.repeat(78)}😀!`)
  expect([cut.length, cut.at(-1), cut.isWellFormed()]).toEqual([80, '…', true])
})

test('elements are read by rows, also when three come before each other in a circle', () => {
  const [left, right, below] = [node('1', { y: 10 }), node('2', { x: 200 }), node('3', { y: 60 })]
  expect(labels(dedupe([below, right, left]))).toBe('1 2 3')
  const circle = [node('а', { x: 200 }), node('б', { x: 100, y: 15 }), node('в', { x: 0, y: 30 })]
  expect(
    labels(dedupe([...circle, below]))
      .split(' ')
      .sort(),
  ).toEqual(['3', 'а', 'б', 'в'])
  expect(labels(dedupe([below, ...circle])).at(-1)).toBe('3')
})

test('elements keep their names within an app', () => {
  const table = new RefTable()
  const looks: [PhoneNode[], string][] = [
    [[...rows(['а', 'б', 'в']), node('', { x: 200 })], 'e1 e2 e3 e4'],
    // All elements have moved: the one without a name can't be told from others.
    [[...rows(['нов', 'а', 'б']), node('', { x: 300 })], 'e5 e1 e2 e6'],
    // Gone names do not come back.
    [rows(['в', 'а']), 'e7 e1'],
    // Of two that are alike, either may be the one from before.
    [[node('а'), node('а', { y: 50 })], 'e8 e9'],
  ]
  for (const [nodes, expected] of looks) expect(refs(table.assign(screen(nodes)))).toBe(expected)
  expect(['e9', ' ref=e9 ', '9', 'e1', 'x'].map((ref) => table.find(ref)?.y)).toEqual([
    50,
    50,
    50,
    undefined,
    undefined,
  ])
  expect(refs(table.assign(screen(rows(['а']), 'другая')))).toBe('e1')
})

test.each<[Partial<PhoneNode>, string]>([
  [{ value: 'вкл', checked: true, off: true, x: 10 }, 'e1 btn "Да" ="вкл" [on,disabled] @60,20'],
  [{ label: '', id: 'ok', scroll: true, focused: true }, 'e1 btn #ok [focused,scroll] @50,20'],
  [{ label: '', role: 'list', scroll: true }, 'e1 list @50,20'],
])('an element with %o', (more, line) => {
  expect(formatNode(node('Да', { ref: 'e1', ...more }), { coords: true })).toBe(line)
})

test('changes are told unless the screen itself is shorter', () => {
  const changes = (before: PhoneNode[], after: PhoneNode[], app = 'demo') => {
    const table = new RefTable()
    const prev = table.assign(screen(before, app))
    const next = screen(after)
    return diffScreens(app, prev, next, table.assign(next))
  }
  const many = Array.from({ length: 20 }, (_, index) => `n${index}`)
  const typed = (count: number, of: number) =>
    rows(many.slice(0, of)).map((each, index) => (index < count ? { ...each, value: 'x' } : each))

  expect(changes(rows(['а', 'б']), [node('а', { value: 'x' }), node('в', { y: 50 })]).text).toBe(
    'app: demo · изменения\n~ e1 btn "а" ="x"\n+ e3 btn "в"\n- ушли 1: e2',
  )
  expect(changes(rows(['а']), rows(['а'], { x: 3 })).text).toBe('app: demo · изменения: экран не изменился')
  expect(changes(rows(many.slice(0, 8)), rows(['n0'])).text).toContain('- ушли 7: e2 e3 e4 e5 e6 e7 …')
  expect(changes(rows(many.slice(0, 14)), typed(9, 14)).full).toBe(true)
  expect(changes(rows(many), typed(12, 20)).full).toBe(false)
  expect(changes(rows(['а']), rows(['а']), 'другая').full).toBe(true)
})

test.each<[string, number | undefined, string]>([
  ['ёлка', undefined, 'Елка ёлка'],
  ['ЕЛКА', 2, 'ёлка'],
  ['ёлк', undefined, 'Елка ёлка Ёлка-палка'],
  ['палка', undefined, 'Ёлка-палка'],
  ['написано', undefined, 'Поле'],
  ['  ', undefined, ''],
  ['нет', undefined, ''],
])('looking for "%s" (%s)', (query, nth, found) => {
  const nodes = [node('Елка', { role: 'text' }), node('ёлка'), node('Ёлка-палка'), node('Поле', { value: 'написано' })]
  expect(labels(findByText(nodes, query, nth))).toBe(found)
})

test.each<[string, string[], string[], string, boolean?]>([
  ['adds the lines of a picture, from the top', ['Ещё'], ['Старт', '  ', 'Счёт 5'], 'Старт Ещё Счёт 5'],
  ['keeps a line that happens to hold a short label', ['А'], ['Игра', 'а'], 'Игра А'],
  ['drops a line that the tree has', ['Начать новую игру'], ['» начать новую'], 'Начать новую игру'],
  ['leaves the picture alone when the tree says enough', ['а1', 'б1', 'в1'], ['Старт'], 'а1 б1 в1'],
  ['unless it is asked to read it', ['а1', 'б1', 'в1'], ['Старт'], 'Старт а1 б1 в1', true],
])('reading a screen %s', async (_, tree, lines, expected, ocr = false) => {
  const driver = {
    screen: async () => screen(rows(tree).map((each) => ({ ...each, y: each.y + 20 }))),
    screenshot: async () => ({ png: Buffer.alloc(0), scale: 2 }),
  }
  const blocks = lines.map((text, row) => ({ text, x: 0, y: row * 100, w: 80, h: 20 }))
  const { nodes } = await read(driver, async () => blocks, new AbortController().signal, { ocr })
  expect(labels(nodes)).toBe(expected)
})

test('a picture that cannot be read leaves the tree, and is told', async () => {
  const driver = { screen: async () => screen(rows(['а'])), screenshot: () => Promise.reject(new Error('нет связи')) }
  const found = await read(driver, async () => [], new AbortController().signal, { ocr: true })
  expect([labels(found.nodes), found.via]).toEqual(['а', 'ax'])
  expect(formatScreen(found, found.nodes)).toMatch(/"а"\n\(текст с картинки прочитать не удалось/)
})
