import { create } from 'zustand'
import { drive } from './drive.ts'
import { onGameElsewhere } from './last-game.ts'
import { createLocalPlay } from './local-play.ts'
import { createOnlinePlay } from './online-play.ts'
import { FIRST_STATE, type GamesSetup, type GamesState } from './state.ts'
import { followLocalGame } from './watch-local.ts'

type LocalPlay = ReturnType<typeof createLocalPlay>
type OnlinePlay = ReturnType<typeof createOnlinePlay>

interface Games extends GamesState, Omit<LocalPlay, Both>, Omit<OnlinePlay, Both>, Record<Both, () => void> {
  set(changed: Partial<GamesSetup>): void
}

/** What means the game on the board, wherever it is played. */
type Both = 'resign' | 'offerDraw' | 'takeback'

export const useGames = create<Games>((set, get) => {
  const local = createLocalPlay({ get, set })
  const online = createOnlinePlay({ get, set })
  const either = (action: Both) => () => void (get().remoteId ? online : local)[action]()
  return {
    ...FIRST_STATE,
    set,
    ...local,
    ...online,
    resign: either('resign'),
    offerDraw: either('offerDraw'),
    takeback: either('takeback'),
  }
})

useGames.subscribe(followLocalGame)
onGameElsewhere((local) => {
  if (useGames.getState().local?.id === local.id) useGames.setState({ local })
})
useGames.subscribe(({ local, views }) => {
  if (!local?.unwatched || views === 0) return
  // Later: other windows don't hear of what is set while a game is taken over from them.
  queueMicrotask(() => drive({ get: useGames.getState, set: useGames.setState }))
})
useGames.subscribe(({ remoteId, leave }, { remoteId: before }) => {
  if (before && remoteId !== before) leave(before)
})
