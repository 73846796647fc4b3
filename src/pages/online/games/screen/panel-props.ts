import { useCommunity } from '#pages/model/community'
import type { OnlineMatch } from '#shared/online/community'
import { type ChessState, isGameId, toFen } from '#shared/online/games'
import { openingName, pgn } from '../notation/index.ts'
import { type GamePanelProps, ICONS, resultCode } from '../panel/index.ts'
import { DRAWABLE, type LocalGame, UNDOABLE, useGames } from '../play/index.ts'
import { firstSeat } from '../review/line-of.ts'
import type { Around } from './around.ts'
import { hasMoved, type LiveGame, outcomeOf } from './live-game.ts'
import { outcomeTitle } from './words.ts'

type Panel = Pick<GamePanelProps, 'actions' | 'offer' | 'note' | 'over' | 'copy'>
type Action = NonNullable<GamePanelProps['actions']>[number]

const NOTE_MS = 10_000
const HELPED = 'С подсказкой или возвратом хода — партия без рейтинга'
const TONE = { win: 'win', lose: 'loss', draw: 'draw', end: 'none' } as const

const store = () => useGames.getState()

const resign: Action = {
  id: 'resign',
  label: 'Сдаться',
  icon: ICONS.resign,
  danger: true,
  confirm: 'Точно сдаться?',
  onClick: () => store().resign(),
}
const stop = (id: string, label: string): Action => ({ id, label, icon: ICONS.stop, onClick: () => store().resign() })
const undo = (title: string, disabled: boolean): Action => ({
  id: 'undo',
  label: 'Вернуть ход',
  icon: ICONS.undo,
  title,
  disabled,
  onClick: () => store().takeback(),
})
const draw = (disabled: boolean): Action => ({
  id: 'draw',
  label: 'Ничья',
  icon: ICONS.draw,
  title: 'Предложить ничью',
  disabled,
  onClick: () => store().offerDraw(),
})

function localActions(live: LiveGame, { game, sides, thinking }: LocalGame): Action[] {
  if (sides.every(({ kind }) => kind !== 'me')) return [stop('stop', 'Остановить')]
  const actions: Action[] = []
  if (UNDOABLE.has(game)) actions.push(undo('Вернуть свой последний ход (партия будет без рейтинга)', !hasMoved(live)))
  if (DRAWABLE.has(game)) actions.push(draw(thinking))
  if (game === 'chess' && sides.some(({ kind }) => kind === 'bot')) {
    actions.push({
      id: 'hint',
      label: 'Подсказка',
      icon: ICONS.hint,
      title: 'Показать сильный ход (партия будет без рейтинга)',
      disabled: !live.myTurn,
      onClick: () => void store().hint(),
    })
  }
  return [...actions, resign]
}

function localPanel(live: LiveGame, local: LocalGame, { records }: Around): Panel {
  const { note, hints, takebacks, startedAt } = local
  const elo = records.find(({ id }) => id === `l:${startedAt}`)?.elo
  const watched = local.sides.every(({ kind }) => kind !== 'me')
  return {
    actions: localActions(live, local),
    note: note ?? (hints + takebacks > 0 ? HELPED : undefined),
    over: live.result
      ? {
          title: outcomeTitle(live),
          reason: live.result.reason,
          tone: TONE[outcomeOf(live)!],
          ...(elo && { elo: elo.after, delta: elo.after - elo.before }),
          buttons: [
            { label: watched ? 'Ещё раз' : 'Реванш', onClick: () => store().rematch(), primary: true },
            { label: 'Новая партия', onClick: () => store().start() },
          ],
        }
      : undefined,
  }
}

function onlineActions(live: LiveGame, match: OnlineMatch, { v2 }: Around): Action[] {
  const { status, game, offer, moves } = match
  if (status === 'waiting') return [stop('cancel', 'Отменить поиск')]
  if (status !== 'playing') return []
  const actions: Action[] = []
  if (v2 && UNDOABLE.has(game)) {
    actions.push(undo('Попросить соперника вернуть ваш ход', !!offer || !hasMoved(live)))
  }
  if (v2 && DRAWABLE.has(game)) actions.push(draw(!!offer || moves === 0))
  if (!v2 || moves >= 2) return [...actions, resign]
  actions.push({
    id: 'abort',
    label: 'Отменить партию',
    icon: ICONS.stop,
    title: 'Пока не сделано по ходу с каждой стороны, партию можно отменить без рейтинга',
    onClick: () => void store().abort(),
  })
  return actions
}

function offerOf({ seat }: LiveGame, { status, offer }: OnlineMatch): Panel['offer'] {
  if (!offer || status !== 'playing') return undefined
  const isDraw = offer.kind === 'draw'
  if (offer.by === seat) {
    return { text: isDraw ? 'Вы предложили ничью — ждём ответа' : 'Вы попросили вернуть ход — ждём ответа' }
  }
  return {
    text: isDraw ? 'Соперник предлагает ничью' : 'Соперник просит вернуть ход',
    acceptLabel: isDraw ? 'Согласиться' : 'Разрешить',
    declineLabel: 'Отказать',
    onAccept: () => void store().answer(true),
    onDecline: () => void store().answer(false),
  }
}

/** Looks for anybody to play the same game with. */
function searchAgain({ game }: OnlineMatch) {
  if (!isGameId(game)) return
  store().set({ game })
  void store().quick()
}

/** The opponent of a finished match waits for the user with another one. */
const revenge = ({ match, seat }: LiveGame, matches: Around['matches']) =>
  Object.values(matches).find(
    ({ status, game, seats }) =>
      status === 'waiting' &&
      game === match?.game &&
      seats.length === 1 &&
      seats[0]!.user === match.seats[1 - seat]?.user,
  )

/** After a finished game: the same opponent, or whoever comes when there was none. */
export function playAgain(live: LiveGame) {
  const { local, match, seat } = live
  if (local) return store().rematch()
  const opponent = match?.seats[1 - seat]?.user
  if (!match || !isGameId(match.game)) return
  if (!opponent) return searchAgain(match)
  store().set({ game: match.game })
  // Two who call each other would wait for ever.
  const waiting = revenge(live, useCommunity.getState().matches)
  void (waiting ? store().join(waiting.id) : store().invite(opponent, match.game))
}

function overOf(live: LiveGame, match: OnlineMatch): Panel['over'] {
  const { seat, result } = live
  const search = () => searchAgain(match)
  if (match.status === 'aborted') {
    const buttons = [{ label: 'Найти соперника', onClick: search, primary: true }]
    return { title: 'Партия отменена', reason: 'Без рейтинга', tone: 'none', buttons }
  }
  if (!result) return undefined
  const delta = match.delta?.[seat]
  const elo = match.elo?.[seat]
  return {
    title: outcomeTitle(live),
    reason: result.reason,
    tone: TONE[outcomeOf(live)!],
    delta,
    elo: delta === undefined || elo === undefined ? undefined : elo + delta,
    buttons: [
      {
        label: match.seats[1 - seat]?.user ? 'Реванш' : 'Ещё партия',
        onClick: () => playAgain(live),
        primary: true,
      },
      { label: 'Новый соперник', onClick: search },
    ],
  }
}

function onlinePanel(live: LiveGame, match: OnlineMatch, around: Around): Panel {
  const said = around.matchNotes[match.id]
  const note = said && Date.now() - said.at < NOTE_MS ? said.text : undefined
  return {
    actions: onlineActions(live, match, around),
    offer: offerOf(live, match),
    note: live.result && revenge(live, around.matches) ? 'Соперник зовёт на реванш' : note,
    over: overOf(live, match),
  }
}

function copyOf({ line, result, match, view, local }: LiveGame, ply: number, names: readonly string[]): Panel['copy'] {
  if (!line?.san) return undefined
  const { san, states } = line
  const { tc } = match ?? {}
  return [
    {
      label: 'Копировать PGN',
      text: () =>
        pgn(san, {
          white: names[0]!,
          black: names[1]!,
          result: resultCode(result),
          timeControl: tc?.base ? `${tc.base}+${tc.inc}` : undefined,
          termination: result?.reason,
          fen: local?.start && toFen(local.start as ChessState),
        }),
    },
    { label: 'Копировать FEN', text: () => toFen((states[ply] ?? view) as ChessState) },
  ]
}

/** What the panel beside the board says and offers; `ply` is the position shown, `names` those of both seats. */
export function panelOf(live: LiveGame, ply: number, names: readonly string[], around: Around) {
  const { game, moves, line, local, match } = live
  return {
    game,
    moves,
    first: local && firstSeat(local),
    ply,
    san: line?.san,
    opening: line?.san && !local?.start ? openingName(line.san) : undefined,
    copy: copyOf(live, ply, names),
    ...(local ? localPanel(live, local, around) : onlinePanel(live, match!, around)),
  }
}
