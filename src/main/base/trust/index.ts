export { checkoutOf, placeOf } from './place.ts'
export {
  answeredTop,
  foldersOfAnswer,
  foldersOfCheckout,
  hasNoSettings,
  isTrusted,
  mayStartPrograms,
  opencodeInstructions,
  type TrustingProgram,
  trustFolder,
  trustWhenEmpty,
  type Untrusted,
  untrustedSettings,
  versionsAndNotes,
} from './trust.ts'
