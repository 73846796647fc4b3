import { gamesV2, putChat, putMatch, rt, sendMessage, useCommunity } from '#pages/model/community'
import { messageOf } from '#shared/base'
import { matchOf, type OnlineMatch, type RtFrame } from '#shared/online/community'
import type { GameId } from '#shared/online/games'
import { TIME_CONTROLS } from '../time-controls.ts'
import type { GamesAccess } from './state.ts'

/** The main process lets out only the frames that it knows. */
const UNKNOWN_FRAME = 'Недопустимый запрос'

function reasonOf(error: unknown): string {
  const message = messageOf(error)
  return message.includes(UNKNOWN_FRAME) ? 'Это появится после обновления приложения' : message
}

async function askForMatch(frame: RtFrame): Promise<OnlineMatch> {
  const match = matchOf(await rt(frame))
  if (!match) throw new Error('Сервис не прислал партию. Попробуйте ещё раз.')
  putMatch(match)
  return match
}

/** Of a double click only the first one counts; the other would ask for the same once more. */
function single<Args extends unknown[], Answer>(work: (...args: Args) => Promise<Answer>) {
  let isBusy = false
  return async (...args: Args): Promise<Answer | undefined> => {
    if (isBusy) return undefined
    isBusy = true
    try {
      return await work(...args)
    } finally {
      isBusy = false
    }
  }
}

/** Matches against people. They live on the community service: whatever changes one comes back as the whole match. */
export function createOnlinePlay({ get, set }: GamesAccess) {
  async function attempt(action: () => Promise<unknown>) {
    try {
      await action()
    } catch (error) {
      set({ error: reasonOf(error) })
    }
  }

  const openRemote = (id: string) => set({ remoteId: id, local: null, error: '', tab: 'play' })

  /** The match that waits for anybody who wants to play. */
  let searchId: string | undefined

  const makeMatch = single(async (frame: RtFrame) => {
    const before = get()
    const { id, status } = await askForMatch(frame)
    const { local, remoteId } = get()
    // A match that still waits for somebody does not push aside a game that was begun meanwhile.
    const isFree = remoteId === before.remoteId && local?.id === before.local?.id
    if (isFree || status !== 'waiting') openRemote(id)
    return id
  })

  function clocks() {
    const { tc } = TIME_CONTROLS[get().tc] ?? {}
    return gamesV2() && tc && tc.base > 0 ? { tc } : {}
  }

  /** Asks something of the open match. */
  async function ask(t: string, fields?: object) {
    const match = get().remoteId
    if (!match) return
    // An answer without a match is fine: the change is pushed then.
    const changed = matchOf(await rt({ t, match, ...fields }))
    if (changed) putMatch(changed)
  }

  /** The user plays something else now: whoever joined the match would sit alone at the board. */
  function leave(id: string) {
    if (id !== searchId || useCommunity.getState().matches[id]?.status !== 'waiting') return
    rt({ t: 'match.resign', match: id }).catch((error) => console.warn('[games] поиск соперника не отменён:', error))
  }

  return {
    openRemote,
    leave,
    /** Looks for anybody who wants to play the chosen game. */
    quick: () =>
      attempt(async () => {
        const id = await makeMatch({ t: 'match.quick', game: get().game, ...clocks() })
        if (!id) return
        searchId = id
        if (get().remoteId !== id) leave(id)
      }),
    invite: (user: number, game: GameId = get().game) =>
      attempt(async () => {
        const matchId = await makeMatch({ t: 'match.create', game, opponent: user, rated: true, ...clocks() })
        if (!matchId) return
        const chat = putChat(await rt({ t: 'dm.open', user }))
        if (!chat) throw new Error('Приглашение не отправлено: чат с игроком не открылся.')
        const from = useCommunity.getState().me?.id ?? 0
        await sendMessage(chat.id, '', { card: { kind: 'game', game: { matchId, game, from, mode: 'pvp' } } })
      }),
    join: (id: string) => attempt(async () => openRemote((await askForMatch({ t: 'match.join', match: id })).id)),
    remoteMove: single((move: string) => attempt(() => ask('match.move', { move }))),
    /** Gives the match up, or ends the search for an opponent. */
    resign: () => attempt(() => ask('match.resign')),
    /** Ends a search or an invitation of the user that stands on no board. */
    cancel: (id: string) => attempt(() => askForMatch({ t: 'match.resign', match: id })),
    offerDraw: () => attempt(() => ask('match.offer', { kind: 'draw' })),
    takeback: () => attempt(() => ask('match.offer', { kind: 'takeback' })),
    answer: single((accept: boolean) =>
      attempt(async () => {
        const { kind } = useCommunity.getState().matches[get().remoteId ?? '']?.offer ?? {}
        if (kind) await ask('match.answer', { kind, accept })
      }),
    ),
    abort: () => attempt(() => ask('match.abort')),
    /** Tells the service that a clock has run out; it judges by its own. */
    flag: () => ask('match.flag').catch(() => {}),
  }
}
