import { expect, test } from 'vitest'
import { createSettingsInForce } from '#main/base/platform'
import { firstLook } from './first-look.ts'
import { windowRequests } from './requests/windows.ts'
import { createTestShell } from './testing.ts'

test('after a restart a window has the colour of its theme before its page has drawn', async () => {
  const { folder, shell, main } = await createTestShell(createSettingsInForce())
  const { 'window:titleBarOverlay': report } = windowRequests(shell)
  report({ color: '#f4f5f9', symbolColor: '#5c6370' }, main.page)
  await shell.placesSaved()
  expect(firstLook(folder).backgroundColor).toBe('#f4f5f9')
})
