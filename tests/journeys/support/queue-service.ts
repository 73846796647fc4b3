import { once } from 'node:events'
import { readFileSync } from 'node:fs'
import { createServer, type IncomingMessage, type ServerResponse } from 'node:http'
import { resolve } from 'node:path'
import { setTimeout as sleep } from 'node:timers/promises'
import sharp from 'sharp'

const PORT = 8792
/** The test that listens here may play the service: the application knows it by one address. */
const RESERVATION = 11_980
const POLL_MS = 100

interface Call {
  /** The address as it came, query included. */
  url: string
  token: unknown
}

const row = (id: string, more: object) => ({
  id,
  ws_id: 'w1',
  ws: 'Магазин',
  title: id,
  agent: 'claude',
  state: 'you',
  kind: 'decide',
  kind_ru: 'решить',
  ask: `Что делать с ${id}?`,
  steps: [],
  done_n: 0,
  total_n: 0,
  last: 1,
  media: [],
  options: [],
  ...more,
})

/** Two cases; the first one shows a page, a picture and a film. */
const snapshot = (cases: object[], panes: object[]) => ({
  workspaces: [{ id: 'w1', name: 'Магазин', panes }],
  queue: cases.map((each) => (each as { id: string }).id),
  running: false,
  yelto_ok: true,
  updated: Date.UTC(2026, 4, 5, 9),
  minutes: 7,
})

/** Waits until no other run on this machine plays the service. */
export async function reserveQueueAddress(): Promise<() => void> {
  for (;;) {
    const server = createServer().listen(RESERVATION, '127.0.0.1')
    try {
      await once(server, 'listening')
      return () => void server.close()
    } catch (error) {
      if ((error as NodeJS.ErrnoException).code !== 'EADDRINUSE') throw error
    }
    await sleep(POLL_MS)
  }
}

/** Plays the service that keeps the agents' queue, at its one address. */
export async function startQueueService() {
  const picture = await sharp({ create: { width: 600, height: 400, channels: 3, background: '#3a6' } })
    .png()
    .toBuffer()
  const film = readFileSync(resolve('tests/journeys/support/film.mp4'))
  const calls: Call[] = []
  const media = [
    { id: 'p', kind: 'url', ref: `http://localhost:${PORT}/page`, label: 'Витрина' },
    { id: 'picture', kind: 'image', ref: '/tmp/shop.png', label: 'Снимок' },
    { id: 'film', kind: 'video', ref: '/tmp/shop.mp4', label: 'Запись' },
  ]
  let panes = [row('s1', { media, title: 'Корзина' }), row('s2', { title: 'Доставка' })]

  const answers: Record<string, (response: ServerResponse) => void> = {
    '/page': (response) =>
      response.setHeader('content-type', 'text/html').end('<title>Витрина</title><h1>Магазин</h1>'),
    '/media/picture': (response) => response.setHeader('content-type', 'image/png').end(picture),
    // The service knows no ranges: every request gets the whole film.
    '/media/film': (response) =>
      response.setHeader('content-type', 'video/mp4').setHeader('content-length', film.length).end(film),
    '/api/panes': (response) => response.end(JSON.stringify(snapshot(panes, panes))),
    '/api/panes/reply': (response) => {
      panes = panes.slice(1)
      response.end('{"ok":true}')
    },
  }
  const server = createServer(({ url = '', headers }: IncomingMessage, response) => {
    const { pathname } = new URL(url, 'http://service')
    if (pathname !== '/page') calls.push({ url, token: headers['x-tellum-token'] })
    const answer = answers[pathname]
    if (answer) answer(response)
    else response.writeHead(404).end()
  })
  await once(server.listen(PORT, '127.0.0.1'), 'listening')

  return {
    calls,
    stop() {
      server.closeAllConnections()
      return new Promise((done) => void server.close(done))
    },
  }
}
