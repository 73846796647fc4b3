import { tmpdir } from 'node:os'
import { afterEach, expect, test } from 'vitest'
import { startProgram } from './program.ts'
import { limitWays } from './ways.ts'

const PROXY = 'http://127.0.0.1:20001'

afterEach(() => limitWays(() => undefined))

const start = (env: Record<string, string>, more = {}) =>
  startProgram(process.execPath, ['-e', 'setInterval(() => {}, 1000)'], { cwd: tmpdir(), env, ...more })

test('when only proxies are left, programs that go another way end and none starts', async () => {
  const [direct, system] = [start({}), start({ HTTPS_PROXY: 'http://127.0.0.1:7890' })]
  const [guarded, own] = [start({ HTTPS_PROXY: PROXY }), start({}, { isOwnService: true })]
  limitWays(() => [PROXY])
  for (const { exited } of [direct, system]) expect((await exited).stderr).toContain('Защита сети')
  expect(() => start({})).toThrow('Защита сети')
  const others = Promise.race([guarded.exited, own.exited])
  expect(await Promise.race([others, new Promise((resolve) => setTimeout(resolve, 100, 'run on'))])).toBe('run on')
  for (const program of [guarded, own]) program.kill()
  await Promise.all([guarded.exited, own.exited])
})
