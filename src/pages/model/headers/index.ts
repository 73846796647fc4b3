export { Gauges } from './gauges.tsx'
export { ScreenActions, ScreenActionsSlot } from './screen-actions.tsx'
