import { expect, test, vi } from 'vitest'
import { createSettingsInForce } from '#main/base/platform'
import { askConsent } from './consent.ts'
import { createTestShell } from './testing.ts'

const REMOVAL = { title: 'Удаление', message: 'Агент хочет удалить', detail: '', action: 'Удалить' }

test('the time for an answer begins when the question is seen, however long another one stood before it', async () => {
  const { shell, desktop } = await createTestShell(createSettingsInForce())
  const answers: ((button: number) => void)[] = []
  vi.spyOn(desktop.dialogs, 'message').mockImplementation(
    ({ signal }) =>
      new Promise((resolve) => {
        answers.push(resolve)
        signal?.addEventListener('abort', () => resolve(-1))
      }),
  )
  const limit = new AbortController()
  const timeout = vi.spyOn(AbortSignal, 'timeout').mockReturnValue(limit.signal)
  const ask = (patienceMs?: number) => askConsent(shell.ui(), { ...REMOVAL, patienceMs }, new AbortController().signal)
  const [upload, removal] = [ask(), ask(300_000)]
  await vi.waitFor(() => expect(answers).toHaveLength(1))
  expect(timeout).not.toHaveBeenCalled()
  answers[0]!(0)
  expect(await upload).toBe(true)
  await vi.waitFor(() => expect(answers).toHaveLength(2))
  expect(timeout).toHaveBeenCalledExactlyOnceWith(300_000)
  limit.abort()
  expect(await removal).toBe(false)
})

test('a question that comes while the window is minimised belongs to it too, and so comes up with it', async () => {
  const { shell, desktop, main } = await createTestShell(createSettingsInForce())
  const message = vi.spyOn(desktop.dialogs, 'message')
  main.minimize()
  await askConsent(shell.ui(), REMOVAL, new AbortController().signal)
  expect(message.mock.lastCall?.[1]?.id).toBe(main.id)
})
