export type * from './extensions.ts'
export type * from './prompts.ts'
