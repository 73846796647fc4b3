export { createNotices, type Notices } from './subsystem.ts'
