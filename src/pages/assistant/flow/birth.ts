import { reduceMotion } from '#pages/kit/ui'

const FADE_MS = 420
/** Enough to show where the pane will be. */
const UNBORN_OPACITY = 0.14

/** A pane that the own agent creates stays faint for `holdMs`, while its packet flies, and then fades in. */
export function birthPane(pane: Element, holdMs: number): void {
  if (typeof pane.animate !== 'function' || reduceMotion()) return
  const duration = holdMs + FADE_MS
  pane.animate([{ opacity: UNBORN_OPACITY }, { opacity: UNBORN_OPACITY, offset: holdMs / duration }, { opacity: 1 }], {
    duration,
    easing: 'ease-out',
  })
}
