export * from './forms.ts'
export type * from './result.ts'
