import { useCallback } from 'react'
import { useLoad } from '#pages/kit/ui'
import { displayName, rt } from '#pages/model/community'
import { type ArenaEntry, arenaEntryOf, each } from '#shared/online/community'
import './arena.css'

const MEDALS = ['🥇', '🥈', '🥉']

/**
 * The leader board of a game, or of one of its ratings. The last one stays while the next is on its way.
 */
export function useArena(wanted: boolean, game: string, key?: string) {
  const ask = useCallback(async () => {
    if (!wanted) return undefined
    const answer = await rt({ t: 'arena', game, ...(key && { key }) })
    return each(arenaEntryOf, answer)
  }, [wanted, game, key])
  return useLoad(ask)
}

export const ArenaRows = ({ entries }: { entries: readonly ArenaEntry[] }) => (
  <ol className="arena-rows">
    {entries.map(({ user, nick, avatar, elo }, place) => (
      <li key={user}>
        <span>{MEDALS[place] ?? place + 1}</span>
        <span>{[avatar, displayName({ id: user, nick })].filter(Boolean).join(' ')}</span>
        <span>{elo}</span>
      </li>
    ))}
  </ol>
)
