export { type FsEntry, fsMkdir, fsTree } from './folders.ts'
