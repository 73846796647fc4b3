import { objectOrEmpty } from '#shared/base'
import { lineOf, matchOf, type OnlineMatch } from '#shared/online/community'
import { ensureProfiles } from './people.ts'
import { type FrameHandlers, useCommunity } from './state.ts'

/** The service knows clocks, offers and ratings. */
export const gamesV2 = (): boolean => useCommunity.getState().caps.includes('games.v2')

export function putMatch(match: OnlineMatch): void {
  const known = useCommunity.getState().matches[match.id]
  // The answer to the user's move may arrive after the opponent's next one.
  if (known?.updatedAt && match.updatedAt && match.updatedAt < known.updatedAt) return
  useCommunity.setState(({ matches, matchAt }) => ({
    matches: { ...matches, [match.id]: match },
    matchAt: { ...matchAt, [match.id]: Date.now() },
  }))
  ensureProfiles(match.seats.map(({ user }) => user))
}

export const matchFrames: FrameHandlers = {
  match({ match: given, say, note }) {
    const match = matchOf(given)
    if (!match) return
    putMatch(match)
    const at = Date.now()
    const said = lineOf(objectOrEmpty(say).text)
    if (said) useCommunity.setState(({ says }) => ({ says: { ...says, [match.id]: { text: said, at } } }))
    if (!note) return
    useCommunity.setState(({ matchNotes }) => ({
      matchNotes: { ...matchNotes, [match.id]: { text: lineOf(note), at } },
    }))
  },
}
