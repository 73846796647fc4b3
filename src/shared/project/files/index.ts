export { type FsReadResult, type FsWriteResult, fileText, fileVersion } from './contents.ts'
export type * from './entries.ts'
export { type FsSearchHit, type FsSearchResult, SEARCH_DEFAULT_LIMIT } from './search.ts'
