/** What the panes' copies say reaches a page only after this. */
export { startParallelSync } from './copies/store.ts'
