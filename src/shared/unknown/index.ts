export { isRecord, messageOf } from './unknown.ts'
