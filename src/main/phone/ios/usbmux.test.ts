import { mkdtemp, rm } from 'node:fs/promises'
import { createServer, type Server, type Socket } from 'node:net'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { build } from 'plist'
import { afterEach, beforeEach, expect, test } from 'vitest'
import { startIphone } from '../../../../tests/phones/iphone/index.ts'
import { ipFromSockaddr, pickConnection, usbmuxAlive, usbmuxConnect, usbmuxDevices } from './usbmux.ts'

let folder: string
let server: Server | undefined
beforeEach(async () => {
  folder = await mkdtemp(join(tmpdir(), 'usbmux-'))
})
afterEach(async () => {
  server?.close()
  server = undefined
  await rm(folder, { recursive: true })
})

const address = () => ({ path: join(folder, 'socket') })

const frame = (text: string, length = 16 + Buffer.byteLength(text)) => {
  const header = Buffer.alloc(16)
  header.writeUInt32LE(length, 0)
  return Buffer.concat([header, Buffer.from(text)])
}

async function serve(answer: (socket: Socket) => void) {
  server = createServer((socket) => socket.on('error', () => {}).once('data', () => answer(socket)))
  await new Promise<void>((resolve) => server!.listen(address().path, resolve))
}

test('a phone on cable and network is listed twice and reached on the port in network byte order', async () => {
  const phone = await startIphone()
  phone.wifi = true
  try {
    expect(await usbmuxDevices(phone.address)).toEqual([
      { id: 7, udid: phone.udid, conn: 'USB' },
      { id: 8, udid: phone.udid, conn: 'Network', ip: phone.ip },
    ])
    const socket = await usbmuxConnect(phone.address, 7, 8100)
    expect(phone.requests.at(-1)).toEqual({
      MessageType: 'Connect',
      DeviceID: 7,
      PortNumber: 42_015,
      ClientVersionString: 'yeltocode-phone',
      ProgName: 'YeltoCode',
      kLibUSBMuxVersion: 3,
    })
    socket.destroy()
    await expect(usbmuxConnect(phone.address, 7, 8101)).rejects.toThrow('на телефоне никто не слушает порт 8101')
    await expect(usbmuxConnect(phone.address, 9, 8100)).rejects.toThrow('usbmuxd Connect: код 2')
  } finally {
    await phone.stop()
  }
})

test("bytes that come with the reply are the stream's first", async () => {
  await serve((socket) => socket.end(Buffer.concat([frame(build({ Number: 0 })), Buffer.from('first bytes')])))
  const socket = await usbmuxConnect(address(), 1, 8100)
  const chunks: Buffer[] = []
  for await (const chunk of socket) chunks.push(chunk)
  expect(Buffer.concat(chunks).toString()).toBe('first bytes')
})

test.each([
  ['a hang-up', (socket: Socket) => socket.end(frame('<plist>').subarray(0, 12)), 'закрыл соединение'],
  ['a huge length', (socket: Socket) => socket.write(frame('', 0xffffffff)), 'непонятный ответ'],
  ['no length', (socket: Socket) => socket.write(frame('', 3)), 'непонятный ответ'],
  ['garbage', (socket: Socket) => socket.write(frame('<plist><dict>')), 'unclosed'],
])('%s in place of a reply fails the request', async (_, answer, reason) => {
  await serve(answer)
  await expect(usbmuxDevices(address())).rejects.toThrow(reason)
})

test('without the service the probe answers no, and a request fails with the reason', async () => {
  expect(await usbmuxAlive(address())).toBe(false)
  await expect(usbmuxDevices(address())).rejects.toThrow('ENOENT')
  await serve(() => {})
  expect(await usbmuxAlive(address())).toBe(true)
})

const cable = { id: 1, udid: 'a', conn: 'USB' }
const network = { id: 2, udid: 'a', conn: 'Network' }
const other = { id: 3, udid: 'b', conn: 'USB' }

test.each([
  [[network, other, cable], 'any', cable],
  [[network, other, cable], 'network', network],
  [[network, other], 'any', network],
  [[cable], 'network', cable],
  [[other], 'any', undefined],
] as const)('of %j, "%s" takes %j', (devices, prefer, found) => {
  expect(pickConnection(devices, 'a', prefer)).toBe(found)
})

test.each([
  [Buffer.from([16, 2, 0, 0, 10, 0, 0, 7]), '10.0.0.7'],
  [Buffer.from([28, 30, 0, 0, 10, 0, 0, 7]), undefined],
  [Buffer.from([16, 2, 0, 0, 10]), undefined],
  ['10.0.0.7', undefined],
])('the address in %j is %s', (value, ip) => {
  expect(ipFromSockaddr(value)).toBe(ip)
})
