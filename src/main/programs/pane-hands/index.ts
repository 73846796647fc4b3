export { type BegunTexts, createBegunTexts } from './begun-texts.ts'
export { createPaneHands, type PaneHands, type SubmitOptions, type WaitOptions } from './subsystem.ts'
