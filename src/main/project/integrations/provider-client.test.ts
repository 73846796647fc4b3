import { createServer } from 'node:http'
import { afterEach, beforeEach, expect, onTestFinished, test, vi } from 'vitest'
import { closeServer, listenOn } from '#main/base/http/testing'
import { INTEGRATION_BASES, type IntegrationProvider } from '#shared/project/integrations'
import { createProviderClient } from './provider-client.ts'
import { type Asked, startTracker } from './testing.ts'

const RESOURCES: Record<IntegrationProvider, string> = {
  github: 'anna/app',
  gitlab: 'group/sub/app',
  jira: 'APP',
  linear: 'ENG',
  sentry: 'org/app',
}
const SHA = 'a'.repeat(40)

let answer: (asked: Asked) => object
let tracker: Awaited<ReturnType<typeof startTracker>>

beforeEach(async () => {
  tracker = await startTracker((asked) => answer(asked))
})
afterEach(() => tracker.close())

const clientOf = (provider: IntegrationProvider) =>
  createProviderClient(
    {
      id: 'c',
      provider,
      label: provider,
      baseUrl: INTEGRATION_BASES[provider] || 'https://team.example',
      resource: RESOURCES[provider],
      email: 'a@b.c',
    },
    'token',
    tracker.transport,
  )

const item = { id: '7', title: 'Сбой', body: 'как есть', url: 'https://site.example/7', state: 'open', kind: 'issue' }

test.each([
  {
    provider: 'github' as const,
    path: '/repos/anna/app/issues?state=open&per_page=50&page=1',
    signed: { authorization: 'Bearer token', 'x-github-api-version': '2026-03-10' },
    reply: {
      headers: { link: '<https://x/2>; rel="next"' },
      body: [
        { number: 7, title: 'Сбой', body: 'как есть', html_url: item.url, state: 'open' },
        { number: 8, pull_request: {} },
      ],
    },
    next: '2',
  },
  {
    provider: 'gitlab' as const,
    path: '/api/v4/projects/group%2Fsub%2Fapp/issues?state=opened&per_page=50&page=1',
    signed: { 'private-token': 'token' },
    reply: {
      headers: { 'x-next-page': '2' },
      body: [{ iid: 7, title: 'Сбой', description: 'как есть', web_url: item.url, state: 'open' }],
    },
    next: '2',
  },
  {
    provider: 'jira' as const,
    path: '/rest/api/3/search/jql?jql=project+%3D+%22APP%22+ORDER+BY+updated+DESC&maxResults=50&fields=summary%2Cdescription%2Cstatus',
    signed: { authorization: `Basic ${btoa('a@b.c:token')}` },
    reply: {
      body: {
        nextPageToken: 'n',
        isLast: true,
        issues: [
          {
            key: '7',
            fields: {
              summary: 'Сбой',
              description: { content: [{ content: [{ text: 'как есть' }] }] },
              status: { name: 'open' },
            },
          },
        ],
      },
    },
    url: 'https://team.example/browse/7',
  },
  {
    provider: 'linear' as const,
    path: '/graphql',
    signed: { authorization: 'token' },
    reply: {
      body: {
        data: {
          issues: {
            nodes: [
              {
                id: 7,
                identifier: 'ENG-1',
                title: 'Сбой',
                description: 'как есть',
                url: item.url,
                state: { name: 'open' },
              },
            ],
            pageInfo: { hasNextPage: true, endCursor: 'c2' },
          },
        },
      },
    },
    title: 'ENG-1 Сбой',
    next: 'c2',
  },
  {
    provider: 'sentry' as const,
    path: '/organizations/org/issues/?query=project%3Aapp+is%3Aunresolved&limit=50',
    signed: { authorization: 'Bearer token' },
    reply: {
      headers: {
        link: '<x>; rel="previous"; results="false"; cursor="0", <y>; rel="next"; results="true"; cursor="9:1"',
      },
      body: [
        { id: 7, title: 'Сбой', culprit: '', metadata: { value: 'как есть' }, status: 'open', permalink: item.url },
      ],
    },
    next: '9:1',
  },
])('$provider lists issues', async ({ provider, path, signed, reply, next, title = item.title, url = item.url }) => {
  answer = () => reply
  expect(await clientOf(provider).list('issues')).toEqual({ items: [{ ...item, title, url }], ...(next && { next }) })
  expect(tracker.asked).toMatchObject([{ path: provider === 'sentry' ? `/api/0${path}` : path, headers: signed }])
})

test.each([
  {
    what: 'a renamed repository',
    reply: { status: 301, headers: { location: 'https://x/' } },
    error: 'переименован',
    calls: 1,
  },
  { what: 'a broken connection', reply: { drops: true }, error: 'Нет связи с api.github.com', calls: 2 },
  { what: 'a refused key', reply: { status: 403, body: 'token' }, error: 'HTTP 403: ключ недействителен', calls: 1 },
  { what: 'a failure of theirs', reply: { status: 500 }, error: 'HTTP 500. Секреты и тело ответа скрыты.', calls: 1 },
  { what: 'a huge answer', reply: { body: `"${'x'.repeat(4_194_303)}"` }, error: 'превышает 4 МБ', calls: 1 },
  { what: 'no JSON', reply: { body: '<html>' }, error: 'некорректный JSON', calls: 1 },
  { what: 'another shape', reply: { body: '{}' }, error: 'Некорректный список GitHub', calls: 1 },
])('$what is told as it is', async ({ reply, error, calls }) => {
  answer = () => reply
  await expect(clientOf('github').list('issues')).rejects.toThrow(error)
  expect(tracker.asked).toHaveLength(calls)
})

test('pages that hold nothing but pull requests are passed over, five at a time', async () => {
  answer = () => ({ headers: { link: '<x>; rel="next"' }, body: [{ number: 1, pull_request: {} }] })
  expect(await clientOf('github').list('issues')).toEqual({ items: [], next: '6' })
})

test.each([
  ['main', 'ref=main'],
  [SHA, `sha=${SHA}`],
  [SHA.slice(1), `ref=${SHA.slice(1)}`],
])('the checks of %s', async (ref, query) => {
  answer = () => ({ body: [{ id: 3, status: 'success', web_url: 'http://plain.example/' }] })
  expect(await clientOf('gitlab').list('checks', undefined, ref)).toEqual({
    items: [{ id: '3', title: 'Pipeline 3', body: '', url: '', state: 'success', kind: 'check' }],
  })
  expect(tracker.asked[0]?.path).toContain(`/pipelines?${query}&per_page=50&page=1`)
})

test("a provider is reached by the system's proxy", async () => {
  const asked: unknown[] = []
  const proxy = createServer().on('connect', ({ url }, client) => {
    asked.push(url)
    client.destroy()
  })
  vi.stubEnv('ALL_PROXY', `http://127.0.0.1:${await listenOn(proxy)}`)
  for (const name of ['HTTPS_PROXY', 'NO_PROXY']) vi.stubEnv(name, '')
  onTestFinished(async () => {
    vi.unstubAllEnvs()
    await closeServer(proxy)
  })
  const connection = { id: 'c', provider: 'github', label: '', baseUrl: 'https://host.test', resource: 'a/b' } as const
  await expect(createProviderClient(connection, 'token').probe()).rejects.toThrow()
  expect(asked).toContain('host.test:443')
})
