export * from './failures.ts'
export * from './names.ts'
export * from './prices.ts'
export type * from './records.ts'
