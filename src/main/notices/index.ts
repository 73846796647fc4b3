export { createNotices } from './subsystem.ts'
