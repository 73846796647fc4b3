import { beforeEach, expect, test, vi } from 'vitest'
import type { Helper } from '../browser/helper.ts'
import { createClipboard } from './clipboard.ts'

let answers: ((text: string) => void)[]
let outcome: Promise<string>
let isOver: () => boolean
let endWaiting: (isRefused: boolean) => void
let clipboard: ReturnType<typeof createClipboard>

const OPENING_MS = 4000
/** The time that a read may take. */
const pass = (ms = 2500) => vi.advanceTimersByTimeAsync(ms)

/** The first read gets no answer in time. The page that it needs opens slowly, as on a busy machine. */
beforeEach(async () => {
  vi.useFakeTimers()
  answers = []
  const hold = () => new Promise((resolve) => answers.push((text) => resolve(async () => text)))
  const opened = new Promise<Helper>((resolve) => setTimeout(resolve, OPENING_MS, { hold }))
  clipboard = createClipboard(
    () => opened,
    (isEnded) => {
      isOver = isEnded
      return new Promise((resolve) => {
        endWaiting = resolve
      })
    },
  )
  outcome = clipboard.readText().catch((error) => error.message)
  await pass(OPENING_MS)
})

test.each(['before', 'after'])(
  'a read that begins %s one without an answer is refused waits for its end',
  async (when) => {
    let second = when === 'before' ? clipboard.readText() : undefined
    await pass()
    expect([isOver(), answers.length]).toEqual([false, 1])
    endWaiting(true)
    expect(await outcome).toContain('не отвечает')
    second ??= clipboard.readText()
    await pass(0)
    // The refusals have been sent, and the browser has yet to take them.
    expect(answers).toHaveLength(1)
    answers[0]?.('')
    await pass(0)
    expect([isOver(), answers.length]).toEqual([true, 2])
    answers[1]?.('copied')
    expect(await second).toBe('copied')
  },
)

test('a read that never ends holds up the next one no longer than that one may take itself', async () => {
  await pass()
  endWaiting(true)
  const second = clipboard.readText()
  await pass()
  expect(answers).toHaveLength(2)
  answers[1]?.('copied')
  expect(await second).toBe('copied')
})

test.each([
  ['that comes slowly is waited for', false, 'a long text'],
  ['of which a part came after a refusal is not given out', true, expect.stringContaining('не отвечает')],
])('a text %s', async (_, isRefused, given) => {
  await pass(60_000)
  answers[0]?.('a long text')
  await pass(0)
  endWaiting(isRefused)
  expect(await outcome).toEqual(given)
})
