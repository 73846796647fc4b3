export {
  hasOwnBar,
  isNative,
  kindOf,
  offeredKinds,
  PANE_KINDS,
  paneBody,
} from './kinds.ts'
