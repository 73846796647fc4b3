import { expect, test, vi } from 'vitest'
import type { Helper } from '../browser/helper.ts'
import { createClipboard } from './clipboard.ts'

test('a read that gets no answer is given up only until it ends, and the next one waits for that', async () => {
  vi.useFakeTimers()
  const answers: ((text: string) => void)[] = []
  const run = () => new Promise<string>((resolve) => answers.push(resolve))
  let isOver = () => false
  let endRefusing = () => {}
  const clipboard = createClipboard(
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
