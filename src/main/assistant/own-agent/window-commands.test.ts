import { expect, test, vi } from 'vitest'
import type { AppPage } from '#desktop'
import type { AgentAnswer } from '#shared/assistant'
import { createWindowCommands } from './window-commands.ts'

const plan = { planId: 'p', source: 'brain', confidence: 1, summary: '', actions: [], needsConfirm: false } as const

test('a command is found by the next page of its window, and by the main one when that window has closed', async () => {
  let isClosed = false
  const page = (isDestroyed = () => false) => ({ isDestroyed }) as AppPage
  const [main, popout, other] = [page(), page(() => isClosed), page()]
  let answer = (_: AgentAnswer) => {}
  const cancel = vi.fn(() => ({ ok: true }))
  const commands = createWindowCommands({
    agent: {
      submit: () => new Promise((resolve) => (answer = resolve)),
      cancel,
      stateOf: (planId) => (planId === 'p' ? 'works' : undefined),
    },
    mainPage: () => main,
    now: () => 1,
  })
  const given = { source: 'text', chatId: 'c', givenAt: 1 }
  void commands.submit({ text: 'раз', source: 'text', chatId: 'c' }, popout)
  expect(await commands.underWay(false, popout)).toEqual(given)
  const waiting = commands.underWay(true, popout)
  answer({ plan: { ...plan, actions: [] } })
  const known = { ...given, answer: { plan }, state: 'works' }
  expect(await waiting).toEqual(known)
  expect(await commands.underWay(false, main)).toBeNull()

  isClosed = true
  expect(await commands.underWay(false, other)).toBeNull()
  expect(await commands.underWay(false, main)).toEqual(known)
  commands.cancel(undefined, main)
  expect(cancel.mock.calls).toEqual([
    [undefined, popout],
    [undefined, main],
  ])
})
