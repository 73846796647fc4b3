import { expect, test } from 'vitest'
import type { PhoneNode, PhoneScreen } from '../driver.ts'
import { dedupe } from './order.ts'
import { RefTable } from './refs.ts'

type Place = [x: number, y: number]

const LIST = { top: 40, bottom: 800 }
const GOODS = ['Хлеб', 'Молоко', 'Сыр', 'Рыба', 'Мёд', 'Чай', 'Соль', 'Рис', 'Лук', 'Мыло', 'Сок', 'Кофе']

/** Where the text and the button of each row are. */
const LAYOUTS: Record<string, (row: number) => [text: Place, button: Place]> = {
  'beside its text': (row) => [
    [0, row * 90],
    [300, row * 90 + 10],
  ],
  'below its text': (row) => [
    [0, row * 200],
    [0, row * 200 + 100],
  ],
  'above its text, in two columns': (row) => {
    const [x, y] = [(row % 2) * 200, Math.floor(row / 2) * 220]
    return [
      [x, y + 100],
      [x, y],
    ]
  },
}

const node = ([x, y]: Place, more: Partial<PhoneNode>): PhoneNode => ({
  ...{ role: 'btn', label: '', x, y, w: 100, h: 60, ref: '' },
  ...more,
})

/** What can be seen of a list between two bars. The `value` tells whose each element is; names don't depend on it. */
function show(layout: string, goods: readonly string[], scrolled: number, button: Partial<PhoneNode>): PhoneNode[] {
  const rows = goods.flatMap((value, row) => {
    const [text, place] = LAYOUTS[layout]!(row)
    // Others that come into sight cost the same.
    const price = node([150, place[1]], { role: 'text', label: `${GOODS.indexOf(value) % 5}9 ₽`, value })
    return [node(text, { role: 'text', label: value, value }), price, node(place, { ...button, value })]
  })
  const seen = rows.flatMap((each) => {
    const top = LIST.top + each.y - scrolled
    const [y, end] = [Math.max(LIST.top, top), Math.min(LIST.bottom, top + each.h)]
    return end > y ? { ...each, y, h: end - y } : []
  })
  return dedupe([node([0, 0], { label: 'Корзина', h: 40 }), ...seen, node([0, LIST.bottom], { label: 'Оплатить' })])
}

const screen = (nodes: PhoneNode[]): PhoneScreen => ({
  ...{ app: 'shop', w: 400, h: 860, keyboard: false, via: 'ax' },
  nodes,
})

const cases = Object.keys(LAYOUTS).flatMap((layout): [string, Partial<PhoneNode>][] => [
  [layout, { label: 'Удалить', id: 'delete' }],
  [layout, { role: 'switch', checked: true }],
])

test.each(cases)('the name of a button %s never passes to another row: %o', (layout, button) => {
  const wrong: string[] = []
  /** Answers the share of the elements that had their names before. */
  const compare = (what: string, before: PhoneNode[], after: PhoneNode[]): number => {
    const table = new RefTable()
    const known = new Map(table.assign(screen(before)).map(({ ref, value }) => [ref, value]))
    const kept = table.assign(screen(after)).filter(({ ref }) => known.has(ref))
    const passed = kept.filter(({ ref, value }) => known.get(ref) !== value)
    wrong.push(...passed.map(({ ref, value }) => `${what}: ${ref} of ${known.get(ref)} is now of ${value}`))
    return kept.length / after.length
  }

  for (const from of [0, 50, 130, 200]) {
    const before = show(layout, GOODS, from, button)
    for (let to = 0; to < 900; to += 30) {
      const kept = compare(`from ${from} to ${to}`, before, show(layout, GOODS, to, button))
      if (Math.abs(to - from) < 60) expect(kept).toBeGreaterThan(0.6)
    }
    for (const gone of GOODS.filter((name) => before.some(({ label }) => label === name))) {
      const rest = GOODS.filter((name) => name !== gone)
      compare(`without ${gone}`, before, show(layout, rest, from, button))
      const changed = GOODS.map((name) => (name === gone ? 'Икра' : name))
      compare(`another in place of ${gone}`, before, show(layout, changed, from, button))
    }
  }
  expect(wrong).toEqual([])
})

const text = (label: string, y: number) => node([0, y], { role: 'text', label })
const like = (y: number) => node([200, y], { label: 'Нравится' })
const cart = (first: string, count: string) => [text(first, 0), text(count, 90), like(90), text('б', 180), like(270)]
const pane = node([0, 0], { h: 400, scroll: true })

test.each<[string, keeps: boolean, before: PhoneNode[], after: PhoneNode[]]>([
  ['of the next post', false, [text('Анна', 100), like(500)], [text('Борис', 150), like(550), text('Море', 650)]],
  ['in another row', false, [text('а', 0), like(0), text('б', 90)], [text('а', 0), text('б', 90), like(90)]],
  ['whose heading has left', true, [text('а', 0), text('б', 90), like(180)], [text('а', 0), like(90)]],
  ['below a new line', true, [text('а', 0), like(90)], [text('а', 0), text('б', 90), like(180)]],
  ['of a bar below the list', true, [text('а', 0), like(700)], [text('б', 0), like(700)]],
  ['beside a number that it counts up', true, cart('а', '1'), cart('а', '2')],
  ['beside the same number of something else', false, cart('а', '1'), cart('в', '1')],
  [
    'without a label, whose list scrolls in its place',
    true,
    [text('а', 0), pane, text('б', 90)],
    [pane, text('в', 90)],
  ],
])('the button %s keeps its name: %s', (_, keeps, before, after) => {
  const table = new RefTable()
  const nameOf = (nodes: PhoneNode[]) => table.assign(screen(nodes)).find(({ role }) => role === 'btn')?.ref
  expect(nameOf(before) === nameOf(after)).toBe(keeps)
})
