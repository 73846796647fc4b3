export { CommunityError } from './error.ts'
export * from './normalise.ts'
export type * from './records.ts'
export type * from './requests.ts'
