import { mkdtempSync } from 'node:fs'
import { createServer, type Socket } from 'node:net'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { onTestFinished, vi } from 'vitest'
import { removeFolder } from '../../../tests/remove-folder.ts'
import { decode, encode, type Variant } from './dbus-values.ts'

const [ANSWER, SIGNAL] = [2, 4]

interface Received {
  path: string
  /** The method without its interface. */
  method: string
  values: unknown[]
}
type Content = [signature: string, values: unknown[]]

function message(kind: number, fields: [number, Variant][], [signature, values]: Content) {
  const body = encode(signature, values)
  const all = [...fields, [8, ['g', signature]]]
  const header = encode('yyyyuua(yv)', ['l'.charCodeAt(0), kind, 0, 1, body.length, 1, all])
  return Buffer.concat([header, Buffer.alloc((8 - (header.length % 8)) % 8), body])
}

/** The bus of a desktop whose services answer with `answerTo`; each answer and a signal right after it come at once. */
export async function testBus(
  answerTo: (
    call: Received,
    signal: (path: string, name: string, content: Content) => void,
  ) => Content | Promise<Content>,
) {
  const sockets: Socket[] = []
  const server = createServer((socket) => {
    sockets.push(socket)
    const reply = async (serial: number, call: Received) => {
      const signals: Buffer[] = []
      const content = await answerTo(call, (path, name, values) => {
        const dot = name.lastIndexOf('.')
        const fields: [number, Variant][] = [
          [1, ['o', path]],
          [2, ['s', name.slice(0, dot)]],
          [3, ['s', name.slice(dot + 1)]],
        ]
        signals.push(message(SIGNAL, fields, values))
      })
      socket.write(Buffer.concat([message(ANSWER, [[5, ['u', serial]]], content), ...signals]))
    }
    socket.on('data', (bytes) => {
      if (bytes.includes('AUTH')) return socket.write('OK 1\r\n')
      let rest = bytes.subarray(bytes.indexOf('BEGIN\r\n') < 0 ? 0 : 'BEGIN\r\n'.length)
      while (rest.length > 0) {
        const bodyAt = Math.ceil((16 + rest.readUInt32LE(12)) / 8) * 8
        const one = Buffer.from(rest.subarray(0, bodyAt + rest.readUInt32LE(4)))
        rest = rest.subarray(one.length)
        const fields = new Map(decode('yyyyuua(yv)', one)[6] as [number, unknown][])
        const values = decode(String(fields.get(8) ?? ''), one, bodyAt)
        void reply(one.readUInt32LE(8), { path: String(fields.get(1)), method: String(fields.get(3)), values })
      }
    })
  })
  const folder = mkdtempSync(join(tmpdir(), 'yelto-bus-'))
  const path = join(folder, 'bus')
  await new Promise<void>((resolve) => server.listen(path, resolve))
  vi.stubEnv('DBUS_SESSION_BUS_ADDRESS', `unix:path=${path}`)
  const goAway = () => {
    for (const socket of sockets) socket.destroy()
  }
  onTestFinished(() => {
    goAway()
    server.close()
    vi.unstubAllEnvs()
    removeFolder(folder)
  })
  return { goAway }
}
