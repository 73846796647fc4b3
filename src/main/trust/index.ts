export { isTrusted, type TrustingProgram, trustFolder, type Untrusted, untrustedSettings } from './trust.ts'
