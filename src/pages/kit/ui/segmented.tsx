import { type KeyboardEvent, type ReactNode, useLayoutEffect, useRef } from 'react'
import { Icon, type IconName } from '#pages/kit/icons'
import { nextIndex } from './list-keys.ts'
import type { Option } from './option.ts'
import { tip } from './tooltip.ts'
import './segmented.css'

interface SegmentedProps<T extends string> {
  value: T
  /** `icon` stands before the label, `aside` behind it: a badge. */
  options: readonly (Option<T> & { icon?: IconName; aside?: ReactNode })[]
  onChange(value: T): void
  /** For screen readers. */
  label: string
  /** As wide as its place, which the choices share evenly. */
  fill?: boolean
}

const tabAt = (row: Element | null, index: number) => row?.querySelectorAll('button')[index]

/** Tabs: a row of choices with a thumb under the chosen one. One stop for Tab; the arrow keys choose. */
export function Segmented<T extends string>({ value, options, onChange, label, fill }: SegmentedProps<T>) {
  const row = useRef<HTMLDivElement>(null)
  const thumb = useRef<HTMLSpanElement>(null)
  const chosen = options.findIndex((option) => option.value === value)

  useLayoutEffect(() => {
    function placeThumb() {
      const tab = tabAt(row.current, chosen)
      if (!thumb.current) return
      thumb.current.style.width = `${tab?.offsetWidth ?? 0}px`
      thumb.current.style.transform = `translateX(${tab?.offsetLeft ?? 0}px)`
    }
    placeThumb()
    const sizes = new ResizeObserver(placeThumb)
    if (row.current) sizes.observe(row.current)
    return () => sizes.disconnect()
  }, [chosen])

  function onKeyDown(event: KeyboardEvent) {
    const next = nextIndex(event.key, chosen, options.length, { wrap: true, columns: 1 })
    if (next === undefined) return
    event.preventDefault()
    onChange(options[next]!.value)
    tabAt(row.current, next)?.focus()
  }

  return (
    <div ref={row} className="ui-segmented" role="radiogroup" aria-label={label} data-fill={fill} onKeyDown={onKeyDown}>
      <span ref={thumb} />
      {options.map((option, index) => (
        // biome-ignore lint/a11y/useSemanticElements: a row of buttons, not a form
        <button
          key={option.value}
          type="button"
          role="radio"
          aria-checked={index === chosen}
          tabIndex={index === Math.max(0, chosen) ? 0 : -1}
          data-danger={option.danger}
          onClick={() => onChange(option.value)}
          {...(option.title && tip(option.title))}
        >
          {option.icon && <Icon name={option.icon} size={13} />}
          <span className="ui-label">{option.label}</span>
          {option.aside}
        </button>
      ))}
    </div>
  )
}
