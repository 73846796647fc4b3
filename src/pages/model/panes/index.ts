export {
  hasOwnBar,
  isNative,
  kindOf,
  offeredKinds,
  PANE_KINDS,
  type PaneKind,
  paneBody,
} from './kinds.ts'
