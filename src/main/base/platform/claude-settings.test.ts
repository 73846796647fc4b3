import { existsSync, mkdirSync, mkdtempSync, readFileSync, statSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { changeClaudeSettings, loadClaudeConfig, saveClaudeConfig } from './claude-settings.ts'

let file: string

beforeEach(() => {
  const home = mkdtempSync(join(tmpdir(), 'claude-'))
  vi.stubEnv('HOME', home)
  vi.stubEnv('YELTO_PROFILE', 'default')
  file = join(home, '.claude', 'settings.json')
})
afterEach(() => vi.unstubAllEnvs())

const put = (content: string) => {
  mkdirSync(join(file, '..'), { recursive: true })
  writeFileSync(file, content)
}
const saved = () => JSON.parse(readFileSync(file, 'utf8'))

test('a first save makes the file and nothing else', async () => {
  expect(await loadClaudeConfig()).toMatchObject({ exists: false, model: '', path: file })
  expect(await saveClaudeConfig({ permissionMode: 'plan' })).toMatchObject({ exists: true, permissionMode: 'plan' })
  expect(saved()).toEqual({ permissions: { defaultMode: 'plan' } })
  expect(existsSync(`${file}.yelto-bak`)).toBe(false)
  // The settings are Claude Code's file, not one of our private ones.
  writeFileSync(`${file}.usual`, '')
  expect(statSync(file).mode).toBe(statSync(`${file}.usual`).mode)
})

test('a save changes its values only and keeps the original once', async () => {
  const original = '\uFEFF{"hooks":{"a":1},"model":"opus","permissions":{"allow":["x"],"defaultMode":"plan"},"z":null}'
  put(original)
  await Promise.all([saveClaudeConfig({ model: '' }), saveClaudeConfig({ theme: 'dark', permissionMode: '' })])
  expect(readFileSync(file, 'utf8')).toBe(
    JSON.stringify({ hooks: { a: 1 }, permissions: { allow: ['x'] }, z: null, theme: 'dark' }, null, 2),
  )
  expect(readFileSync(`${file}.yelto-bak`, 'utf8')).toBe(original)
})

test('an effort holds for all models, also for those that have one of their own', async () => {
  const others = { env: { A: '1' }, modelSettings: { 'claude-opus-5-6': { fast: true } } }
  const own = { 'claude-opus-5-6': { effortLevel: 'medium', fast: true }, opus: { effortLevel: 'low' } }
  put(JSON.stringify({ ...others, modelSettings: own }))
  await saveClaudeConfig({ theme: 'dark' })
  expect(saved()).toEqual({ ...others, modelSettings: own, theme: 'dark' })
  const high = { effortLevel: 'high' }
  const models = { 'claude-opus-5-6': { ...high, fast: true }, opus: high, sonnet: high, haiku: high, fable: high }
  await saveClaudeConfig({ theme: '', effortLevel: 'high' })
  expect(saved()).toEqual({ ...others, ...high, modelSettings: models })
  await saveClaudeConfig({ effortLevel: '' })
  expect(saved()).toEqual(others)
})

test.each([
  ['', 'ошибка JSON'],
  ['{ half', 'ошибка JSON'],
  ['[]', 'не JSON-объект, не сохраняю'],
])('a file that holds %j is left alone', async (content, reason) => {
  put(content)
  await expect(saveClaudeConfig({ model: 'opus' })).rejects.toThrow(reason)
  expect(readFileSync(file, 'utf8')).toBe(content)
  put('{}')
  expect((await saveClaudeConfig({ model: 'opus' })).model).toBe('opus')
})

test('what Claude Code writes during a change is kept', async () => {
  put('{}')
  let calls = 0
  await changeClaudeSettings((settings) => {
    if (++calls === 2) put('{"written":"meanwhile"}')
    return { ...settings, ours: true }
  })
  expect(saved()).toEqual({ written: 'meanwhile', ours: true })
})
