import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { systemClock } from '#main/base/timing'
import { AutoContinue } from './auto-continue.ts'

const UNREACHABLE = 'API Error: Unable to connect to API (ECONNREFUSED)'
const BROKEN = 'Connection closed mid-response. The response above may be incomplete.'

const USUAL = {
  enabled: true,
  alive: true,
  online: true as boolean | undefined,
  lacksVpn: false,
  takesPrompt: true,
  onRouter: false,
  goesOnAnew: false,
  deliveryMs: 0,
}
const pane = { ...USUAL }
let sent: number[]
let notes: string[]
/** what the human is called for now */
let calls: string[]
let service: AutoContinue

beforeEach(() => {
  vi.useFakeTimers({ now: 0 })
  Object.assign(pane, USUAL)
  sent = []
  notes = []
  calls = []
  service = new AutoContinue({
    clock: systemClock,
    enabled: () => pane.enabled,
    alive: () => pane.alive,
    online: async () => pane.online,
    lacksVpn: () => pane.lacksVpn,
    onRouter: () => pane.onRouter,
    goOnAnew: async () => pane.goesOnAnew,
    note: (_paneId, text) => notes.push(text),
    callHuman(_paneId, text) {
      calls.push(text)
      return () => void calls.pop()
    },
    async send() {
      if (pane.deliveryMs) await new Promise((done) => setTimeout(done, pane.deliveryMs))
      if (!pane.takesPrompt) return false
      sent.push(Date.now())
      // the agent reports every prompt, ours too
      setTimeout(() => service.prompted('p'), 100)
      return true
    },
  })
})
afterEach(() => void vi.useRealTimers())

const wait = (ms: number) => vi.advanceTimersByTimeAsync(ms)

/** Lets the turn fail and answers how long its continue took. */
async function failAndContinue(text: string) {
  const failedAt = Date.now()
  if (!service.failure('p', text)) return 'refused'
  await wait(600_100)
  return sent.at(-1)! - failedAt
}

test('a series waits longer and longer, and ends with the eleventh failure', async () => {
  const waits = []
  for (let turn = 0; turn < 11; turn++) waits.push(await failAndContinue(turn % 2 ? BROKEN : UNREACHABLE))
  const minute = 60_000
  expect(waits).toEqual([1500, 1500, 1500, 30_000, 2 * minute, 2 * minute, ...Array(4).fill(10 * minute), 'refused'])
  expect(notes).toEqual([expect.stringMatching(/^Ход обрывается 10 раз подряд - автопродолжение остановлено/)])
})

test.each([
  [false, 5],
  [true, 2],
])('answers may break some times in a row (through the router: %s)', async (onRouter, allowed) => {
  pane.onRouter = onRouter
  for (let turn = 0; turn < allowed; turn++) expect(await failAndContinue(BROKEN)).not.toBe('refused')
  expect(await failAndContinue(BROKEN)).toBe('refused')
  expect(notes[0]).toContain(`Ответ оборвался ${allowed} раз подряд`)
})

test('eleven lost connections in half an hour are enough, and normal turns between them excuse them', () => {
  const lose = () => service.failure('p', UNREACHABLE)
  for (let turn = 0; turn < 10; turn++) expect(lose()).toBe(true)
  service.completed('p')
  for (let turn = 0; turn < 10; turn++) expect(lose()).toBe(true)
  expect(lose()).toBe(false)
  expect(notes).toEqual([expect.stringMatching(/^Связи с API нет уже 10 раз подряд/)])
})

test('offline it asks every three seconds, and after two minutes types all the same', async () => {
  pane.online = false
  service.failure('p', UNREACHABLE)
  await wait(9000)
  pane.online = true
  await wait(3000)
  expect(sent).toEqual([10_500])

  pane.online = false
  service.failure('p', UNREACHABLE)
  await wait(130_000)
  expect(sent[1]).toBe(12_000 + 1500 + 40 * 3000)
})

test('where only the program can tell whether its service is there, it tries without a delay', async () => {
  pane.online = undefined
  expect(await failAndContinue(UNREACHABLE)).toBe(1500)
})

test.each([
  { way: 'open', online: true, typedAt: [] },
  { way: 'closed', online: false, typedAt: [121_500] },
])('a new program goes on by the way that the user has chosen since, if that is open: $way', async (now) => {
  Object.assign(pane, { goesOnAnew: true, online: now.online })
  const abandon = vi.fn()
  service.failure('p', UNREACHABLE, undefined, abandon)
  await wait(130_000)
  expect(sent).toEqual(now.typedAt)
  expect([abandon.mock.calls.length, service.waiting('p')]).toEqual([0, false])
})

test.each([true, false])('nothing goes past a demanded VPN that is away (seems online: %s)', async (online) => {
  Object.assign(pane, { lacksVpn: true, online, goesOnAnew: true })
  service.failure('p', UNREACHABLE)
  await wait(60_000)
  expect(calls).toEqual([])
  await wait(540_000)
  expect([sent, service.waiting('p')]).toEqual([[], true])
  expect([notes, calls]).toEqual([[expect.stringContaining('нужен VPN')], notes])

  Object.assign(pane, { lacksVpn: false, online: true, goesOnAnew: false })
  await wait(3000)
  expect([sent.length, calls]).toEqual([1, []])
})

/** The connection goes, and every continue that is tried without it fails until no more are. */
async function loseConnection(online?: boolean) {
  pane.online = online
  for (let turn = 0; turn < 11; turn++) {
    expect(service.failure('p', UNREACHABLE)).toBe(true)
    await wait(600_100)
  }
  expect([sent.length, calls]).toEqual([10, [expect.stringContaining('продолжит сам')]])
}

test.each([
  { name: 'the agent', online: false },
  { name: 'an agent of whose service nobody can tell', online: undefined },
])('after a long outage $name goes on at once, and is given as many tries as before', async (seen) => {
  await loseConnection(seen.online)
  await wait(40 * 60_000)
  expect([sent.length, calls.length, notes]).toEqual([10, 1, calls])

  pane.online = true
  await wait(3000)
  expect([sent.length, calls]).toEqual([11, []])
  for (let turn = 0; turn < 10; turn++) expect(await failAndContinue(UNREACHABLE)).not.toBe('refused')
  expect(await failAndContinue(UNREACHABLE)).toBe('refused')
})

test('the online check may be wrong: after a long outage an agent tries once an hour all the same', async () => {
  await loseConnection(false)
  const called = vi.spyOn(calls, 'push')
  for (const tries of [11, 12, 13]) {
    await wait(3_600_000)
    expect(sent.length).toBe(tries)
    expect(service.failure('p', UNREACHABLE)).toBe(true)
  }
  expect([calls.length, called.mock.calls.length, notes.length]).toEqual([1, 0, 1])

  // This time the turn went on.
  await wait(3_600_000)
  service.completed('p')
  expect(calls).toEqual([])
  pane.online = true
  expect(await failAndContinue(UNREACHABLE)).toBe(1500)
})

test('a connection that comes and goes does not excuse broken answers, which cost money', async () => {
  pane.onRouter = true
  for (let turn = 0; turn < 2; turn++) {
    expect(await failAndContinue(BROKEN)).not.toBe('refused')
    pane.online = false
    await failAndContinue(UNREACHABLE)
    pane.online = true
    await failAndContinue(UNREACHABLE)
  }
  expect(await failAndContinue(BROKEN)).toBe('refused')
})

test('who is back in the middle of a try is given as many as before', async () => {
  pane.online = false
  for (let turn = 0; turn < 10; turn++) await failAndContinue(UNREACHABLE)
  pane.online = true
  expect(await failAndContinue(BROKEN)).toBe(1500)
})

test.each([
  {
    missing: 'VPN',
    async lose() {
      pane.lacksVpn = true
      service.failure('p', UNREACHABLE)
      await wait(130_000)
    },
  },
  { missing: 'connection', lose: () => loseConnection(false) },
])('who goes on himself is no longer called to his missing $missing, nor continued', async ({ lose }) => {
  await lose()
  expect(calls).toHaveLength(1)
  const before = sent.length
  service.userInput('p')
  Object.assign(pane, USUAL)
  await wait(600_000)
  expect([calls, sent.length]).toEqual([[], before])
})

test('a prompt of the human starts anew, our own does not', async () => {
  for (let turn = 0; turn < 3; turn++) await failAndContinue(UNREACHABLE)
  await wait(20_000)
  service.prompted('p')
  expect(await failAndContinue(UNREACHABLE)).toBe(1500)
})

test.each([
  { name: 'the human types first', act: () => service.userInput('p') },
  {
    name: 'the user switches continuing off',
    act: () => {
      pane.enabled = false
    },
  },
  {
    name: 'the prompt is not taken',
    act: () => {
      pane.takesPrompt = false
    },
  },
])('the failure is given back when $name', async ({ act }) => {
  const abandon = vi.fn()
  expect(service.failure('p', UNREACHABLE, undefined, abandon)).toBe(true)
  expect(service.waiting('p')).toBe(true)
  act()
  await wait(5000)
  expect(sent).toEqual([])
  expect(abandon).toHaveBeenCalledOnce()
  expect(service.waiting('p')).toBe(false)
})

test('switched off, it gives back every failure at once', async () => {
  const abandon = vi.fn()
  service.failure('p', UNREACHABLE, undefined, abandon)
  service.failure('q', UNREACHABLE, undefined, abandon)
  service.switchOff()
  expect(abandon.mock.calls).toEqual([[true], [true]])
  expect(service.waiting('p')).toBe(false)
  await wait(5000)
  expect(sent).toEqual([])
})

test('a prompt that the human sends while ours is on its way ends the failure', async () => {
  const abandon = vi.fn()
  Object.assign(pane, { takesPrompt: false, deliveryMs: 5000 })
  service.failure('p', UNREACHABLE, undefined, abandon)
  setTimeout(() => service.prompted('p'), 3000)
  await wait(10_000)
  expect(abandon).not.toHaveBeenCalled()
})

test('nothing is typed into a pane that has ended, nor after a failure that time does not mend', async () => {
  expect(service.failure('p', 'Unable to connect to API: self-signed certificate')).toBe(false)
  service.failure('p', UNREACHABLE)
  pane.alive = false
  await wait(5000)
  expect(sent).toEqual([])
})
