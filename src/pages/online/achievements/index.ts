export { openAchievements, useStatsStore } from './store.ts'
