export { excludeFromGit, excludeServiceFiles, includeInGit } from './git-exclude.ts'
export { fsRead } from './read.ts'
export { fsSearch } from './search.ts'
export { createFiles } from './subsystem.ts'
