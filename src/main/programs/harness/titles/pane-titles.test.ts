import { expect, test } from 'vitest'
import { testSettings } from '#main/programs/terminals/testing'
import { setPaneHarness } from '../pane-harness.ts'
import { createTestHarness } from '../testing.ts'

test('a title of Codex names its pane once, and again when the screen begins anew', async () => {
  const { shell, terminals } = createTestHarness(testSettings({ autoNameTerminal: true }))
  const { mirror } = terminals
  setPaneHarness('p1', { agent: 'codex' })
  const setTitle = (title = 'Починить вход') => {
    mirror.feed('p1', `\x1b]0;codex | ${title}\x07`, true)
    return new Promise<void>((resolve) => mirror.afterParsed('p1', resolve))
  }
  await setTitle('Продолжи выполнение последнего запроса пользо…')
  await setTitle()
  await setTitle()
  expect(shell.inPage.mock.calls).toEqual([['renamePane', { paneId: 'p1', title: 'Починить вход' }]])
  mirror.drop('p1')
  await setTitle()
  expect(shell.inPage).toHaveBeenCalledTimes(2)
  mirror.drop('p1')
})
