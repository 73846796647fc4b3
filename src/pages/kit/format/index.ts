export { baseName, relativeFolder } from './folders.ts'
export { fmtSince } from './times.ts'
