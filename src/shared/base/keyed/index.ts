export { without } from './keyed.ts'
