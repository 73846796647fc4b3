import { beforeEach, expect, test, vi } from 'vitest'
import type { Helper } from '../browser/helper.ts'
import { createClipboard } from './clipboard.ts'

let answers: ((text: string) => void)[]
let outcome: Promise<string>
let isOver: () => boolean
let endRefusing: () => void
let clipboard: ReturnType<typeof createClipboard>

const OPENING_MS = 4000
/** The time that a read may take. */
const pass = (ms = 2500) => vi.advanceTimersByTimeAsync(ms)

/** The first read gets no answer. The page that it needs opens slowly, as on a busy machine. */
beforeEach(async () => {
  vi.useFakeTimers()
  answers = []
  const run = () => new Promise<string>((resolve) => answers.push(resolve))
  const opened = new Promise<Helper>((resolve) => setTimeout(resolve, OPENING_MS, { run }))
  clipboard = createClipboard(
    () => opened,
    (isEnded) => {
      isOver = isEnded
      return new Promise((resolve) => {
        endRefusing = resolve
      })
    },
  )
  outcome = clipboard.readText().catch((error) => error.message)
  await pass(OPENING_MS)
})

test.each(['before', 'after'])(
  'a read that begins %s one without an answer is given up waits for its end',
  async (when) => {
    let second = when === 'before' ? clipboard.readText() : undefined
    await pass()
    expect(await outcome).toContain('не отвечает')
    second ??= clipboard.readText()
    await pass(0)
    expect([isOver(), answers.length]).toEqual([false, 1])
    endRefusing()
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
  const second = clipboard.readText()
  await pass()
  expect(answers).toHaveLength(2)
  answers[1]?.('copied')
  expect(await second).toBe('copied')
})
