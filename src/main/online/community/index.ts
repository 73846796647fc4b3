export { createCommunity } from './subsystem.ts'
