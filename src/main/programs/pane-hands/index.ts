export { createPaneHands, type PaneHands, type SubmitOptions } from './subsystem.ts'
