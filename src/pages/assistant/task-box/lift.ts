import { reduceMotion } from '#pages/kit/ui'
import { cut } from '#shared/base'

const TEXT_MAX = 140
/** The point of the copy that moves: near its first letters. */
const GRIP = { x: 16, y: 10 }

/** A copy of the text rises from the input into the agent's orb. */
export function liftText(from: Element | null, to: Element | null, text: string): void {
  if (!from || !to || typeof to.animate !== 'function' || reduceMotion()) return
  const [start, end] = [from.getBoundingClientRect(), to.getBoundingClientRect()]
  if (start.width < 8 || end.width < 1) return
  const copy = document.createElement('div')
  copy.className = 'ws-task-lift'
  copy.ariaHidden = 'true'
  copy.textContent = cut(text, TEXT_MAX)
  Object.assign(copy.style, {
    left: `${start.left}px`,
    top: `${start.top}px`,
    width: `${Math.min(640, start.width)}px`,
  })
  document.body.append(copy)
  const x = end.left + end.width / 2 - start.left - GRIP.x
  const y = end.top + end.height / 2 - start.top - GRIP.y
  const flight = copy.animate(
    [
      { transform: 'none', opacity: 1 },
      { transform: `translate(${0.3 * x}px, ${0.3 * y - 22}px) scale(0.82)`, opacity: 0.95, offset: 0.4 },
      { transform: `translate(${x}px, ${y}px) scale(0.06)`, opacity: 0, filter: 'blur(1.5px)' },
    ],
    { duration: 620, easing: 'cubic-bezier(.45,0,.2,1)' },
  )
  flight.onfinish = flight.oncancel = () => copy.remove()
  to.animate([{ transform: 'none' }, { transform: 'scale(1.55)', offset: 0.85 }, { transform: 'none' }], {
    duration: 760,
    easing: 'ease-out',
  })
}
