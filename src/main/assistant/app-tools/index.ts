export { type AppTools, createAppTools } from './subsystem.ts'
export { shownKeys } from './tools/panes.ts'
export { APP_TOOLS } from './tools.ts'
