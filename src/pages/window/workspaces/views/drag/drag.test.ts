// @vitest-environment happy-dom

import { describe, expect, it } from 'vitest'
import { pane, workspace } from '#pages/model/workspaces/testing'
import type { Pane } from '#shared/window/state'
import { dropSideAt } from './drop-target.ts'
import {
  currentPaneDrag,
  endPaneDrag,
  hasCanvasPaneDrag,
  PANE_MIME,
  PANES_MIME,
  paneAcceptsDrop,
  readCanvasPaneDrag,
  readPaneDrag,
  writePaneDrag,
  writePanesDrag,
} from './payload.ts'
import { draggedPanes, selectSidebarPanes } from './sidebar.ts'

/** What the drag of a browser carries, without the browser. */
function dragData(data: Record<string, string> = {}): DataTransfer {
  const held = new Map(Object.entries(data))
  return {
    get types() {
      return [...held.keys()]
    },
    getData: (type: string) => held.get(type) ?? '',
    setData: (type: string, text: string) => held.set(type, text),
  } as unknown as DataTransfer
}

const ref = (paneId: string, workspaceId = 'w') => ({ workspaceId, paneId })

describe('what a drag carries', () => {
  it('names the pane on its way until the drag ends', () => {
    const data = dragData()
    writePaneDrag(data, ref('a'))
    expect([readPaneDrag(data), currentPaneDrag(), readCanvasPaneDrag(data)]).toEqual([ref('a'), ref('a'), [ref('a')]])
    endPaneDrag()
    expect(currentPaneDrag()).toBeUndefined()
  })

  it('reads a list alone when both are there, each pane once', () => {
    const data = dragData({ [PANE_MIME]: JSON.stringify(ref('other')) })
    writePanesDrag(data, [ref('a'), ref('b'), ref('a'), ref('')])
    expect(readCanvasPaneDrag(data)).toEqual([ref('a'), ref('b')])
  })

  it.each(['', 'no json', 'null', '{"workspaceId":"w"}', '{"workspaceId":"w","paneId":7}'])(
    'takes %j for no pane',
    (text) => {
      expect(readPaneDrag(dragData({ [PANE_MIME]: text }))).toBeUndefined()
      expect(readCanvasPaneDrag(dragData({ [PANES_MIME]: text }))).toEqual([])
    },
  )

  it('leaves other drags alone', () => {
    expect([hasCanvasPaneDrag(null), hasCanvasPaneDrag(dragData({ 'text/plain': 'w' }))]).toEqual([false, false])
  })
})

it.each([
  [400, 300, 99, 150, 'left'],
  [400, 300, 101, 150, undefined],
  [400, 300, 301, 150, 'right'],
  [400, 300, 200, 74, 'top'],
  [400, 300, 50, 20, 'top'],
  [400, 300, 100 * 0.5, 75 * 0.5, 'left'],
  [400, 300, 400 - 50, 300 - 37.5, 'right'],
  [800, 600, 139, 300, 'left'],
  [800, 600, 141, 300, undefined],
  [100, 60, 35, 30, 'top'],
  [0, 60, 0, 30, undefined],
])('on %i × %i, the point %i, %i means %s', (width, height, x, y, side) => {
  expect(dropSideAt({ left: 10, top: 20, width, height }, 10 + x, 20 + y)).toBe(side)
})

it('takes drops on panes with a conversation only, and never a pane on itself', () => {
  const takes = (agent: Pane['agent'], source?: string) =>
    paneAcceptsDrop(pane('a', { agent }), source ? ref(source) : undefined)
  expect([takes('shell'), takes('files', 'b'), takes('claude', 'a')]).toEqual([true, true, false])
  expect([takes('browser'), takes('phone'), takes('media'), takes('community')]).toEqual([false, false, false, false])
})

describe('the selection of pane rows', () => {
  const visible = ['a', 'b', 'c', 'd']
  const click = (selected: string[], anchor: string | undefined, target: string, keys: string) => {
    const next = selectSidebarPanes(selected, anchor, target, visible, {
      toggle: keys.includes('ctrl'),
      range: keys.includes('shift'),
    })
    return [next.selected.join(''), next.anchor]
  }
  it.each([
    ['a plain click', ['a', 'b'], 'a', 'c', '', 'c', 'c'],
    ['Ctrl adds', ['a'], 'a', 'c', 'ctrl', 'ac', 'c'],
    ['Ctrl takes away', ['a', 'c'], 'a', 'c', 'ctrl', 'a', 'c'],
    ['Shift replaces by the span', ['d'], 'c', 'a', 'shift', 'abc', 'c'],
    ['Ctrl and Shift add the span', ['d'], 'b', 'c', 'ctrl shift', 'dbc', 'b'],
    ['Shift without an anchor', ['a'], undefined, 'c', 'shift', 'c', 'c'],
    ['Shift from a row that is gone', ['a'], 'gone', 'c', 'ctrl shift', 'ac', 'c'],
  ])('%s', (_, selected, anchor, target, keys, result, nextAnchor) => {
    expect(click(selected, anchor, target, keys)).toEqual([result, nextAnchor])
  })

  it('is dragged in the order of the list, from workspaces of this window', () => {
    const list = [
      workspace('w1', [pane('a'), pane('b')]),
      workspace('w2', [pane('c')], { archived: true }),
      workspace('w3', [pane('d')]),
      workspace('w4', [pane('e')]),
    ]
    expect(draggedPanes(list, ['w3'], ['e', 'd', 'c', 'b', 'a'])).toEqual([
      ref('a', 'w1'),
      ref('b', 'w1'),
      ref('e', 'w4'),
    ])
  })
})
