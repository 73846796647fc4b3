export { type BegunTexts, createBegunTexts } from './begun-texts.ts'
export type { WaitOptions } from './start.ts'
export type { SubmitOptions } from './submission.ts'
export { createPaneHands, type PaneHands } from './subsystem.ts'
