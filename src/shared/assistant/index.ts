export * from './global.ts'
export * from './plan.ts'
export { promptPreview } from './prompt-preview.ts'
export type * from './workspace.ts'
