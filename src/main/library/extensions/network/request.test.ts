import { createServer } from 'node:http'
import { afterAll, beforeAll, beforeEach, expect, test } from 'vitest'
import { closeServer, listenOn } from '#main/base/http/testing'
import type { ExtensionManifest } from '#shared/library/items'
import { extensionRequest } from './request.ts'

const MEBIBYTE = 1024 * 1024

const seen: string[] = []
let sentHeaders: NodeJS.Dict<string | string[]> = {}
/** Sends the second half of a text. */
let goOn = () => {}
let service = ''
let other = ''
const server = createServer(({ method, url = '/', headers }, response) => {
  seen.push(`${method} ${url}`)
  sentHeaders = headers
  const [, kind, value = ''] = /^\/([a-z]*)-?(.*)/.exec(decodeURIComponent(url)) ?? []
  if (kind === 'hops') {
    const left = Number(value)
    return void response.writeHead(left ? 302 : 200, left ? { location: `/hops-${left - 1}` } : {}).end('дошёл')
  }
  if (kind === 'to') return void response.writeHead(307, { location: value }).end()
  if (kind === 'bytes') return void response.end(Buffer.alloc(Number(value), 'a'))
  if (kind === 'hang') return
  response.writeHead(kind === 'missing' ? 404 : 200, { 'set-cookie': 'a=b', 'x-two': ['1', '2'] })
  // In the middle of a letter.
  const text = Buffer.from('жук')
  response.write(text.subarray(0, 3))
  goOn = () => void response.end(text.subarray(3))
  // Sent at once, the halves may arrive as one piece.
  if (kind !== 'halves') goOn()
})

beforeAll(async () => {
  const port = await listenOn(server)
  service = `http://127.0.0.1:${port}`
  other = `http://localhost:${port}`
})
beforeEach(() => void seen.splice(0))
afterAll(() => closeServer(server))

const manifest = (local = true) =>
  ({
    network: [
      { origin: service, methods: ['GET', 'POST'], local },
      { origin: 'https://localhost', methods: ['GET'] },
    ],
  }) as ExtensionManifest
const KEY = { origin: 'https://api.test', header: 'Authorization', prefix: 'Bearer ', secret: 's' }
const ask = (path: string, more: object = {}, key?: typeof KEY, onChunk?: (text: string) => void) =>
  extensionRequest(manifest(), { url: service + path, ...more }, AbortSignal.timeout(60_000), key, onChunk)

test('an answer comes without cookies, and the key goes to its own service', async () => {
  const { status, headers, body } = await ask('/text', { headers: { 'X-Own': '1' } }, { ...KEY, origin: service })
  expect([status, body, headers['x-two'], headers['set-cookie']]).toEqual([200, 'жук', '1, 2', undefined])
  expect(sentHeaders).toMatchObject({ 'x-own': '1', authorization: 'Bearer s' })
})

test('a stream comes in whole letters; an error comes as a body', async () => {
  const pieces: string[] = []
  const onChunk = (text: string) => {
    pieces.push(text)
    goOn()
  }
  expect((await ask('/halves', {}, undefined, onChunk)).body).toBe('')
  expect(pieces).toEqual(['ж', 'ук'])
  expect((await ask('/missing', {}, undefined, onChunk)).body).toBe('жук')
  expect(pieces).toHaveLength(2)
  await ask(`/bytes-${3 * MEBIBYTE}`, {}, undefined, onChunk)
})

test.each<[string, string, object, string, number]>([
  ['a fifth redirect', '/hops-5', {}, 'Слишком много переадресаций', 5],
  ['a redirected change', '/hops-1', { method: 'post' }, 'Переадресация изменяющего запроса запрещена', 1],
  ['a long answer', `/bytes-${2 * MEBIBYTE + 1}`, {}, 'Ответ слишком большой', 1],
  ['a long body', '/', { method: 'POST', body: 'a'.repeat(2 * MEBIBYTE + 1) }, 'Неверный HTTP-запрос', 0],
  ['an undeclared method', '/', { method: 'DELETE' }, 'Адрес или метод не разрешён манифестом', 0],
  ['a private address', '/', { url: 'https://localhost/' }, 'Доступ к локальной или специальной сети запрещён', 0],
  ...['Cookie', 'hostname', 'Sec-Fetch-Mode', 'a_b'].map(
    (name) =>
      [name, '/', { headers: { [name]: '1' } }, 'Недопустимый заголовок', 0] as [
        string,
        string,
        object,
        string,
        number,
      ],
  ),
  ['a line break', '/', { headers: { a: '1\r\nb: 2' } }, 'Недопустимый заголовок', 0],
])('%s is refused', async (_what, path, request, message, requests) => {
  await expect(ask(path, request)).rejects.toThrow(message)
  expect(seen).toHaveLength(requests)
})

test('a redirect to an undeclared service sends nothing there, and no key leaves its own', async () => {
  await expect(ask(`/to-${encodeURIComponent(`${other}/stolen`)}`)).rejects.toThrow('не разрешён манифестом')
  await expect(ask('/', {}, KEY)).rejects.toThrow('Нельзя передать ключ другому сервису')
  expect(seen).toHaveLength(1)
})

test('four redirects are followed, and a request can be given up', async () => {
  expect((await ask('/hops-4')).body).toBe('дошёл')
  const cancel = new AbortController()
  const hanging = extensionRequest(manifest(), { url: `${service}/hang` }, cancel.signal)
  setTimeout(() => cancel.abort(), 50)
  await expect(hanging).rejects.toThrow('Запрос отменён или превышено время ожидания')
  await expect(extensionRequest(manifest(), { url: service }, cancel.signal)).rejects.toThrow('Запрос отменён')
})
