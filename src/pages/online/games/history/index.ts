export { allRecords, statsOf } from './lists.ts'
export { BOT_ELO, eloDelta, type LocalRating, START_ELO } from './rating.ts'
export { type GameRecord, localRecord, matchRecord } from './records.ts'
export { useGameHistory } from './store.ts'
