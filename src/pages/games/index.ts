export { SPEED_LABEL, type Speed, speedOf, TIME_CONTROLS, type TimeControl, tcLabel } from './time-controls.ts'
