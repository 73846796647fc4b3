import type { Terminal } from '@xterm/xterm'
import type { PageScale } from '#shared/window/shell'
import { browserServiceOf } from '../support/widget-inside.ts'

let current: PageScale = { on: false, scale: 1, dsf: 0 }
/** Functions that check the scale, one for each terminal. */
const recheck = new Set<() => void>()

/**
 * Device pixels for each pixel of a terminal. The page of a small window is drawn smaller as a whole; terminals keep
 * their grid by measuring as if it were not.
 */
export const terminalDpr = (): number => (current.on && current.dsf > 0 ? current.dsf : devicePixelRatio)

export function applyInfo(info: Partial<PageScale> | null | undefined): void {
  if (typeof info?.scale !== 'number') return
  const before = current
  current = { on: !!info.on, scale: info.scale || 1, dsf: info.dsf || 0 }
  if (current.on !== before.on || current.dsf !== before.dsf) for (const check of recheck) check()
  // Every layout measures again.
  if (current.scale !== before.scale) requestAnimationFrame(() => dispatchEvent(new Event('resize')))
}

// Terminals are made before any question could be answered.
applyInfo(yelto.uiScaleInitial)

/** Follows the window's scale; the returned function ends that. */
export function initUiScale(): () => void {
  // Without an answer the value of the start holds until the next change.
  yelto.uiScale().then(applyInfo, () => {})
  return yelto.onUiScale(applyInfo)
}

/** Makes the widget draw at the ratio of `terminalDpr`; the returned function gives it back the page's. */
export function pinTerminalDpr(term: Terminal): () => void {
  const service = browserServiceOf(term)
  if (!service || !Reflect.defineProperty(service, 'dpr', { configurable: true, get: terminalDpr })) return () => {}
  const check = (): void => service._onDprChange.fire(terminalDpr())
  recheck.add(check)
  if (terminalDpr() !== devicePixelRatio) check()
  return () => {
    recheck.delete(check)
    Reflect.deleteProperty(service, 'dpr')
  }
}
