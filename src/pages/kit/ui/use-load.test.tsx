// @vitest-environment happy-dom
import { act, fireEvent, render, renderHook, screen } from '@testing-library/react'
import { expect, test, vi } from 'vitest'
import { Loaded, useLoad } from './index.ts'

const View = ({ ask }: { ask(): Promise<string> }) => (
  <Loaded load={useLoad(ask)} waiting="Читаю…" failed="Не прочитано">
    {(text) => <p>{text}</p>}
  </Loaded>
)

test('a load shows its progress, then why it failed, and after a retry its content', async () => {
  const ask = vi.fn<() => Promise<string>>().mockRejectedValueOnce(new Error('нет диска')).mockResolvedValue('папки')
  render(<View ask={ask} />)
  expect(screen.getByRole('status').textContent).toBe('Читаю…')
  expect((await screen.findByRole('alert')).textContent).toContain('Не прочитано: нет диска')
  fireEvent.click(screen.getByRole('button', { name: 'Повторить' }))
  await screen.findByText('папки')
  expect(screen.queryByRole('alert')).toBeNull()
})

test('a watched value follows its event: a late answer is dropped, and a failure keeps the last value', async () => {
  const requests: { resolve(value: string): void; reject(error: Error): void }[] = []
  const ask = () => new Promise<string>((resolve, reject) => requests.push({ resolve, reject }))
  const unwatch = vi.fn()
  const watch = vi.fn((_changed: () => void) => unwatch)
  const { result, unmount } = renderHook(() => useLoad(ask, { watch, otherwise: 'без причины' }))
  const change = () => act(() => void watch.mock.calls[0]![0]())

  change()
  await act(async () => requests[1]!.resolve('новое'))
  await act(async () => requests[0]!.resolve('старое'))
  expect(result.current).toMatchObject({ value: 'новое', loading: false })
  change()
  await act(async () => requests[2]!.reject(new Error()))
  expect(result.current).toMatchObject({ value: 'новое', error: 'без причины', loading: false })
  unmount()
  expect(unwatch).toHaveBeenCalledOnce()
})
