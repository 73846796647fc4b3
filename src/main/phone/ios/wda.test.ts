import { createServer } from 'node:http'
import { type AddressInfo, connect } from 'node:net'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { startIphone } from '../../../../tests/phones/iphone/index.ts'
import { usbmuxConnect } from './usbmux.ts'
import { Wda } from './wda.ts'

let phone: Awaited<ReturnType<typeof startIphone>>
let wda: Wda
beforeEach(async () => {
  phone = await startIphone()
  wda = new Wda(() => usbmuxConnect(phone.address, 7, 8100))
})
afterEach(async () => {
  wda.destroy()
  await phone.stop()
})

const paths = () => phone.calls.map(({ method, path }) => `${method} ${path.replace(/[\da-f-]{36}/, 'ID')}`)

test('commands at the same time share one session, and a lost one is opened anew', async () => {
  await Promise.all([wda.keys('ab\n'), wda.tap(10.04, 20.06)])
  expect(paths().filter((path) => path === 'POST /session')).toHaveLength(1)
  expect(phone.calls.find(({ path }) => path.endsWith('/keys'))?.body).toEqual({ value: ['a', 'b', '\n'] })
  expect(phone.calls.find(({ path }) => path.endsWith('/actions'))?.body).toEqual({
    actions: [
      {
        type: 'pointer',
        id: 'finger1',
        parameters: { pointerType: 'touch' },
        actions: [
          { type: 'pointerMove', duration: 0, x: 10, y: 20.1 },
          { type: 'pointerDown', button: 0 },
          { type: 'pause', duration: 60 },
          { type: 'pointerUp', button: 0 },
        ],
      },
    ],
  })
  phone.loseSession()
  await wda.keys('c')
  expect(phone.app.typed).toBe('ab\nc')
})

test("another client's session is taken over with its settings", async () => {
  phone.sessionId = 'theirs'
  phone.settings = { waitForIdleTimeout: 0, animationCoolOffTimeout: 2 }
  await wda.keys('a')
  expect(phone.settings).toEqual({ waitForIdleTimeout: 0, animationCoolOffTimeout: 0 })
  expect(paths()).not.toContain('POST /session')
})

test('a screenshot in lines of base64 becomes the picture', async () => {
  expect((await wda.screenshot()).readUInt32BE(16)).toBe(3 * 393)
})

test('what goes wrong is said with its code', async () => {
  await expect(wda.request('GET', '/nothing')).rejects.toMatchObject({
    message: 'WDA: unknown command: Unhandled endpoint: /nothing',
    code: 'unknown command',
  })
  phone.silent = true
  await expect(wda.request('GET', '/status', undefined, 50)).rejects.toMatchObject({
    message: 'WDA GET /status: таймаут',
    code: 'timeout',
  })
  phone.unplug()
  await expect(wda.keys('a')).rejects.toMatchObject({ code: 'unreachable' })
})

test('a socket that opens after the end is closed', async () => {
  let open = () => {}
  const opened = new Promise<void>((resolve) => {
    open = resolve
  })
  const socket = await usbmuxConnect(phone.address, 7, 8100)
  const late = new Wda(() => opened.then(() => socket))
  expect(await late.status(20)).toBe(null)
  late.destroy()
  open()
  await vi.waitFor(() => expect(socket.destroyed).toBe(true))
})

test('a page in place of an answer fails with its status, and its sender is not asked again', async () => {
  const server = createServer((_, response) => response.writeHead(502).end('<html>')).listen(0, '127.0.0.1')
  await new Promise((resolve) => server.once('listening', resolve))
  const open = vi.fn(async () => connect((server.address() as AddressInfo).port, '127.0.0.1'))
  const other = new Wda(open)
  for (const times of [1, 2]) {
    await expect(other.home()).rejects.toThrow('WDA POST /wda/homescreen: HTTP 502')
    expect(open).toHaveBeenCalledTimes(times)
  }
  other.destroy()
  server.close()
})
