export { noteMotionAbove } from './pane/flood-frames.ts'
export {
  attachments,
  respawners,
  respawnPane,
  selectFocusedTerminalInput,
  wakeSleepingPane,
} from './pane/registries.ts'
export { restartPane } from './pane/restarts.ts'
export { begunText, keepBegunTexts, keepDraft, unsentLine, unsentText } from './pane/sleep.ts'
export { typeIntoPane } from './pane/type-into-pane.ts'
export type { BubbleRule } from './pool/bubble.ts'
export { TerminalPool } from './pool/terminal-pool.tsx'
export { TerminalSlot } from './pool/terminal-slot.tsx'
