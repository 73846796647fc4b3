import { type PointerEvent, useEffect, useRef } from 'react'
import { tip } from '#pages/kit/ui'
import { beginGesture } from './gesture.ts'
import './column-grip.css'

const KEY_STEP = 16

interface ColumnGripProps {
  /** For screen readers. */
  label: string
  hint: string
  /** Of the window, at which the column stands. */
  edge: 'left' | 'right'
  width: number
  least: number
  most: number
  className?: string
  /** While the pointer drags it: sets the style directly, so that React renders only at the end. */
  onMove(width: number, grip: HTMLElement): void
  onChange(width: number): void
}

/** The handle between a column at the window's edge and what fills the rest. */
export function ColumnGrip(props: ColumnGripProps) {
  const { label, hint, edge, width, least, most, className = '', onMove, onChange } = props
  const endDrag = useRef<() => void>(undefined)
  useEffect(() => () => endDrag.current?.(), [])

  const direction = edge === 'left' ? 1 : -1
  const clamp = (wanted: number) => Math.min(most, Math.max(least, Math.round(wanted)))

  function start({ button, clientX, currentTarget }: PointerEvent<HTMLElement>) {
    if (button !== 0) return
    const { classList } = document.documentElement
    let now = width
    classList.add('resizing-columns')
    endDrag.current = beginGesture(
      (move) => {
        now = clamp(width + direction * (move.clientX - clientX))
        onMove(now, currentTarget)
      },
      () => {
        classList.remove('resizing-columns')
        onChange(now)
      },
    )
  }

  return (
    // biome-ignore lint/a11y/useSemanticElements: a rule can't be moved
    <div
      className={`column-grip ${className}`}
      role="separator"
      aria-orientation="vertical"
      aria-label={label}
      aria-valuemin={least}
      aria-valuemax={most}
      aria-valuenow={width}
      tabIndex={0}
      {...tip(hint)}
      onPointerDownCapture={start}
      // The terminal keeps the keyboard.
      onMouseDown={(event) => event.preventDefault()}
      onKeyDown={({ key }) => {
        const step = { ArrowLeft: -KEY_STEP, ArrowRight: KEY_STEP }[key]
        if (step) onChange(clamp(width + direction * step))
      }}
    />
  )
}
