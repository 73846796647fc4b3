export { support } from '../pane-support.ts'
export type * from './types.ts'
