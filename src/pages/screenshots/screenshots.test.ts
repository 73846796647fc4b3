import { expect, test } from 'vitest'
import { estimateTokens, frac, hasPlaceholders, pinsOf, quotePath, renderTemplate } from './index.ts'

test.each([
  ['{{ frame }}, {{other}}', true, '800×600, {{other}}'],
  ['а{{_empty}}б', true, 'аб'],
  ['{{odd1}}', true, '$& {{frame}}'],
  ['{{constructor}}', true, '{{constructor}}'],
  ['{{1st}} {{кадр}} {frame}', false, '{{1st}} {{кадр}} {frame}'],
])('"%s" (placeholders: %s) becomes "%s"', (body, has, text) => {
  expect(hasPlaceholders(body)).toBe(has)
  expect(renderTemplate(body, { frame: '800×600', _empty: '', odd1: '$& {{frame}}' })).toBe(text)
})

test('places, costs and paths as the agent reads them', () => {
  expect([frac(50, 100), frac(1, 8), frac(150, 100), frac(-1, 100)]).toEqual(['0.50', '0.13', '1.00', '0.00'])
  expect([frac(5, 0), frac(5)]).toEqual(['0', '0'])
  expect([estimateTokens(1, 750), estimateTokens(1, 751), estimateTokens(-9, -900)]).toEqual([1, 2, 0])
  expect(['/a/b.png', '/a b/c.png'].map(quotePath)).toEqual(['/a/b.png', '"/a b/c.png"'])
})

test('pins come by their numbers, and the document keeps its order', () => {
  const layers = [{ kind: 'pin', n: 10 }, { kind: 'arrow' }, { kind: 'pin', n: 2 }]
  expect(pinsOf({ layers }).map(({ n }) => n)).toEqual([2, 10])
  expect(layers[0]?.n).toBe(10)
})
