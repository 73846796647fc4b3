import { expect, test } from 'vitest'
import type { Terminals } from '#main/programs/terminals'
import { createEvents } from '#shared/base'
import { createBegunTexts } from './begun-texts.ts'

function start() {
  const kept = new Map<string, unknown>()
  const programs = new Map([['p', 'почини']])
  const panes = createEvents<{ adopted: [paneId: string] }>('panes')
  let lapse = () => {}
  const { quit, keepForUpdate } = createBegunTexts({
    harness: { leftTexts: async () => [...programs] },
    terminals: { on: panes.on as Terminals['on'] },
    stored: {
      async keepShared(_name, key, value) {
        if (value === undefined) kept.delete(key)
        else kept.set(key, value)
      },
    },
    clock: {
      after(_ms, action) {
        lapse = action
        return { cancel: () => (lapse = () => {}) }
      },
    },
  })
  return {
    kept,
    programs,
    panes,
    keepForUpdate,
    lapse: () => lapse(),
    first: () => quit.first[0]?.run(),
    save: () => quit.saves[0]?.run(),
  }
}
const left = (draft: string) => ({ typed: { draft, submitted: [], forAgent: true }, at: 0 })

test('a text that was begun in an agent is kept when the application quits', async () => {
  const { kept, programs, first, save } = start()
  first()
  programs.clear()
  await save()
  expect([...kept]).toEqual([['begun:p', left('почини')]])
})

test('it is kept when the application ends without a quit because no window can be shown, also during an update', async () => {
  const { kept, panes, keepForUpdate, lapse, save } = start()
  await keepForUpdate()
  await save()
  lapse()
  expect([...kept]).toEqual([['begun:p', left('почини')]])
  panes.emit('adopted', 'p')
  expect([...kept]).toEqual([])
})

test('it is kept for an update, unless the program outlives that', async () => {
  const { kept, panes, keepForUpdate } = start()
  await keepForUpdate()
  expect([...kept]).toEqual([['begun:p', left('почини')]])
  panes.emit('adopted', 'p')
  expect([...kept]).toEqual([])
})

test('an update that does not come leaves nothing behind, and a quit in its place only what is there then', async () => {
  const { kept, programs, keepForUpdate, lapse, first, save } = start()
  await keepForUpdate()
  lapse()
  expect([...kept]).toEqual([])

  await keepForUpdate()
  programs.clear()
  programs.set('q', 'потом')
  first()
  await save()
  lapse()
  expect([...kept]).toEqual([['begun:q', left('потом')]])
})
