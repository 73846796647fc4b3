// @vitest-environment happy-dom

import { act, fireEvent, screen } from '@testing-library/react'
import { beforeEach, expect, onTestFinished, test, vi } from 'vitest'
import { fakeBridge } from '#bridge/testing'
import { clickNewcomer, renderPage } from '#pages/kit/ui/testing'
import { putMatch, useCommunity } from '#pages/model/community'
import { withParts } from '#pages/model/parts/testing'
import type { OnlineMatch, RtFrame } from '#shared/online/community'
import { cardText, chess, durak, type GameState } from '#shared/online/games'
import { stubBotThread } from '../bots/testing.ts'
import { useGameHistory } from '../history/index.ts'
import { useGames } from '../play/index.ts'
import { GamesView } from './games-view.tsx'

const ME = 7
let asked: RtFrame[]
let answer: (frame: RtFrame) => unknown

const after = (...moves: string[]) =>
  moves.reduce<GameState>(
    (state, move) => chess.apply(state as never, chess.turn(state as never)!, move),
    chess.init(0),
  )

function match(moves: string[] = [], more: Partial<OnlineMatch> = {}): OnlineMatch {
  const view = after(...moves)
  const seats = [{ user: ME }, { user: 8 }]
  const played = { history: moves, moves: moves.length, last: moves.at(-1), turn: chess.turn(view as never) }
  return { id: 'm1', game: 'chess', seats, status: 'playing', view, elo: [1200, 1300], ...played, ...more }
}

const show = (shown: OnlineMatch) =>
  act(async () => {
    putMatch(shown)
    useGames.setState({ remoteId: shown.id, local: null })
  })
const click = (role: string, name: string | RegExp) =>
  act(async () => fireEvent.click(screen.getByRole(role, { name })))
const actions = () =>
  ['Вернуть ход', 'Ничья', 'Отменить партию', 'Сдаться', 'Отменить поиск'].flatMap((name) => {
    const button = screen.queryByRole<HTMLButtonElement>('button', { name })
    return button ? (button.disabled ? `(${name})` : name) : []
  })

beforeEach(() => {
  asked = []
  answer = () => []
  vi.spyOn(Math, 'random').mockReturnValue(0)
  stubBotThread()
  fakeBridge({
    rtRequest: async (frame) => {
      // Names are asked for a moment later, whenever that is.
      if (frame.t !== 'profile.get') asked.push(frame)
      return { ok: true, data: answer(frame) }
    },
  })
  useGames.setState(useGames.getInitialState(), true)
  useGameHistory.getState().clear()
  useCommunity.setState(
    { ...useCommunity.getInitialState(), me: { id: ME }, profiles: { 8: { id: 8, nick: 'boris' } } },
    true,
  )
})

const goOnline = (...caps: string[]) => act(async () => useCommunity.setState({ status: { state: 'online' }, caps }))

test('without a connection nobody can be looked for, and the lobby says why', async () => {
  useCommunity.setState({ status: { state: 'signin' } })
  const page = await renderPage(withParts(<GamesView />))
  await click('radio', 'Люди')
  expect(page.textContent).toContain('Войдите в аккаунт, чтобы играть с людьми.')
  const buttons = screen.getAllByRole<HTMLButtonElement>('button', { name: /Найти соперника/ })
  expect(buttons.map(({ disabled }) => disabled)).toEqual([true, true])
  expect(screen.queryByRole('radiogroup', { name: 'Контроль времени' })).toBeNull()
  await goOnline('games.v2')
  await click('radio', /15 \+ 10/)
  answer = ({ t }) => (t === 'match.quick' ? match([], { status: 'waiting', tc: { base: 900, inc: 10 } }) : [])
  await click('button', 'Найти соперника · Шахматы')
  expect(asked).toContainEqual({ t: 'match.quick', game: 'chess', tc: { base: 900, inc: 10 } })
  expect(page.textContent).toContain('15 + 10 · Как только кто-то подключится, партия начнётся')
  expect(actions()).toEqual(['Отменить поиск'])
})

test('who has switched the community off is told so, and can switch it on where he looks for players', async () => {
  useCommunity.setState({ status: { state: 'off' } })
  const page = await renderPage(withParts(<GamesView />))
  expect(page.textContent).toContain('играть с людьми — выключено')
  await click('radio', 'Люди')
  expect(page.textContent).toContain('Сообщество выключено в настройках.')
  expect(screen.getByRole('button', { name: 'Включить' })).toBeTruthy()
  await act(async () => useCommunity.setState({ status: { state: 'off', reason: 'Сообщество не настроено' } }))
  expect(page.textContent).toContain('играть с людьми — нет связи')
  expect(page.textContent).toContain('Сообщество не настроено')
  expect(screen.queryByRole('button', { name: 'Включить' })).toBeNull()
})

test('a match offers what its state allows', async () => {
  await renderPage(withParts(<GamesView />))
  await goOnline('games.v2')
  const offered: unknown[] = []
  const offer = { kind: 'draw', by: 1 } as const
  for (const shown of [match(), match(['e2e4']), match(['e2e4', 'e7e5']), match(['e2e4', 'e7e5'], { offer })]) {
    await show(shown)
    offered.push(actions())
  }
  expect(offered).toEqual([
    ['(Вернуть ход)', '(Ничья)', 'Отменить партию'],
    ['Вернуть ход', 'Ничья', 'Отменить партию'],
    ['Вернуть ход', 'Ничья', 'Сдаться'],
    ['(Вернуть ход)', '(Ничья)', 'Сдаться'],
  ])
  await click('button', 'Согласиться')
  expect(asked).toContainEqual({ t: 'match.answer', match: 'm1', kind: 'draw', accept: true })
})

test('a finished match tells the new rating, and its board can be looked at', async () => {
  const page = await renderPage(withParts(<GamesView />))
  await goOnline('games.v2')
  const result = { winner: 1, draw: false, reason: 'Мат' } as const
  await show(match(['f2f3', 'e7e5', 'g2g4', 'd8h4'], { status: 'finished', result, delta: [-12, 12] }))
  expect(page.querySelector('.result-card')?.textContent).toBe('😮‍💨ПоражениеМат1188 (−12)РеваншСмотреть доску')
  await clickNewcomer(screen.getByRole('button', { name: 'Смотреть доску' }))
  expect(page.querySelector('.result-card')).not.toBeNull()
  await click('button', 'Смотреть доску')
  expect(page.querySelector('.result-card')).toBeNull()
  await show(match([], { id: 'm2', status: 'aborted' }))
  expect(page.textContent).toContain('Партия отмененаБез рейтинга')
})

test('a new game takes the keyboard from the button that started it', async () => {
  const page = await renderPage(withParts(<GamesView />))
  screen.getByRole('button', { name: 'Играть' }).focus()
  await click('button', 'Играть')
  expect(page.querySelector('.game-board')?.contains(document.activeElement)).toBe(true)
})

test('two players who both want a rematch meet in one', async () => {
  const page = await renderPage(withParts(<GamesView />))
  await goOnline('games.v2')
  const result = { winner: 1, draw: false, reason: 'Мат' } as const
  await show(match(['f2f3', 'e7e5', 'g2g4', 'd8h4'], { status: 'finished', result }))
  await act(async () => putMatch(match([], { id: 'again', status: 'waiting', seats: [{ user: 8 }] })))
  expect(page.textContent).toContain('Соперник зовёт на реванш')
  asked = []
  await click('button', 'Смотреть доску')
  await click('button', 'Реванш')
  expect(asked).toEqual([{ t: 'match.join', match: 'again' }])
})

test('the arrow keys lead through a game, but not while one types', async () => {
  const page = await renderPage(withParts(<GamesView />))
  await show(match(['e2e4', 'e7e5']))
  const panel = screen.getByRole('region', { name: 'Партия' })
  const press = (key: string) => act(async () => fireEvent.keyDown(panel, { key }))
  const shown = () => page.querySelector('.ply-chip')?.textContent
  await press('ArrowLeft')
  expect(shown()).toBe('Ход 1 из 2 · к текущей позиции')
  await press('Home')
  expect(shown()).toBe('Ход 0 из 2 · к текущей позиции')
  await press('End')
  expect(shown()).toBeUndefined()
  // On the board they lead from square to square, unless the mouse brought the focus there.
  const [square] = screen.getAllByRole('gridcell')
  const pressThere = () => act(async () => fireEvent.keyDown(square!, { key: 'ArrowLeft' }))
  await pressThere()
  expect(shown()).toBeUndefined()
  fireEvent.pointerDown(square!)
  await pressThere()
  expect(shown()).toBe('Ход 1 из 2 · к текущей позиции')
  await press('End')
  await press('ArrowLeft')
  await show(match(['d2d4'], { id: 'm2' }))
  expect(shown()).toBeUndefined()
  // The players have taken what they had taken by then.
  const taken = () => page.querySelectorAll('.captured svg').length
  await show(match(['e2e4', 'd7d5', 'e4d5'], { id: 'm3' }))
  expect(taken()).toBe(1)
  await press('ArrowLeft')
  expect(taken()).toBe(0)
})

test('two programs play each other before the eyes of the user, and the winner has a name', async () => {
  const cover = (hidden: boolean) =>
    act(async () => {
      Object.defineProperty(document, 'hidden', { value: hidden, configurable: true })
      document.dispatchEvent(new Event('visibilitychange'))
    })
  const page = await renderPage(withParts(<GamesView />))
  useGames.setState({ mode: 'aivai' })
  const gameAiMove = vi.fn(async () => {
    const moves = ['f2f3', 'e7e5', 'g2g4', 'd8h4']
    return { move: moves[useGames.getState().local!.log.length]!, source: 'ai' as const, say: 'Хм' }
  })
  fakeBridge({ gameAiMove })
  await cover(true)
  await act(async () => useGames.getState().start())
  expect(gameAiMove).not.toHaveBeenCalled()
  await cover(false)
  await vi.waitFor(() => expect(page.querySelector('.result-card h2')?.textContent).toBe('Победил Codex'))
  expect(page.querySelector('.game-over')?.textContent).toContain('Ещё раз')
  expect([...page.querySelectorAll('.player-name b')].map(({ textContent }) => textContent)).toEqual([
    'Codex',
    'Claude Code',
  ])
})

test('the other hand stays hidden, in past positions too', async () => {
  // The other one never gets to play a card, which everybody would see.
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] })
  onTestFinished(() => void vi.useRealTimers())
  const page = await renderPage(withParts(<GamesView />))
  const first = durak.init(1)
  const [own, other] = first.hands.map((hand) => hand.map(cardText))
  await act(async () => {
    useGames.getState().startFrom('durak', first)
    useGames.getState().localMove(durak.legalMoves(first, 0)[0]!)
  })
  const shown = () => [...page.querySelectorAll('.game-board button')].map((card) => card.getAttribute('aria-label'))
  expect(shown().filter((card) => other?.includes(card!))).toEqual([])
  await act(async () => fireEvent.keyDown(screen.getByRole('region', { name: 'Партия' }), { key: 'Home' }))
  expect(shown()).toEqual(expect.arrayContaining(own!))
  expect(shown().filter((card) => other?.includes(card!))).toEqual([])
})

test('who calls, who waits and who is there stand in the lobby', async () => {
  useCommunity.setState({
    presence: { 8: { status: 'busy', work: null }, 9: { status: 'online', work: { project: 'сайт' } } },
  })
  useGames.setState({ mode: 'people' })
  const page = await renderPage(withParts(<GamesView compact />))
  await goOnline('games.v2')
  await act(async () => {
    putMatch(match(['e2e4', 'e7e5'], { id: 'own', offer: { kind: 'takeback', by: 1 } }))
    putMatch(match([], { id: 'call', status: 'waiting', seats: [{ user: 8 }], tc: { base: 60, inc: 0 } }))
  })
  expect(page.textContent).toContain('@borisагент работаетПозвать🙂Йелткодер 9сайтПозвать')
  expect(page.textContent).toContain('Шахматы · 1 мин@borisПринять')
  expect(page.textContent).toContain('Шахматыпросят вернуть ход')
  // Begun in a window that is gone.
  await act(async () => putMatch(match([], { id: 'search', status: 'waiting', seats: [{ user: ME }] })))
  answer = ({ t }) => (t === 'match.resign' ? match([], { id: 'search', status: 'aborted' }) : [])
  await click('button', /Отменить поиск/)
  expect(asked).toContainEqual({ t: 'match.resign', match: 'search' })
  expect(page.textContent).not.toContain('Отменить поиск')
  await click('button', /просят вернуть ход/)
  expect(useGames.getState().remoteId).toBe('own')
  expect(page.querySelector('.match-bar')?.textContent).toBe('Шахматыс человекомНовая')
})
