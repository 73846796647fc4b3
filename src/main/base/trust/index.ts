export { checkoutOf } from './place.ts'
export {
  answeredTop,
  foldersOfAnswer,
  isTrusted,
  type TrustingProgram,
  trustFolder,
  type Untrusted,
  untrustedSettings,
} from './trust.ts'
