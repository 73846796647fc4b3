export { type AppTools, createAppTools } from './subsystem.ts'
export { APP_TOOLS } from './tools.ts'
