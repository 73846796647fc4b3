import { expect, test, vi } from 'vitest'
import type { StartStep } from '#main/base/subsystem'
import { runStart } from './start.ts'

async function run(steps: StartStep[]) {
  const failures: string[] = []
  vi.spyOn(console, 'error').mockImplementation(() => {})
  const results = await runStart(steps, (step, error) => failures.push(`${step}: ${(error as Error).message}`))
  vi.restoreAllMocks()
  return { failures, results: Object.fromEntries(results) }
}

test('a failure stops what needs it and nothing else', async () => {
  const order: string[] = []
  const step = (name: string, more: Partial<StartStep> = {}): StartStep => ({
    name,
    run: () => void order.push(name),
    ...more,
  })
  const { failures, results } = await run([
    step('settings'),
    step('state', { needs: ['settings'], run: () => Promise.reject(new Error('damaged')) }),
    step('panes', { needs: ['state'] }),
    step('restore', { needs: ['panes'] }),
    step('window', { needs: ['settings'], after: ['state'] }),
  ])
  expect(results).toEqual({ settings: 'done', state: 'failed', panes: 'skipped', restore: 'skipped', window: 'done' })
  expect(failures).toEqual(['state: damaged'])
  expect(order).toEqual(['settings', 'window'])
})

test('a step that hangs counts as failed after its limit', async () => {
  const { failures, results } = await run([
    { name: 'daemon', limitMs: 5, run: () => new Promise(() => {}) },
    { name: 'window', after: ['daemon'], run: () => {} },
  ])
  expect(results).toEqual({ daemon: 'failed', window: 'done' })
  expect(failures).toEqual(['daemon: не готово за 5 мс'])
})

test('a step without a limit may wait for the user', async () => {
  const wait = () => new Promise((resolve) => setTimeout(resolve, 20))
  const { results } = await run([{ name: 'question', limitMs: Number.POSITIVE_INFINITY, run: wait }])
  expect(results).toEqual({ question: 'done' })
})

test('steps overlap when neither waits for the other', async () => {
  let open = () => {}
  const gate = new Promise<void>((resolve) => {
    open = resolve
  })
  const { results } = await run([
    { name: 'first', limitMs: 1000, run: () => gate },
    { name: 'second', run: open },
  ])
  expect(results).toEqual({ first: 'done', second: 'done' })
})

test('a name that no earlier step has is a mistake in the list', async () => {
  await expect(runStart([{ name: 'a', needs: ['b'], run: () => {} }], () => {})).rejects.toThrow('"b"')
})
