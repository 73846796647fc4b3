export { type DiffHunk, type DiffLine, parseUnifiedDiff } from './unified-diff.ts'
