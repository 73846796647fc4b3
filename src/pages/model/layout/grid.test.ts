import { describe, expect, it } from 'vitest'
import { addToAutoGrid, removeFromAutoGrid, smartSplit } from './auto-grid.ts'
import { balancedRows, buildGrid, chooseShape, gridRows, isGrid } from './even-grid.ts'
import { minSplitCellPx, paneSizeFor, termMetrics } from './metrics.ts'
import { migrateGridHeights, normalizeLayout } from './repair-tree.ts'
import { column, grid, leaf, picture, row } from './testing.ts'

const AREA = { width: 1600, height: 900 }

it('measures terminals', () => {
  const thirteen = { cellW: 7.618, cellH: 18, chromeW: 41, chromeH: 52 }
  for (const size of [undefined, 0, -5, Number.NaN, 13]) {
    const { cellW, ...rest } = termMetrics(size)
    expect({ cellW: Number(cellW.toFixed(6)), ...rest }).toEqual(thirteen)
  }
  expect(termMetrics(5).cellW).toBeCloseTo(4.688)
  expect(termMetrics(5).cellH).toBe(12)
  expect(paneSizeFor(80, 24)).toEqual({ w: 651, h: 484 })
  expect(paneSizeFor(60, 14)).toEqual({ w: 499, h: 304 })
  expect([minSplitCellPx('x', 36), minSplitCellPx('y', 36), minSplitCellPx('y', 200)]).toEqual([194, 124, 200])
})

it.each([
  [2, AREA, [2]],
  [3, AREA, [2, 1]],
  [4, AREA, [2, 2]],
  [5, AREA, [3, 2]],
  [7, AREA, [4, 3]],
  [8, AREA, [4, 4]],
  [9, AREA, [3, 3, 3]],
  [4, { width: 800, height: 1000 }, [2, 1, 1]],
  [3, { width: 3000, height: 900 }, [3]],
  [3, undefined, [2, 1]],
  [7, undefined, [3, 2, 2]],
  [10, { width: 0, height: 0 }, [4, 3, 3]],
  [0, AREA, []],
])('shapes %i panes in %j as %j', (n, area, shape) => {
  expect(chooseShape(n, area)).toEqual(shape)
})

it('builds and reads grids', () => {
  expect(balancedRows(7, 3)).toEqual([3, 2, 2])
  expect(picture(buildGrid(['a', 'b', 'c']))).toBe('ab/c')
  expect(buildGrid(['a'])).toEqual(leaf('a'))
  expect(buildGrid([])).toBeNull()
  expect(gridRows(grid('ab/c'))).toEqual([['a', 'b'], ['c']])
  expect(gridRows(column('c', [grid('a/b'), leaf('c')]))).toBeNull()
  expect(gridRows(row('r', [grid('ab'), leaf('c')]))).toBeNull()
  expect(isGrid(null)).toBe(true)
})

describe('an automatic grid', () => {
  it('takes panes one by one', () => {
    let tree = addToAutoGrid(null, 'a', undefined, AREA)
    const seen = [...'bcdefghi'].map((id) => {
      tree = addToAutoGrid(tree, id, undefined, AREA)
      return picture(tree)
    })
    expect(seen).toEqual(['ab', 'ab/c', 'ab/cd', 'ab/cde', 'abf/cde', 'abf/cdeg', 'abfh/cdeg', 'abf/cde/hgi'])
  })

  it.each([
    ['ab/cd', 'd', 3000, 900, 'abc'],
    ['ab/cd', 'a', 3000, 900, 'bcd'],
    ['ab/cd/ef', 'c', 2600, 1000, 'ab/def'],
    ['ab/cd/ef', 'a', 2600, 1000, 'bcd/ef'],
    ['a', 'a', 1600, 900, ''],
    ['ab', 'x', 1600, 900, 'ab'],
  ])('%s without %s in %i × %i', (before, id, width, height, after) => {
    expect(picture(removeFromAutoGrid(grid(before), id, { width, height }))).toBe(after)
  })
})

it('cuts a pane where a tree is no grid', () => {
  const handMade = row('r', [grid('a/b'), leaf('c')])
  expect(picture(smartSplit(handMade, 'n', { width: 3000, height: 900 }))).toBe('(a/b)cn')
})

describe('a stored tree', () => {
  it.each([
    [
      [2 / 3, 1 / 3],
      [0.5, 0.5],
    ],
    [
      [0.7, 0.3],
      [0.7, 0.3],
    ],
    [
      [0.6667, 0.3333],
      [0.6667, 0.3333],
    ],
  ])('with the heights %j gets %j', (heights, expected) => {
    const tree = column('c', [row('r', [leaf('a'), leaf('b')]), leaf('c')], heights)
    expect(migrateGridHeights(tree)).toMatchObject({ sizes: expected })
  })

  it('ends up with exactly the panes of the workspace', () => {
    const fix = (tree: Parameters<typeof normalizeLayout>[0], ids: string) =>
      picture(normalizeLayout(tree, [...ids], AREA))
    expect(fix(undefined, 'abcd')).toBe('ab/cd')
    expect(fix(grid('ax/b'), 'ab')).toBe('a/b')
    expect(fix(grid('ab/ca'), 'abc')).toBe('b/ca')
    expect(fix(row('r', [grid('a/b'), leaf('c')]), 'abcd')).toBe('(a/b)cd')
    expect(fix(grid('ab'), '')).toBe('')
    const kept = row('r', [leaf('a'), leaf('b')], [0.3, 0.7])
    expect(normalizeLayout(kept, ['a', 'b'], AREA)).toBe(kept)
  })

  it('is built anew when it is damaged', () => {
    const damaged = { type: 'split', id: 'c', direction: 'column' } as unknown as ReturnType<typeof grid>
    expect(picture(normalizeLayout(damaged, ['a', 'b'], AREA))).toBe('ab')
  })
})
