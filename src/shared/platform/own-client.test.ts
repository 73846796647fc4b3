import { once } from 'node:events'
import { type AddressInfo, connect, createServer, type Server, type Socket } from 'node:net'
import { text } from 'node:stream/consumers'
import { afterEach, expect, test } from 'vitest'
import { ANOTHER_PERSON, answerTo, isRoot } from '../../../tests/another-user.ts'
import { isOwnClient } from './own-client.ts'

let server: Server

afterEach(() => void server.close())

async function serve(serveClient: (client: Socket) => void): Promise<number> {
  server = createServer({ allowHalfOpen: true }, (client) => serveClient(client.on('error', () => {})))
  await once(server.listen(0, '127.0.0.1'), 'listening')
  return (server.address() as AddressInfo).port
}

const tell = async (client: Socket) => client.end((await isOwnClient(client)) ? 'own' : 'a stranger')

test('programs of this user are known, also when hundreds connect at once', async () => {
  const port = await serve(tell)
  const answers = await Promise.all(Array.from({ length: 300 }, () => text(connect(port, '127.0.0.1'))))
  expect(new Set(answers)).toEqual(new Set(['own']))
})

test.skipIf(!isRoot).each([
  ['root', 0, '127.0.0.1', 'own'],
  ["an account of the system's own", 42, '127.0.0.1', 'own'],
  ['another person', ANOTHER_PERSON, '127.0.0.1', 'a stranger'],
  ['another person by IPv6', ANOTHER_PERSON, '::ffff:127.0.0.1', 'a stranger'],
  ['root by IPv6', 0, '::ffff:127.0.0.1', 'own'],
])('%s is told from others', async (_who, uid, host, answer) => {
  expect(await answerTo(uid, 'x', await serve(tell), host)).toBe(answer)
})

test('a client that has gone already passes for nobody', async () => {
  const port = await serve((client) => client.resume())
  const client = connect(port, '127.0.0.1')
  const [served] = (await once(server, 'connection')) as [Socket]
  client.destroy()
  await once(served, 'end')
  expect(await isOwnClient(served)).toBe(false)
  served.destroy()
})
