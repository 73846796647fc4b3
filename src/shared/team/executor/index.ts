export * from './commands.ts'
export { Frames, frameOf, MAX_FRAME } from './frames.ts'
export * from './operations.ts'
export type * from './runtime.ts'
