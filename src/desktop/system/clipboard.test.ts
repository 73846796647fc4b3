import { beforeEach, expect, test, vi } from 'vitest'
import type { Helper } from '../browser/helper.ts'
import { createClipboard } from './clipboard.ts'

let answers: ((text: string) => void)[]
let isOver: () => boolean
let endRefusing: () => void
let clipboard: ReturnType<typeof createClipboard>

/** The first read has got no answer. */
beforeEach(async () => {
  vi.useFakeTimers()
  answers = []
  const run = () => new Promise<string>((resolve) => answers.push(resolve))
  clipboard = createClipboard(
    async () => ({ run }) as unknown as Helper,
    (isEnded) => {
      isOver = isEnded
      return new Promise((resolve) => {
        endRefusing = resolve
      })
    },
  )
  const first = expect(clipboard.readText()).rejects.toThrow('не отвечает')
  await vi.advanceTimersByTimeAsync(3000)
  await first
})

test('a read that gets no answer is given up only until it ends, and the next one waits for that', async () => {
  const second = clipboard.readText()
  await vi.advanceTimersByTimeAsync(0)
  expect([isOver(), answers.length]).toEqual([false, 1])
  answers[0]?.('')
  endRefusing()
  await vi.advanceTimersByTimeAsync(0)
  expect([isOver(), answers.length]).toEqual([true, 2])
  answers[1]?.('copied')
  expect(await second).toBe('copied')
})

test('a read that never ends holds up the next one no longer than that one may take itself', async () => {
  const second = clipboard.readText()
  await vi.advanceTimersByTimeAsync(2500)
  expect(answers).toHaveLength(2)
  answers[1]?.('copied')
  expect(await second).toBe('copied')
})
