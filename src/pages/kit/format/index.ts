export { baseName, relativeFolder } from './folders.ts'
export { fmtCount, fmtUsd, panesCounted, tokensCounted, tokensWord } from './numbers.ts'
export { dateGroup, fmtAge, fmtSince, localFormat, relTime } from './times.ts'
