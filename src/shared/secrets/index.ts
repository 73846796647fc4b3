export { findSecrets, maskText, mergeMatches, type SecretMatch } from './masking.ts'
export { luhn, SECRET_PATTERNS } from './patterns.ts'
export { scrubPaths, scrubWorkCard, type WorkCard } from './scrubbing.ts'
