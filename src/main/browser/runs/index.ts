export { type BrowserRuns, createBrowserRuns } from './subsystem.ts'
