// @vitest-environment happy-dom

import { act } from '@testing-library/react'
import { expect, test, vi } from 'vitest'
import { fakeBridge } from '#bridge/testing'
import { renderPage } from '#pages/kit/ui/testing'
import { buildGrid, collectPaneIds, type DropPlace } from '#pages/model/layout'
import { useStore, useWorkspace } from '#pages/model/workspaces'
import { pane, workspace } from '#pages/model/workspaces/testing'
import { showLanding } from '../drag/landing.ts'
import { LayoutView } from './layout-view.tsx'

const PLACES: readonly DropPlace[] = ['left', 'right', 'top', 'bottom', 'middle']
const IDS = ['a', 'b', 'c', 'd', 'e', 'f', 'g']
const MOVES = 60

/** The same numbers in every run. */
function createDice(seed: number) {
  let state = seed
  return <T,>(items: readonly T[]): T => {
    state = (state * 48271) % 2147483647
    return items[state % items.length]!
  }
}

const boxOf = (element: Element | null | undefined) => {
  const { left, top, width, height } = (element as HTMLElement).style
  return { left, top, width, height }
}

function Shown() {
  const shown = useWorkspace('w')
  return shown?.layout && <LayoutView node={shown.layout} workspace={shown} renderPane={(id) => <i id={id} />} />
}

test.each([1, 2, 3])('a pane goes where the mark was, whatever the layout: series %i', async (seed) => {
  fakeBridge({ saveState: async () => undefined, statsRecord() {} })
  vi.spyOn(window, 'matchMedia').mockReturnValue({ matches: true } as MediaQueryList)
  vi.spyOn(HTMLElement.prototype, 'clientWidth', 'get').mockReturnValue(1283)
  vi.spyOn(HTMLElement.prototype, 'clientHeight', 'get').mockReturnValue(797)
  const panes = IDS.map((id) => pane(id))
  useStore.setState({ loaded: true, workspaces: [workspace('w', panes, { layout: buildGrid(IDS) })] })
  const page = await renderPage(<Shown />)
  const pick = createDice(seed)
  for (let move = 0; move < MOVES; move++) {
    const paneId = pick(IDS)
    const target = pick(IDS.filter((id) => id !== paneId))
    const place = pick(PLACES)
    await act(async () => showLanding({ workspaceId: 'w', paneId, target, place }))
    const mark = boxOf(page.querySelector('.split-landing'))
    await act(async () => {
      showLanding(undefined)
      useStore.getState().movePane('w', paneId, target, place)
    })
    expect(boxOf(page.querySelector(`#${paneId}`)?.parentElement), `${paneId} ${place} ${target}`).toEqual(mark)
    expect(page.querySelector('.split-landing')).toBeNull()
  }
  expect(collectPaneIds(useStore.getState().workspaces[0]?.layout).sort()).toEqual(IDS)
})
