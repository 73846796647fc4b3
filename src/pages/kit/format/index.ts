export { baseName, relativeFolder } from './folders.ts'
export { fmtTokens, panesCounted, plural } from './numbers.ts'
export { dateGroup, fmtAge, fmtSince, relTime } from './times.ts'
