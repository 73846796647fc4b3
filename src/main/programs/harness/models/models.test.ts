import { mkdtempSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterEach, beforeEach, expect, test } from 'vitest'
import { modelsFor } from '#shared/programs/harness'
import { removeFolder } from '../../../../../tests/remove-folder.ts'
import { ModelCatalogService } from './catalog.ts'
import { discoverModels } from './discover.ts'
import { knownModelsHint } from './options.ts'

let folder: string
beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), 'models-'))
})
afterEach(() => removeFolder(folder))

/** Puts a program on the search path that answers each line of its input with what `reply` gives for it. */
function install(name: string, reply: string) {
  const script = `#!${process.execPath}
const tell = (message) => console.log(JSON.stringify(message))
require('node:readline').createInterface({ input: process.stdin }).on('line', (line) => {
  const request = JSON.parse(line)
  ${reply}
})`
  writeFileSync(join(folder, name), script, { mode: 0o755 })
}
const discover = (provider: 'claude' | 'codex', timeoutMs?: number) =>
  discoverModels(provider, { cwd: folder, env: { PATH: `${folder}:/usr/bin:/bin` }, timeoutMs })

const pages = (second: string) => `
  if (request.method === 'initialize') tell({ id: request.id, result: {} })
  if (request.method !== 'model/list') return
  tell({ method: 'notice' })
  const { cursor } = request.params
  if (!cursor) tell({ id: request.id, result: { data: [{ model: 'gpt-1', displayName: 'Один', description: 'Первая' }, { id: 'so so' }], nextCursor: 'a' } })
  if (cursor === 'a') tell({ id: request.id, result: { data: [{ id: 'gpt-2' }, { id: 'gpt-1' }], nextCursor: '${second}' } })
  if (cursor === 'b') tell({ id: request.id, result: { data: [{ id: 'secret', hidden: true }] } })`

test('Codex tells its models page by page', async () => {
  install('codex', pages('b'))
  expect(await discover('codex')).toEqual([
    ...modelsFor('codex'),
    { value: 'gpt-1', label: 'Один', title: 'Первая' },
    { value: 'gpt-2', label: 'gpt-2', title: 'gpt-2' },
  ])
})

test('Claude Code tells its models when a session begins', async () => {
  install(
    'claude',
    `if (!process.argv.includes('--strict-mcp-config')) process.exit(2)
     tell({ type: 'system' })
     tell({ type: 'control_response', response: { request_id: request.request_id, subtype: 'success',
       response: { models: [{ value: 'opus[1m]', displayName: 'Opus' }] } } })`,
  )
  expect((await discover('claude')).slice(1)).toEqual([{ value: 'opus[1m]', label: 'Opus', title: 'Opus' }])
})

test.each([
  { name: 'repeats a page', reply: pages('a'), message: 'Codex: ошибка страниц каталога' },
  { name: 'ends', reply: 'process.exit(3)', message: 'Не удалось получить модели: CLI завершился (3)' },
  { name: 'says nothing', reply: '', timeoutMs: 1500, message: 'Не удалось получить модели: CLI не ответил вовремя' },
  {
    name: 'hides every model',
    reply: 'tell({ id: request.id, result: { data: [{ id: "x", hidden: true }] } })',
    message: 'CLI вернул пустой список моделей',
  },
  { name: 'is missing', reply: undefined, message: 'Codex не установлен' },
])('a program that $name is a failure', async ({ reply, timeoutMs, message }) => {
  if (reply !== undefined) install('codex', reply)
  await expect(discover('codex', timeoutMs)).rejects.toThrow(message)
})

test('the catalog keeps the last good list and asks once for all who want it', async () => {
  let now = 0
  const answers: (() => string)[] = [
    () => {
      throw new Error('нет сети')
    },
    () => 'first',
    () => {
      throw new Error('нет сети')
    },
  ]
  const catalog = new ModelCatalogService(
    async () => {
      const value = answers.shift()!()
      return [{ value, label: value, title: value }]
    },
    { now: () => now },
  )
  const list = (force = false) => catalog.list('claude', 'default', force)
  expect(await list()).toMatchObject({ source: 'fallback', models: modelsFor('claude'), error: 'нет сети' })
  now = 59_000
  expect(await list()).toMatchObject({ source: 'fallback' })
  now = 60_000
  const [one, other] = await Promise.all([list(), list(true)])
  expect(one).toBe(other)
  expect(one).toMatchObject({ source: 'cli', updatedAt: now, models: [{ value: 'first' }] })
  now += 30 * 60_000
  expect(await list()).toMatchObject({ source: 'cache', updatedAt: 60_000, checkedAt: now, models: one.models })
  expect(answers).toEqual([])
  expect(knownModelsHint()).toBe('claude: haiku, sonnet, opus; codex: ')
})
