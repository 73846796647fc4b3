// @vitest-environment happy-dom

import { act, Profiler } from 'react'
import { expect, it } from 'vitest'
import { renderPage } from '#pages/kit/ui/testing'
import { usePane, useStore } from './store.ts'
import { pane, workspace } from './testing.ts'

const Title = ({ id }: { id: string }) => <b>{usePane('A', id)?.title}</b>

it('draws one pane of fifty when one pane changed', async () => {
  const ids = Array.from({ length: 50 }, (_, i) => `p${i}`)
  const saved = {
    workspaces: [
      workspace(
        'A',
        ids.map((id) => pane(id)),
      ),
    ],
  }
  useStore.getState().applyExternalState(saved)
  const drawn: string[] = []
  await renderPage(
    ids.map((id) => (
      <Profiler key={id} id={id} onRender={() => drawn.push(id)}>
        <Title id={id} />
      </Profiler>
    )),
  )
  expect(drawn).toHaveLength(50)
  drawn.length = 0

  await act(async () => useStore.getState().renamePane('A', 'p7', 'Сервер'))
  const received = JSON.parse(JSON.stringify(useStore.getState()))
  expect(drawn).toEqual(['p7'])
  received.workspaces[0]!.panes[9]!.title = 'Тесты'
  await act(async () => useStore.getState().applyExternalState(received))
  expect(drawn).toEqual(['p7', 'p9'])
})
