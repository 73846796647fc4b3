export { assertPlainPath, isInside, resolveInsideAny } from './guards.ts'
export { fsRead } from './read.ts'
export { fsSearch } from './search.ts'
export { createFiles } from './subsystem.ts'
