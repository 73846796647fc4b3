import type { GameOutcome, GameRecord } from './game-record.ts'

/** The moves of an online match may have come only with the service's own record of it. */
function joined(local: GameRecord, remote: GameRecord | undefined): GameRecord {
  if (local.moves.length > 0 || !remote?.moves.length) return local
  return { ...local, moves: remote.moves, elo: local.elo ?? remote.elo }
}

/** Everything to show, newest first. */
export function allRecords({ records, remote }: Record<'records' | 'remote', readonly GameRecord[]>): GameRecord[] {
  const byId = new Map(remote.map((record) => [record.id, record]))
  for (const record of records) byId.set(record.id, joined(record, byId.get(record.id)))
  return [...byId.values()].sort((one, other) => other.at - one.at)
}

export interface GameStats {
  games: number
  wins: number
  losses: number
  draws: number
  /** The outcome of the last games, and how many in a row had it. */
  streakKind: GameOutcome
  streak: number
}

/** Of records from the newest on. Games without an outcome for the user don't count. */
export function statsOf(records: readonly GameRecord[]): GameStats {
  const outcomes = records.map(({ outcome }) => outcome).filter((outcome) => outcome !== 'none')
  const count = (wanted: GameOutcome) => outcomes.filter((outcome) => outcome === wanted).length
  const streakKind: GameOutcome = outcomes[0] ?? 'none'
  const other = outcomes.findIndex((outcome) => outcome !== streakKind)
  const streak = other < 0 ? outcomes.length : other
  const counts = { wins: count('win'), losses: count('loss'), draws: count('draw') }
  return { games: outcomes.length, ...counts, streakKind, streak }
}
