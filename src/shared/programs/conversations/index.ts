export * from './handoff.ts'
export * from './links.ts'
export * from './list.ts'
