export { findKeys, isHarmless, isSecretFile } from './files.ts'
export { findSecrets, maskText, mergeMatches, type SecretMatch } from './masking.ts'
export { SECRET_PATTERNS } from './patterns.ts'
export { findPaths, scrubPaths, scrubWorkCard, type WorkCard } from './scrubbing.ts'
