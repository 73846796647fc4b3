export * from './names.ts'
export type * from './records.ts'
