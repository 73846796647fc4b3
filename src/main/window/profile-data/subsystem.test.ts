import { mkdirSync, rmSync, writeFileSync } from 'node:fs'
import { mkdtemp } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { expect, onTestFinished, test, vi } from 'vitest'
import { createMemoryKeychain, type Keychain } from '#desktop'
import { createSettingsInForce, filledProfiles, initProfiles } from '#main/base/platform'
import { createTestShell } from '#main/window/shell/testing'
import { removeFolder } from '../../../../tests/remove-folder.ts'
import { createLastingValues } from './lasting-values.ts'
import { createProfileData } from './subsystem.ts'

let unlock: (keychain: Keychain) => void
vi.mock('#desktop', async (load) => ({
  ...(await load<typeof import('#desktop')>()),
  openKeychain: () =>
    new Promise<Keychain>((resolve) => {
      unlock = resolve
    }),
}))

async function start() {
  const userData = await mkdtemp(join(tmpdir(), 'stored-'))
  onTestFinished(() => removeFolder(userData))
  const settings = createSettingsInForce()
  const { shell, main } = await createTestShell(settings, undefined, undefined, { profiles: filledProfiles })
  const life = { quitting: () => false, quit() {}, leave() {} }
  return {
    userData,
    settings,
    main,
    stored: createProfileData({ userData, settings, shell, life, hasPrograms: async () => false }),
  }
}

test('pages learn of the speech key when the user unlocks the key ring after the start', async () => {
  const { userData, settings, main, stored } = await start()
  const keychain = createMemoryKeychain()
  const yeltVoiceKeySealed = Buffer.from(keychain.encrypt('sek-12345')).toString('base64')
  writeFileSync(join(userData, 'settings.json'), JSON.stringify({ yeltVoiceKeySealed }))

  vi.useFakeTimers()
  onTestFinished(() => void vi.useRealTimers())
  const waiting = stored.openKeys()
  await vi.advanceTimersByTimeAsync(2000)
  await waiting
  await stored.loadSettings()
  expect(settings.current().yeltVoiceKey).toBe('')
  unlock(keychain)
  await vi.waitFor(() =>
    expect(main.page.sent).toContainEqual(['settings:changed', expect.objectContaining({ yeltVoiceKey: 'sek-12345' })]),
  )
})

test('nobody waits longer than a minute for the password of the key ring, and typed later it counts all the same', async () => {
  const { stored } = await start()
  vi.useFakeTimers()
  onTestFinished(() => void vi.useRealTimers())
  const opened = vi.fn()
  stored.on('keysOpenedLate', opened)
  const waiting = stored.openKeys()
  await vi.advanceTimersByTimeAsync(60_000)
  await waiting
  await stored.keysSettled()
  expect(stored.keychain.available()).toBe(false)
  unlock(createMemoryKeychain())
  await vi.waitFor(() => expect(opened).toHaveBeenCalledOnce())
  expect(stored.keychain.available()).toBe(true)
})

test('settings that only a page could read hold everywhere from then on, as if he had just chosen them', async () => {
  const { userData, settings, stored, main } = await start()
  const path = join(userData, 'settings.json')
  mkdirSync(path)
  vi.spyOn(console, 'error').mockImplementation(() => {})
  await stored.loadSettings()
  expect(settings.current().community).toBe(true)
  const saved = vi.fn()
  settings.on('saved', (now, before) => saved(now.community, before.community))
  rmSync(path, { recursive: true })
  writeFileSync(path, JSON.stringify({ community: false }))
  await stored.requests['settings:load']()
  await stored.requests['settings:load']()
  expect(saved.mock.calls).toEqual([[false, true]])
  await stored.requests['settings:save']({ community: true }, main.page)
  expect(settings.current().community).toBe(true)
})

test('the end waits for what was typed last', async () => {
  const { userData, stored } = await start()
  void stored.keepShared('typed', 'place', 'раз')
  await stored.flush()
  expect(await createLastingValues(join(userData, 'common')).read('typed')).toEqual([expect.stringContaining('раз')])
})

test('pages object to their closing while a profile gets data of another one', async () => {
  const { userData, stored, main } = await start()
  vi.stubEnv('YELTO_DATA_DIR', userData)
  onTestFinished(() => void vi.unstubAllEnvs())
  initProfiles({ defaultUserData: userData })
  const told = () => main.page.sent.splice(0).flatMap(([channel, on]) => (channel === 'app:atWork' ? [on] : []))

  const creating = stored.requests['profiles:create']({ name: 'new', emoji: '', copyFrom: 'default', categories: [] })
  expect(told()).toEqual([true])
  const { id } = await creating
  expect(told()).toEqual([false])
  const copying = stored.requests['profiles:copy']({ from: 'default', to: id, categories: [] })
  expect(told()).toEqual([true])
  await copying
  expect(told()).toEqual([false])
})
