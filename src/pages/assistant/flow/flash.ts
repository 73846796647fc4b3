import { reduceMotion } from '#pages/kit/ui'
import type { FlowPacket } from './packets.ts'

const GLOWS = {
  spawn: { spread: '36px 4px', peak: 0.4, duration: 1200, easing: 'cubic-bezier(0.2, 0.7, 0.2, 1)' },
  prompt: { spread: '28px 2px', peak: 0.3, duration: 1000, easing: 'ease-out' },
}

/** The pane lights up once, in a layer of its own: what it shows is not drawn again. */
export function flashPane(pane: HTMLElement, kind: FlowPacket['kind']): void {
  if (typeof pane.animate !== 'function') return
  const { spread, peak, duration, easing } = GLOWS[kind]
  const glow = document.createElement('div')
  glow.className = 'yelt-flash'
  glow.ariaHidden = 'true'
  glow.style.boxShadow = `inset 0 0 0 2px var(--yelt), inset 0 0 ${spread} color-mix(in srgb, var(--yelt) 38%, transparent)`
  pane.append(glow)
  const flash = glow.animate([{ opacity: 0 }, { opacity: 1, offset: peak }, { opacity: 0 }], {
    duration: reduceMotion() ? 1 : duration,
    easing,
  })
  flash.onfinish = flash.oncancel = () => glow.remove()
}
