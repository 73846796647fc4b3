import { mkdtempSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { expect, onTestFinished, test, vi } from 'vitest'
import { createMemoryKeychain, type Dialogs, type SystemOpener } from '#desktop'
import { createKeyStore } from '#main/base/platform'
import { removeFolder } from '../../../../tests/remove-folder.ts'
import { warnOfDamagedFiles } from './damage-notice.ts'

test('after a move to another key ring the user reads once which servers lack their keys', async () => {
  const folder = mkdtempSync(join(tmpdir(), 'keys-'))
  onTestFinished(() => removeFolder(folder))
  onTestFinished(() => void vi.useRealTimers())
  vi.useFakeTimers()
  vi.spyOn(console, 'error').mockImplementation(() => {})
  const message = vi.fn<Dialogs['message']>(async () => 1)
  warnOfDamagedFiles({ message } as Partial<Dialogs> as Dialogs, {} as SystemOpener)
  const start = async (keychain = createMemoryKeychain()) => {
    const store = createKeyStore({ folder, keychain })
    const names = Object.keys(store.storedSecretEnv())
    await vi.runAllTimersAsync()
    return { store, names }
  }
  const { store } = await start()
  store.rememberSecrets('mcp:acme/shop', { SHOP_KEY: 'a', SHOP_USER: 'b' })
  const another = {
    ...createMemoryKeychain(),
    decrypt: () => {
      throw new Error('sealed elsewhere')
    },
  }
  expect([(await start(another)).names, (await start(another)).names]).toEqual([[], []])
  const { store: now } = await start(another)
  now.rememberSecrets('mcp:acme/mail', { MAIL_KEY: 'c' })
  now.storedSecretEnv()
  await vi.runAllTimersAsync()
  expect(message).toHaveBeenCalledOnce()
  expect(message.mock.lastCall?.[0].detail).toContain(
    'Ключи MCP-серверов: ключница ОС сменилась и не открывает их. Подключите в Библиотеке заново: acme/shop.',
  )
})
