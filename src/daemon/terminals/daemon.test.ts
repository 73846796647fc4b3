import type { Socket } from 'node:net'
import { Duplex } from 'node:stream'
import { expect, onTestFinished, test, vi } from 'vitest'
import { encodeFrame } from '#shared/platform'
import { TerminalDaemon } from './daemon.ts'
import type { DaemonRequest } from './protocol.ts'
import { spec } from './testing.ts'

const MINUTE = 60_000
const HOUR = 60 * MINUTE

const SPEC = spec('sleep 60')

function start() {
  const log: string[] = []
  let said = ''
  const daemon = new TerminalDaemon({ token: 'token', version: '1', log: (line) => log.push(line), exit: () => {} })
  function connect(...requests: DaemonRequest[]) {
    const socket = new Duplex({
      read() {},
      write(chunk, _encoding, done) {
        said += chunk
        done()
      },
    })
    daemon.accept(socket as Socket)
    for (const message of [{ op: 'hello', token: 'token' }, ...requests]) socket.push(encodeFrame(message))
    return socket
  }
  return { log, connect, said: () => said }
}

test.skipIf(process.platform === 'win32')(
  'an application that starts right after the end of the last one takes over none of its programs',
  async () => {
    // A busy machine may take longer to end them than the new application waits.
    const now = vi.spyOn(performance, 'now').mockReturnValue(0)
    onTestFinished(() => now.mockRestore())
    const { connect, said } = start()
    connect({ op: 'spawn', spec: SPEC }, { op: 'shutdown', profile: 'default', id: 1 })
    connect({ op: 'list', profile: 'default', id: 2 })
    await vi.waitFor(() => expect(said()).toContain('"id":2,"ok":true,"sessions":[]'))
  },
)

test.skipIf(process.platform === 'win32').each<[string, DaemonRequest[], number]>([
  ['crashes', [], 0.9 * MINUTE],
  ['has lost its display', [{ op: 'linger' }], 11 * HOUR],
])('the programs of an application that %s go on for a while', async (_, last, graceMs) => {
  const { log, connect } = start()
  const application = connect({ op: 'spawn', spec: SPEC }, ...last)
  const hasEnded = () => log.some((line) => line.startsWith('exit pane=t1'))
  await vi.waitFor(() => expect(log).toContain('spawn pane=t1 shell=/bin/sh'))

  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] })
  onTestFinished(() => void vi.useRealTimers())
  application.destroy()
  await new Promise(setImmediate)
  vi.advanceTimersByTime(graceMs)
  // With the next start nothing is left of that time, nor of how long it was.
  const next = connect()
  await new Promise(setImmediate)
  vi.advanceTimersByTime(13 * HOUR)
  expect(log.filter((line) => line.includes('killing'))).toEqual([])

  next.destroy()
  await new Promise(setImmediate)
  vi.advanceTimersByTime(1.1 * MINUTE)
  vi.useRealTimers()
  await vi.waitFor(() => expect(hasEnded()).toBe(true))
})
