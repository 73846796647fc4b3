export {
  findKeys,
  isForLogin,
  isHarmless,
  isOwnKey,
  isSecretFile,
  namesServers,
  originalOf,
  passwordsIn,
} from './files.ts'
export {
  findAllSecrets,
  findKnownForms,
  findLogins,
  findSecrets,
  maskSecrets,
  maskText,
  matchesOf,
  mergeMatches,
  type SecretMatch,
} from './masking.ts'
export { namesSecret } from './names.ts'
export { findPasswords } from './passwords.ts'
export { SECRET_PATTERNS } from './patterns.ts'
export { findPaths, scrubPaths, scrubWorkCard, type WorkCard } from './scrubbing.ts'
export { passwordsOfServers } from './servers.ts'
