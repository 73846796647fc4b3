import { expect, test } from 'vitest'
import { withDirectLoopback } from './environment.ts'

const LOOPBACK = 'localhost,127.0.0.1,::1'

test.each<[env: Record<string, string>, wanted: string]>([
  [{}, LOOPBACK],
  [{ NO_PROXY: LOOPBACK, no_proxy: LOOPBACK }, LOOPBACK],
  [{ no_proxy: '.corp 127.0.0.1' }, '.corp,127.0.0.1,localhost,::1'],
  [{ NO_PROXY: 'a', no_proxy: 'b' }, `a,b,${LOOPBACK}`],
])('%j: %s goes round the proxy', (env, wanted) => {
  const { NO_PROXY, no_proxy } = withDirectLoopback(env, false)
  expect([NO_PROXY, no_proxy]).toEqual([wanted, wanted])
})

test('"*" stays alone, and on Windows one spelling is enough', () => {
  const everything = { no_proxy: '*' }
  expect(withDirectLoopback(everything, false)).toBe(everything)
  const env = { NO_PROXY: 'a', no_proxy: 'b' }
  expect(withDirectLoopback(env, true)).toEqual({ ...env, NO_PROXY: `a,${LOOPBACK}` })
})
