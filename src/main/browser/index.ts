export { createBrowser } from './subsystem.ts'
