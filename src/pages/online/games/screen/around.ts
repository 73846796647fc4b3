import { useShallow } from 'zustand/react/shallow'
import { useCommunity } from '#pages/model/community'
import { useGameHistory } from '../history/index.ts'

/** What the screen tells about a game beyond the game itself. */
export function useAround() {
  const { ratings, records } = useGameHistory()
  const community = useCommunity(
    useShallow(({ status, caps, me, profiles, matches, matchAt, matchNotes, says }) => {
      const online = status.state === 'online'
      // A service with "games.v2" knows clocks, offers and ratings.
      return { online, v2: online && caps.includes('games.v2'), me, profiles, matches, matchAt, matchNotes, says }
    }),
  )
  return { ratings, records, ...community }
}

export type Around = ReturnType<typeof useAround>
