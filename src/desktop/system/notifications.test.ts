import { mkdtempSync } from 'node:fs'
import { createServer, type Socket } from 'node:net'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterEach, expect, test, vi } from 'vitest'
import { removeFolder } from '../../../tests/remove-folder.ts'
import { encode, type Variant } from '../protocol/dbus-values.ts'
import { connectNotifications } from './notifications.ts'

const [ANSWER, SIGNAL] = [2, 4]
const INTERFACE = 'org.freedesktop.Notifications'

function message(kind: number, fields: [number, Variant][], signature: string, values: unknown[]) {
  const body = encode(signature, values)
  const all = [...fields, [8, ['g', signature]]]
  const header = encode('yyyyuua(yv)', ['l'.charCodeAt(0), kind, 0, 1, body.length, 1, all])
  return Buffer.concat([header, Buffer.alloc((8 - (header.length % 8)) % 8), body])
}

const sockets: Socket[] = []

/** A desktop on which the user clicks each notice as soon as it has its number. */
function answerCalls(socket: Socket) {
  sockets.push(socket)
  socket.on('data', (bytes) => {
    if (bytes.includes('AUTH')) return socket.write('OK 1\r\n')
    let rest = bytes.subarray(bytes.indexOf('BEGIN\r\n') < 0 ? 0 : 'BEGIN\r\n'.length)
    const replies: Buffer[] = []
    while (rest.length > 0) {
      const length = Math.ceil((16 + rest.readUInt32LE(12)) / 8) * 8 + rest.readUInt32LE(4)
      replies.push(message(ANSWER, [[5, ['u', rest.readUInt32LE(8)]]], 'u', [7]))
      if (rest.subarray(0, length).includes('Notify\0')) {
        const click: [number, Variant][] = [
          [1, ['o', '/org/freedesktop/Notifications']],
          [2, ['s', INTERFACE]],
          [3, ['s', 'ActionInvoked']],
        ]
        replies.push(message(SIGNAL, click, 'us', [7, 'default']))
      }
      rest = rest.subarray(length)
    }
    if (replies.length > 0) socket.write(Buffer.concat(replies))
  })
}

const folder = mkdtempSync(join(tmpdir(), 'yelto-bus-'))
const server = createServer(answerCalls)
afterEach(() => {
  server.close()
  vi.useRealTimers()
  vi.unstubAllEnvs()
  removeFolder(folder)
})

test("a click counts that arrives with the notice's number; once the bus has gone nothing is shown", async () => {
  // The bus is given up after three seconds without an answer, and a busy machine may stand still for as long.
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] })
  const path = join(folder, 'bus')
  await new Promise<void>((resolve) => server.listen(path, resolve))
  vi.stubEnv('DBUS_SESSION_BUS_ADDRESS', `unix:path=${path}`)
  const notifications = await connectNotifications()
  expect(notifications.supported()).toBe(true)
  const clicked = vi.fn()
  notifications.show({ title: 'Агент — ждёт вас', body: 'ls?', silent: true }, clicked)
  await vi.waitFor(() => expect(clicked).toHaveBeenCalledOnce())

  for (const socket of sockets) socket.destroy()
  await vi.waitFor(() => expect(notifications.supported()).toBe(false))
})
