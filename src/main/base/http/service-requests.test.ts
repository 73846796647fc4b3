import { afterEach, expect, onTestFinished, test, vi } from 'vitest'
import { connectToService, fetchBySystemProxy } from './service-requests.ts'
import { startProxyTo, startTarget } from './testing.ts'

afterEach(() => vi.unstubAllEnvs())

/** The system's proxy, which leads to this target whatever it is asked for. */
async function startSystemProxy(target: string) {
  const { link, asked, close } = await startProxyTo(target)
  onTestFinished(close)
  vi.stubEnv('ALL_PROXY', link)
  vi.stubEnv('HTTP_PROXY', '')
  vi.stubEnv('HTTPS_PROXY', '')
  return asked
}

test('a form arrives whole by the proxy too', async () => {
  const service = await startTarget(async (request, response) => {
    const { headers } = request
    const body = new Response(Buffer.concat(await request.toArray()), {
      headers: { 'content-type': headers['content-type']! },
    })
    const form = await body.formData()
    response.end(`${headers.authorization} ${form.get('language')} ${await (form.get('file') as File).text()}`)
  })
  onTestFinished(service.close)
  await startSystemProxy(service.url)
  const form = new FormData()
  form.append('language', 'ru')
  form.append('file', new Blob(['звук']), 'speech.wav')
  const options = { method: 'POST', headers: { Authorization: 'Bearer x' }, body: form }
  expect(await (await fetchBySystemProxy('http://service.test/form', options)).text()).toBe('Bearer x ru звук')
})

test('a service is asked by the proxy of the system, and this computer directly', async () => {
  const target = await startTarget()
  onTestFinished(target.close)
  const asked = await startSystemProxy(target.url)
  vi.stubEnv('NO_PROXY', 'direct.test')
  expect(await connectToService('ws://direct.test/ws')).toBeUndefined()
  expect(await connectToService('ws://localhost/ws')).toBeUndefined()
  expect(await connectToService('ws://app.localhost/ws')).toBeUndefined()
  expect(await (await fetchBySystemProxy(target.url)).text()).toBe('ответ цели')
  expect(asked).toEqual([])
  expect(await (await fetchBySystemProxy('http://service.test:81/x')).text()).toBe('ответ цели')
  expect(asked).toEqual(['service.test:81'])
})
