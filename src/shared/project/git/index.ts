export type * from './changes.ts'
export type * from './parallel.ts'
export type * from './review.ts'
export * from './worktrees.ts'
