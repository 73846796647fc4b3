import { useLayoutEffect, useRef, useState } from 'react'

const JOINER = '\u200D'
/** A smaller emoji can't be told from a speck. */
const MIN_SCALE = 0.45

/** An emoji in the small slot of a workspace's row: cut to its first part or shrunk when it is too wide. */
export function WsEmoji({ emoji }: { emoji: string }) {
  const text = useRef<HTMLSpanElement>(null)
  const [shown, setShown] = useState({ of: emoji, text: emoji })
  if (shown.of !== emoji) setShown({ of: emoji, text: emoji })

  useLayoutEffect(() => {
    const element = text.current
    const slot = element?.parentElement
    if (!element || !slot) return
    element.style.transform = ''
    const place = slot.getBoundingClientRect()
    const natural = element.getBoundingClientRect()
    const room = slot.clientWidth
    if (room <= 0 || natural.width <= room + 0.5) return
    const joiner = shown.text.indexOf(JOINER)
    if (joiner > 0) {
      // The system's font draws the parts side by side.
      setShown({ of: shown.of, text: shown.text.slice(0, joiner) })
      return
    }
    const scale = Math.max(MIN_SCALE, room / natural.width)
    const shift = place.left + (room - natural.width * scale) / 2 - natural.left
    element.style.transform = `translateX(${shift}px) scale(${scale})`
  }, [shown])

  return (
    <span className="ws-emoji" aria-hidden>
      <span ref={text}>{shown.text}</span>
    </span>
  )
}
