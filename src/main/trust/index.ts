export {
  isTrusted,
  projectOf,
  type TrustingProgram,
  trustFolder,
  type Untrusted,
  untrustedSettings,
} from './trust.ts'
