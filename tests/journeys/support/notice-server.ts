import { connect } from 'node:net'
import { decode, encode, type Variant } from '../../../src/desktop/protocol/dbus-values.ts'
import { until } from './application.ts'
import { startKeyring } from './keyring.ts'

const NAME = 'org.freedesktop.Notifications'
const PATH = '/org/freedesktop/Notifications'
const [CALL, ANSWER, SIGNAL] = [1, 2, 4]
/** Numbers of the header's fields. */
const FIELD = { path: 1, interface: 2, member: 3, replyTo: 5, destination: 6, sender: 7, signature: 8 }
const REPLACE_AND_DO_NOT_QUEUE = 6

export interface ShownNotice {
  title: string
  body: string
  at: number
  /** As the user does. */
  click(): void
}

/** A desktop session whose notice server writes down what programs show. Start the application with its `env`. */
export async function startNoticeServer() {
  // Without a keyring the application would wait for a password.
  const bus = await startKeyring()
  const [, path = ''] = /path=([^,]+)/.exec(bus.env.DBUS_SESSION_BUS_ADDRESS) ?? []
  const shown: ShownNotice[] = []
  const socket = connect(path)
  let serial = 0
  let received = Buffer.alloc(0)
  let isGreeted = false
  /** Of the bus. */
  let answers = 0

  function send(kind: number, fields: [number, Variant][], signature = '', values: unknown[] = []) {
    const body = encode(signature, values)
    if (signature) fields.push([FIELD.signature, ['g', signature]])
    const header = encode('yyyyuua(yv)', ['l'.charCodeAt(0), kind, 0, 1, body.length, ++serial, fields])
    socket.write(Buffer.concat([header, Buffer.alloc((8 - (header.length % 8)) % 8), body]))
  }
  const askBus = (member: string, signature?: string, values?: unknown[]) =>
    send(
      CALL,
      [
        [FIELD.path, ['o', '/org/freedesktop/DBus']],
        [FIELD.interface, ['s', 'org.freedesktop.DBus']],
        [FIELD.member, ['s', member]],
        [FIELD.destination, ['s', 'org.freedesktop.DBus']],
      ],
      signature,
      values,
    )

  function take(message: Buffer, bodyAt: number) {
    const [, kind, , , , id, fields] = decode('yyyyuua(yv)', message) as [...number[], [number, unknown][]]
    const header = new Map(fields as unknown as [number, unknown][])
    if (kind === ANSWER) answers++
    if (kind !== CALL) return
    const answer = (signature: string, ...values: unknown[]) =>
      send(
        ANSWER,
        [
          [FIELD.replyTo, ['u', id]],
          [FIELD.destination, ['s', header.get(FIELD.sender)]],
        ],
        signature,
        values,
      )
    if (header.get(FIELD.member) === 'GetServerInformation') return answer('ssss', 'test', 'test', '1', '1.2')
    if (header.get(FIELD.member) !== 'Notify') return answer('')
    const [, , , title, body] = decode(String(header.get(FIELD.signature)), message, bodyAt) as string[]
    const notice = shown.length + 1
    const signal: [number, Variant][] = [
      [FIELD.path, ['o', PATH]],
      [FIELD.interface, ['s', NAME]],
      [FIELD.member, ['s', 'ActionInvoked']],
    ]
    const click = () => send(SIGNAL, signal, 'us', [notice, 'default'])
    shown.push({ title: title!, body: body!, at: Date.now(), click })
    answer('u', notice)
  }

  socket.on('data', (bytes) => {
    received = Buffer.concat([received, bytes])
    if (!isGreeted) {
      if (!received.includes('\r\n')) return
      received = Buffer.alloc(0)
      isGreeted = true
      socket.write('BEGIN\r\n')
      askBus('Hello')
      askBus('RequestName', 'su', [NAME, REPLACE_AND_DO_NOT_QUEUE])
      return
    }
    while (received.length >= 16) {
      const bodyAt = Math.ceil((16 + received.readUInt32LE(12)) / 8) * 8
      const length = bodyAt + received.readUInt32LE(4)
      if (received.length < length) return
      const message = Buffer.from(received.subarray(0, length))
      received = received.subarray(length)
      take(message, bodyAt)
    }
  })
  socket.write(`\0AUTH EXTERNAL ${Buffer.from(String(process.getuid?.() ?? '')).toString('hex')}\r\n`)
  // An application that finds nobody under the name shows no notices.
  await until('the greeting and the name', () => answers === 2)

  return {
    env: bus.env,
    shown,
    async close() {
      socket.destroy()
      await bus.close()
    },
  }
}
