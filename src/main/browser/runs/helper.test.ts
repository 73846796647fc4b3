import { existsSync, mkdtempSync, readFileSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { removeFolder } from '../../../../tests/remove-folder.ts'
import { createHelper, type HelperDeps } from './helper.ts'

let bin: string
beforeEach(() => {
  bin = mkdtempSync(join(tmpdir(), 'run-helper-'))
  vi.stubEnv('PATH', `${bin}:/usr/bin:/bin`)
  vi.stubEnv('HOME', bin)
})
afterEach(() => {
  vi.unstubAllEnvs()
  removeFolder(bin)
})

/** A program that notes its arguments, and answers with this. */
function install(name: HelperDeps['program'], answer: object, script = '') {
  const line = {
    claude: { type: 'result', result: `Вот: ${JSON.stringify(answer)}` },
    codex: { type: 'item.completed', item: { type: 'agent_message', text: JSON.stringify(answer) } },
  }[name]
  const lines = ['#!/bin/sh', `echo "$@" > ${bin}/args`, script, `cat <<'END'\n${JSON.stringify(line)}\nEND`]
  writeFileSync(join(bin, name), lines.join('\n'), { mode: 0o755 })
}
const helper = (program: HelperDeps['program'], env: HelperDeps['env'] = async () => ({})) =>
  createHelper({ program, folder: join(bin, 'planning'), env, runId: 'r' })
const { signal } = new AbortController()

test.each([
  { program: 'claude', unarmed: '--tools  --allowedTools' },
  { program: 'codex', unarmed: 'features.shell_tool=false' },
] as const)('$program plans, helps and checks, and cannot act on what a page says', async ({ program, unarmed }) => {
  install(program, { steps: ['Открой', 5, 'Нажми'] })
  expect(await helper(program).plan('Задача', signal)).toEqual(['Открой', 'Нажми'])
  expect(readFileSync(join(bin, 'args'), 'utf8')).toContain(unarmed)
  install(program, { action: 'click', ref: 'e1' })
  expect(await helper(program).advise('Задача', signal)).toEqual({
    next: { action: 'click', ref: 'e1' },
    confidence: 1,
  })
  install(program, { done: true, answer: 'Куплено', quotes: [{ quote: 'Заказ' }, 'нет'] })
  const { done, evidence } = await helper(program).verify('Задача', signal)
  expect([done, evidence.map(({ quote }) => quote)]).toEqual([true, ['Заказ', '']])
})

test('without a route or a program the reason is told', async () => {
  await expect(helper('codex').plan('', signal)).rejects.toThrow('Помощник Codex: не установлен')
  install('codex', {})
  const blocked = helper('codex', async () => null)
  await expect(blocked.plan('', signal)).rejects.toThrow('Подключение основного агента сейчас недоступно')
  expect(existsSync(join(bin, 'args'))).toBe(false)
})

test('a stopped run does not wait for its helper', async () => {
  install('claude', {}, 'sleep 1000')
  const controller = new AbortController()
  const answer = helper('claude').plan('', controller.signal)
  await vi.waitFor(() => expect(existsSync(join(bin, 'args'))).toBe(true))
  controller.abort('стоп')
  await expect(answer).rejects.toBe('стоп')
})
