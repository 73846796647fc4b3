export type { BuildSpawnSpec, SpawnExtras, SpawnOptions } from './backend.ts'
export { appendTermDebug } from './debug-log.ts'
export type { Launch, LaunchStage, Refusal } from './launch.ts'
export { createTerminals, type Terminals } from './subsystem.ts'
