import { afterEach, expect, test, vi } from 'vitest'
import { askQueueService } from './queue-service.ts'

afterEach(() => void vi.unstubAllGlobals())

const request = { url: 'https://yelto.invalid/.queue/media/a?t=x', navigation: false, topFrame: true, body: '' }

/** A service with ten bytes, which knows ranges or doesn't. */
function serve(ranges: boolean) {
  const service = vi.fn(async (_url: URL, { headers }: { headers: Record<string, string> }) => {
    const range = /bytes=(\d+)-(\d+)/.exec(headers.Range ?? '')
    if (!range || !ranges) return new Response('0123456789', { headers: { 'content-length': '10' } })
    const [first, last] = [Number(range[1]), Math.min(9, Number(range[2]))]
    const headersOfPart = { 'content-range': `bytes ${first}-${last}/10` }
    return new Response('0123456789'.slice(first, last + 1), { status: 206, headers: headersOfPart })
  })
  vi.stubGlobal('fetch', service)
  return service
}

test.each([true, false])(
  'a film comes in the parts that the player asks for (the service knows them: %s)',
  async (ranges) => {
    serve(ranges)
    const ask = async (Range: string) => {
      const answer = await askQueueService({ ...request, kind: 'Media', headers: { Range } })
      return [answer?.status, String(answer?.body), answer?.headers?.['content-range']]
    }
    expect(await ask('bytes=4-')).toEqual([206, '456789', 'bytes 4-9/10'])
    expect(await ask('bytes=2-4')).toEqual([206, '234', 'bytes 2-4/10'])
  },
)

test('the service hears the token and nothing else of the page', async () => {
  const service = serve(true)
  await askQueueService({ ...request, kind: 'XHR', headers: { 'X-Tellum-Token': 'tok', Referer: 'https://a' } })
  const [url, { headers }] = service.mock.calls[0]!
  expect([url.href, headers]).toEqual([
    'http://127.0.0.1:8792/media/a?t=x',
    { 'Accept-Encoding': 'identity', 'X-Tellum-Token': 'tok' },
  ])
  expect(await askQueueService({ ...request, kind: 'Script', headers: {} })).toBeUndefined()
  expect(service).toHaveBeenCalledOnce()
})

test.each(['%2F@evil.example/', '//evil.example/', '/..//evil.example/'])(
  'no path leads to another host: %s',
  async (path) => {
    const service = serve(true)
    await askQueueService({ ...request, url: `https://yelto.invalid/.queue${path}`, kind: 'Image', headers: {} })
    for (const [url] of service.mock.calls) expect(url.host).toBe('127.0.0.1:8792')
    expect(service).toHaveBeenCalledOnce()
  },
)
