export { checkoutOf } from './place.ts'
export {
  answeredTop,
  foldersOfAnswer,
  isTrusted,
  mayStartPrograms,
  opencodeInstructions,
  type TrustingProgram,
  trustFolder,
  trustWhenEmpty,
  type Untrusted,
  untrustedSettings,
} from './trust.ts'
