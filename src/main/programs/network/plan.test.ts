import { createServer } from 'node:https'
import { afterEach, expect, onTestFinished, test, vi } from 'vitest'
import { isUntrusted } from '#main/base/http'
import { closeServer, hasOpenSsl, listenOn, makeCertificate, startProxyTo, startTarget } from '#main/base/http/testing'
import { createPlanner, type PlanDeps } from './plan.ts'
import { requestBy } from './tunnels/request.ts'

afterEach(() => vi.unstubAllEnvs())

test('who asks a model service for a program goes by the proxy that the program goes by', async () => {
  const target = await startTarget()
  onTestFinished(target.close)
  const proxy = await startProxyTo(target.url)
  onTestFinished(proxy.close)
  vi.stubEnv('ALL_PROXY', proxy.link)
  vi.stubEnv('HTTP_PROXY', '')
  vi.stubEnv('HTTPS_PROXY', '')
  const read = () => ({ accounts: [], policy: {} })
  const deps = { file: { read }, routeOf: async () => ({ way: 'direct' }) } as unknown as PlanDeps
  const usage = await createPlanner(deps).fetchForService('http://vendor.test:82/usage', {})
  expect(await usage?.text()).toBe('ответ цели')
  const signal = AbortSignal.timeout(10_000)
  const { body } = await requestBy({}, 'http://vendor.test:83/chat', { method: 'GET', signal })
  expect(await body.text()).toBe('ответ цели')
  expect(proxy.asked).toEqual(['vendor.test:82', 'vendor.test:83'])
})

test.runIf(hasOpenSsl())('a server that only its certificate fails has answered through a tunnel too', async () => {
  const gateway = createServer(makeCertificate())
  onTestFinished(() => closeServer(gateway))
  const proxy = await startProxyTo(`https://127.0.0.1:${await listenOn(gateway)}`)
  onTestFinished(proxy.close)
  const deps = { routeOf: async () => ({ way: 'tunnel', url: proxy.link }) } as unknown as PlanDeps
  const { fetchForService } = createPlanner(deps)
  await expect(fetchForService('https://gate.test/llm', {})).rejects.toSatisfy(isUntrusted)
})
