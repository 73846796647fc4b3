export { runMain } from './run.ts'
