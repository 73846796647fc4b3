import { expect, test, vi } from 'vitest'
import { createBegunTexts } from './begun-texts.ts'

test('a text that was begun in an agent is kept when the application quits, and not when its programs go on', async () => {
  const keepShared = vi.fn(async () => {})
  const programs = new Map([['p', 'почини']])
  const { quit } = createBegunTexts({
    harness: { leftTexts: async () => [...programs] },
    stored: { keepShared },
  })
  await quit.saves[0]?.run()
  expect(keepShared).not.toHaveBeenCalled()

  quit.first[0]?.run()
  programs.clear()
  await quit.saves[0]?.run()
  const typed = { draft: 'почини', submitted: [], forAgent: true }
  expect(keepShared).toHaveBeenCalledExactlyOnceWith('left-input', 'begun:p', { typed, at: 0 })
})
