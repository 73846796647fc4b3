import { once } from 'node:events'
import { setFlagsFromString } from 'node:v8'
import { runInNewContext } from 'node:vm'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { timeLimit, withDeadline } from './deadline.ts'
import { serialQueue, serialQueues, stoppableQueues } from './serial-queue.ts'
import { sharedRuns } from './shared-run.ts'

beforeEach(() => void vi.useFakeTimers())
afterEach(() => void vi.useRealTimers())

const after = (ms: number) => new Promise((resolve) => setTimeout(resolve, ms, 'done'))
const fail = () => Promise.reject(new Error('failed'))

test('a job waits for the slow one before it, and a failure stops no later job', async () => {
  const queue = serialQueue()
  const order: string[] = []
  void queue.run(() => after(50).then(() => order.push('slow')))
  const failed = queue.run(fail)
  const told = Promise.allSettled([failed, queue.outcome(), queue.settled()])
  void queue.run(() => order.push('quick'))
  await vi.runAllTimersAsync()
  expect(order).toEqual(['slow', 'quick'])
  expect((await told).map(({ status }) => status)).toEqual(['rejected', 'rejected', 'fulfilled'])
  await expect(queue.outcome()).resolves.toBeUndefined()
})

test('a job waits only for those of its own key, also when the first of them has ended', async () => {
  const queues = serialQueues()
  const order: string[] = []
  await Promise.allSettled([
    queues.run('a', fail),
    queues.run('a', () => after(50).then(() => order.push('slow a'))),
    after(10).then(() => queues.run('a', () => order.push('a'))),
    after(20).then(() => queues.run('b', () => order.push('b'))),
    vi.runAllTimersAsync(),
  ])
  expect(order).toEqual(['b', 'slow a', 'a'])
})

test('a stop reaches the job that runs and what it has left behind, spares later jobs, and drops those that wait', async () => {
  const queues = stoppableQueues()
  const order: string[] = []
  const note = (name: string) => async (signal: AbortSignal) => {
    signal.addEventListener('abort', () => order.push(`${name} stopped`))
    await after(10)
    order.push(name)
  }
  const jobs = [queues.run('a', note('first')), queues.run('a', note('second')), queues.run('a', note('third'))]
  void queues.run('b', note('other'))
  await vi.advanceTimersByTimeAsync(15)
  expect(queues.stateOf('a')).toEqual({ running: true, waiting: 1 })
  queues.stop('a')
  jobs.push(queues.run('a', note('next')))
  await vi.runAllTimersAsync()
  await Promise.all(jobs)
  expect(order).toEqual(['first', 'other', 'first stopped', 'second stopped', 'second', 'next'])
  expect(queues.stateOf('a')).toEqual({ running: false, waiting: 0 })

  queues.close()
  await queues.run('a', note('late'))
  await queues.run('new', note('late'))
  expect(order.slice(6)).toEqual(['next stopped', 'other stopped'])
})

test.each([
  ['work in time', () => after(99), 100, 'done'],
  ['late work', () => after(101), 100, 'late'],
  ['work that fails too late', () => after(101).then(fail), 100, 'late'],
  ['work without a limit', () => after(10_000), Number.POSITIVE_INFINITY, 'done'],
])('%s', async (_name, work, ms, outcome) => {
  const result = withDeadline(work(), ms, () => 'late')
  await vi.runAllTimersAsync()
  expect(await result).toBe(outcome)
})

test('work that ends in time leaves no timer', async () => {
  await expect(withDeadline(fail(), 100, () => 'late')).rejects.toThrow('failed')
  expect(vi.getTimerCount()).toBe(0)
})

test('an outcome that arrived while the process stood still is in time', async () => {
  vi.useRealTimers()
  const { port1, port2 } = new MessageChannel()
  const outcome = new Promise((resolve) => {
    port2.onmessage = ({ data }) => resolve(data)
  })
  // What runs next are timers; only then is read what has come.
  await new Promise(setImmediate)
  const result = withDeadline(outcome, 10, () => 'late')
  port1.postMessage('done')
  Atomics.wait(new Int32Array(new SharedArrayBuffer(Int32Array.BYTES_PER_ELEMENT)), 0, 0, 100)
  expect(await result).toBe('done')
  port1.close()
})

test('a time limit beside other signals comes, whatever has been collected meanwhile', async () => {
  vi.useRealTimers()
  setFlagsFromString('--expose-gc')
  const collect: () => void = runInNewContext('gc')
  const ended = once(AbortSignal.any([new AbortController().signal, timeLimit(200)]), 'abort')
  await new Promise(setImmediate)
  collect()
  await ended
})

test('shares a run while it is under way', async () => {
  const share = sharedRuns<number>()
  let runs = 0
  const run = async () => ++runs
  expect(await Promise.all([share('a', run), share('a', run), share('b', run)])).toEqual([1, 1, 2])
  expect(await share('a', run)).toBe(3)
})
