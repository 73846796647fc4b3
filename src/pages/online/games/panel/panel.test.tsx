// @vitest-environment happy-dom

import { act, fireEvent, screen } from '@testing-library/react'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { fakeBridge } from '#bridge/testing'
import { clickNewcomer, renderPage } from '#pages/kit/ui/testing'
import { stubLocks } from '../play/testing.ts'
import * as sounds from '../sounds/synth.ts'
import { Clock, clockText } from './clock.tsx'
import { GamePanel, type GamePanelProps, ICONS, resultCode } from './index.ts'
import { fmtMove } from './texts.ts'

beforeEach(() => void vi.useFakeTimers())
afterEach(() => {
  vi.useRealTimers()
  vi.restoreAllMocks()
})

test.each([
  ['tictactoe', '4', 'клетка 5'],
  ['gomoku', '7,7', 'H8'],
  ['gomoku', '8,0', 'J15'],
  ['durak', 'attack:6S', 'ход 6♠'],
  ['durak', 'defend:7H:10H', '10♥ на 7♥'],
  ['durak', 'take', 'беру'],
  ['durak', 'done', 'бито'],
  ['checkers', 'c3-d4', 'c3-d4'],
])('%s: %s reads "%s"', (game, move, text) => expect(fmtMove(game, move)).toBe(text))

test.each([
  [0, '0.0'],
  [9_500, '9.5'],
  [9_999, '10.0'],
  [10_000, '0:10'],
  [64_001, '1:05'],
  [3_600_000, '1:00:00'],
  [3_725_000, '1:02:05'],
])('%i ms left read "%s"', (ms, text) => expect(clockText(ms)).toBe(text))

test('results as PGN writes them', () => {
  const code = (winner: 0 | 1 | null, draw = false) => resultCode({ winner, draw })
  expect([code(0), code(1), code(null, true), code(null), resultCode(null)]).toEqual([
    '1-0',
    '0-1',
    '1/2-1/2',
    '*',
    '*',
  ])
})

const button = (name: string) => screen.getByRole('button', { name })
const panel = (more: Partial<GamePanelProps>) =>
  renderPage(<GamePanel game="chess" moves={['e2e4', 'g8f6']} ply={2} onPly={() => {}} actions={[]} {...more} />)

test('giving up takes two clicks within 3.5 seconds', async () => {
  const resign = vi.fn()
  const draw = vi.fn()
  const danger = { danger: true, confirm: 'Точно сдаться?' }
  await panel({
    actions: [
      { id: 'draw', label: 'Ничья', icon: ICONS.draw, onClick: draw },
      { id: 'resign', label: 'Сдаться', icon: ICONS.resign, onClick: resign, ...danger },
    ],
  })
  fireEvent.click(button('Сдаться'))
  act(() => void vi.advanceTimersByTime(3_499))
  expect(button('Точно сдаться?')).toBeTruthy()
  act(() => void vi.advanceTimersByTime(1))
  fireEvent.click(button('Сдаться'))
  fireEvent.click(button('Ничья'))
  expect(draw).toHaveBeenCalledOnce()
  fireEvent.click(button('Сдаться'))
  expect(resign).not.toHaveBeenCalled()
  fireEvent.click(button('Точно сдаться?'), { detail: 2 })
  expect(resign).not.toHaveBeenCalled()
  fireEvent.click(button('Точно сдаться?'))
  expect(resign).toHaveBeenCalledOnce()
})

test('a click that was meant for another button neither answers an offer nor begins a new game', async () => {
  const [onAccept, onClick] = [vi.fn(), vi.fn()]
  const over = { title: 'Ничья', reason: 'пат', tone: 'draw' as const, buttons: [{ label: 'Реванш', onClick }] }
  await panel({ offer: { text: 'Соперник предлагает ничью', onAccept }, over })
  for (const name of ['Принять', 'Реванш']) await clickNewcomer(button(name))
  expect([onAccept, onClick].map(({ mock }) => mock.calls.length)).toEqual([0, 0])
  for (const name of ['Принять', 'Реванш']) fireEvent.click(button(name))
  expect([onAccept, onClick].map(({ mock }) => mock.calls.length)).toEqual([1, 1])
})

test('the moves lead to their positions', async () => {
  const onPly = vi.fn()
  await panel({ onPly, ply: 1, san: ['e4'] })
  expect(screen.getByRole('group', { name: 'Запись ходов' }).textContent).toBe('1.e4g8f6')
  expect(screen.getByText('e4').getAttribute('aria-current')).toBe('step')
  for (const name of ['g8f6', 'К началу', 'Ход вперёд', 'К текущей позиции']) fireEvent.click(button(name))
  expect(onPly.mock.calls.flat()).toEqual([2, 0, 2, 2])
  await panel({ first: 1, moves: ['e7e5', 'g1f3', 'b8c6'] })
  expect(screen.getByRole('group', { name: 'Запись ходов' }).textContent).toBe('1.…e7e52.g1f3b8c6')
  await panel({ onPly, ply: 0 })
  expect((button('Ход назад') as HTMLButtonElement).disabled).toBe(true)
  await panel({ moves: [], ply: 0, copy: [{ label: 'Копировать PGN', text: () => '' }] })
  expect(screen.getByText('Ходов пока нет')).toBeTruthy()
  expect(screen.queryByText('Копировать PGN')).toBeNull()
})

test('a finished game shows its end in place of the actions, and can be copied', async () => {
  const clipboardWrite = vi.fn().mockResolvedValueOnce(undefined).mockRejectedValueOnce(new Error())
  fakeBridge({ clipboardWrite })
  await panel({
    actions: [{ id: 'stop', label: 'Остановить', icon: ICONS.stop, onClick() {} }],
    over: { title: 'Поражение', reason: 'Вы сдались', tone: 'loss', elo: 790, delta: -10, buttons: [] },
    copy: [{ label: 'Копировать PGN', text: () => '1. e4 *' }],
  })
  expect(screen.getByRole('region', { name: 'Итог партии' }).textContent).toBe('ПоражениеВы сдалисьРейтинг 790 −10')
  expect(screen.queryByText('Остановить')).toBeNull()
  await act(async () => void fireEvent.click(button('Копировать PGN')))
  expect(clipboardWrite).toHaveBeenCalledWith('1. e4 *')
  expect(button('Скопировано')).toBeTruthy()
  act(() => void vi.advanceTimersByTime(1_600))
  await act(async () => void fireEvent.click(button('Копировать PGN')))
  expect(button('Копировать PGN')).toBeTruthy()
})

test('a clock warns and ends once for each reading, wherever it is shown', async () => {
  stubLocks()
  const playSound = vi.spyOn(sounds, 'playSound').mockImplementation(() => {})
  const onZero = vi.fn()
  const at = Date.now()
  const clock = (ms: number, running = true) =>
    renderPage([1, 2].map((place) => <Clock key={place} ms={ms} running={running} at={at} onZero={onZero} mine />))
  const pass = (ms: number) => act(() => void vi.advanceTimersByTime(ms))
  await clock(12_000)
  expect(screen.getAllByRole('timer')[0]!.textContent).toBe('0:12')
  pass(2_100)
  pass(500)
  expect(playSound.mock.calls).toEqual([['low']])
  pass(10_000)
  expect(screen.getAllByLabelText('Осталось 0.0')).toHaveLength(2)
  expect(onZero).toHaveBeenCalledOnce()
  await clock(12_600)
  pass(100)
  expect(onZero).toHaveBeenCalledTimes(2)
  await clock(0, false)
  expect(onZero).toHaveBeenCalledTimes(2)
})
