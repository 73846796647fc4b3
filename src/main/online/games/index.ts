export { createGames } from './subsystem.ts'
