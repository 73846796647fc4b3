export { originOf } from './pane-copy.ts'
export { type Copies, createCopies } from './subsystem.ts'
