export { hasOwnBar, isNative, kindOf, PANE_KINDS } from './kinds.ts'
