import { type KeyboardEvent, useEffect, useEffectEvent, useLayoutEffect, useRef, useState } from 'react'
import { Icon } from '#pages/kit/icons'
import { Button, IconButton, reduceMotion, TextArea } from '#pages/kit/ui'
import { useTypedText } from '#pages/model/chats'
import type { EngineCard } from '#pages/model/programs'
import './launch-ask.css'

/** The box that takes an engine's first task. */
export interface Ask {
  engine: EngineCard
  /** The engine's card, which the box unfolds from. */
  cell: HTMLElement
  /** Of the card within the grid. */
  top: number
  closing: boolean
}

interface LaunchAskProps {
  ask: Ask
  onClose(): void
  /** Folded up again. */
  onClosed(): void
  onSubmit(text: string): void
}

/** Wide enough to show the whole shadow. */
const OPEN_CLIP = 'inset(-80px -80px -80px -80px round 94px)'
const CARD_CORNER = 10
const OPENING = { duration: 320, easing: 'cubic-bezier(.2,.8,.2,1)' }
const CLOSING = { duration: 240, easing: 'cubic-bezier(.4,0,.2,1)', fill: 'forwards' } as const

/** The part of the box that the card takes up; nothing when there is no way to animate from it. */
function cardClip(box: HTMLElement, cell: HTMLElement): string | undefined {
  const still = reduceMotion() || typeof box.animate !== 'function'
  const from = cell.getBoundingClientRect()
  if (still || from.width === 0) return undefined
  const to = box.getBoundingClientRect()
  const insets = [from.top - to.top, to.right - from.right, to.bottom - from.bottom, from.left - to.left]
  return `inset(${insets.map((side) => `${Math.max(0, Math.round(side))}px`).join(' ')} round ${CARD_CORNER}px)`
}

export function LaunchAsk({ ask: { engine, cell, top, closing }, onClose, onClosed, onSubmit }: LaunchAskProps) {
  const { id, label, glyph, color } = engine
  const box = useRef<HTMLDivElement>(null)
  const content = useRef<HTMLDivElement>(null)
  const field = useRef<HTMLTextAreaElement>(null)
  const [text, setText] = useTypedText(`launch:${id}`)
  const [opener] = useState(() => document.activeElement)

  // Runs again when the box is reopened while it folds.
  useLayoutEffect(() => {
    if (closing || !box.current || !field.current) return
    field.current.focus({ preventScroll: true })
    field.current.setSelectionRange(field.current.value.length, field.current.value.length)
    const clip = cardClip(box.current, cell)
    if (!clip) return
    box.current.animate({ clipPath: [clip, OPEN_CLIP] }, OPENING)
    content.current?.animate(
      { opacity: [0, 1], transform: ['translateY(6px)', 'none'] },
      { duration: 220, delay: 110, easing: 'ease-out', fill: 'backwards' },
    )
    const frame = requestAnimationFrame(() => box.current?.scrollIntoView({ block: 'nearest', behavior: 'smooth' }))
    return () => cancelAnimationFrame(frame)
  }, [closing, cell])

  const closed = useEffectEvent(onClosed)
  useLayoutEffect(() => {
    if (!closing || !box.current) return
    const clip = cardClip(box.current, cell)
    if (!clip) {
      closed()
      return
    }
    const fading = content.current?.animate({ opacity: [1, 0] }, { duration: 120, fill: 'forwards' })
    const folding = box.current.animate({ clipPath: [OPEN_CLIP, clip] }, CLOSING)
    folding.onfinish = folding.oncancel = () => closed()
    return () => {
      folding.onfinish = folding.oncancel = null
      // The ended animations keep their last frame, which would hide a reopened box.
      folding.cancel()
      fading?.cancel()
    }
  }, [closing, cell])

  const onPress = useEffectEvent(({ target }: Event) => {
    if (!box.current?.contains(target as Node)) onClose()
  })
  useEffect(() => {
    const listener = (event: Event) => onPress(event)
    addEventListener('pointerdown', listener, true)
    return () => removeEventListener('pointerdown', listener, true)
  }, [])

  function leave() {
    if (opener instanceof HTMLElement) opener.focus({ preventScroll: true })
    onClose()
  }

  function send() {
    const prompt = text.trim()
    if (!prompt) {
      field.current?.focus()
      return
    }
    setText('')
    onSubmit(prompt)
  }

  function leaveOnEscape(event: KeyboardEvent) {
    if (event.key !== 'Escape') return
    event.preventDefault()
    event.stopPropagation()
    leave()
  }

  return (
    <div
      ref={box}
      className="launch-ask"
      role="dialog"
      aria-label={`Запрос для ${label}`}
      inert={closing}
      tabIndex={-1}
      style={{ top }}
      onKeyDown={leaveOnEscape}
    >
      <div ref={content}>
        <header>
          <span style={{ color }}>{glyph}</span>
          <strong>{label}</strong>
          <small>откроется и сразу возьмётся за запрос</small>
          <IconButton icon="close" size={11} label="Свернуть (Esc)" aria-label="Свернуть" onClick={leave} />
        </header>
        <TextArea
          label="Запрос"
          ref={field}
          rows={3}
          value={text}
          placeholder={`Что сделать в этом проекте? ${label} начнёт сразу`}
          onChange={setText}
          onEnter={send}
        />
        <footer>
          <small>Enter — запустить · Shift+Enter — новая строка</small>
          <Button kind="primary" disabled={!text.trim() && 'Сначала напишите задачу'} onClick={send}>
            <Icon name="send" size={13} stroke={2} />
            Запустить
          </Button>
        </footer>
      </div>
    </div>
  )
}
