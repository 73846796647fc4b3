import { type CSSProperties, type KeyboardEvent, type ReactNode, useEffect, useId, useRef, useState } from 'react'
import { Icon } from '#pages/kit/icons'
import { AIMED_CLICKS_ONLY } from './aimed.ts'
import { Badge } from './badge.tsx'
import { nextIndex } from './list-keys.ts'
import { useOccluder } from './occluders.ts'
import { Overlay } from './overlay.tsx'
import { placeList } from './place-list.ts'
import './rich-picker.css'

interface RichOption<T extends string> {
  value: T
  label: ReactNode
  icon?: ReactNode
  /** A second line. */
  hint?: string
  /** A count or a word; 0 is not shown. */
  badge?: string | number
}

interface Props<T extends string> {
  value: T
  options: readonly RichOption<T>[]
  onChange(value: T): void
  ariaLabel: string
  className?: string
  /** Stands in for a choice that the options lack, and in a list without options. */
  empty?: string
}

const OPENING = ['ArrowDown', 'ArrowUp', 'Enter', ' ']

/** A drop-down list whose rows have an icon, a second line and a badge. The keyboard stays on its button. */
export function RichPicker<T extends string>({
  value,
  options,
  onChange,
  ariaLabel,
  className = '',
  empty = 'Пусто',
}: Props<T>) {
  const button = useRef<HTMLButtonElement>(null)
  const list = useRef<HTMLDivElement>(null)
  const listId = useId()
  const [place, setPlace] = useState<CSSProperties>()
  /** By its value: options may change their places while the list is open. */
  const [litValue, setLit] = useState(value)
  const lit = Math.max(
    0,
    options.findIndex((option) => option.value === litValue),
  )
  const open = place !== undefined
  const chosen = options.find((option) => option.value === value)
  useOccluder(open)

  useEffect(() => {
    if (!open) return
    const close = () => setPlace(undefined)
    const onPress = ({ target }: Event) => {
      const inside = target instanceof Node && (list.current?.contains(target) || button.current?.contains(target))
      if (!inside) close()
    }
    addEventListener('pointerdown', onPress, true)
    addEventListener('resize', close)
    addEventListener('blur', close)
    return () => {
      removeEventListener('pointerdown', onPress, true)
      removeEventListener('resize', close)
      removeEventListener('blur', close)
    }
  }, [open])

  useEffect(() => {
    if (open) list.current?.querySelectorAll('[role="option"]')[lit]?.scrollIntoView({ block: 'nearest' })
  }, [open, lit])

  function toggle() {
    setLit(value)
    const box = button.current!.getBoundingClientRect()
    setPlace(open ? undefined : placeList(box, { width: innerWidth, height: innerHeight }))
  }

  function choose(option: RichOption<T>) {
    setPlace(undefined)
    onChange(option.value)
    button.current?.focus()
  }

  function onKeyDown(event: KeyboardEvent) {
    const { key } = event
    if (!open) {
      if (!OPENING.includes(key)) return
      toggle()
    } else if (key === 'Escape' || key === 'Tab') {
      setPlace(undefined)
      if (key === 'Tab') return
    } else if (key === 'Enter' || key === ' ') {
      if (options[lit]) choose(options[lit])
    } else {
      const next = nextIndex(key, lit, options.length)
      if (next === undefined) return
      setLit(options[next]!.value)
    }
    event.preventDefault()
  }

  return (
    <>
      <button
        ref={button}
        type="button"
        role="combobox"
        className={`ui-rich-picker ${className}`}
        aria-label={ariaLabel}
        aria-haspopup="listbox"
        aria-expanded={open}
        aria-controls={open ? listId : undefined}
        aria-activedescendant={open && options[lit] ? `${listId}-${lit}` : undefined}
        onClick={toggle}
        onKeyDown={onKeyDown}
      >
        {chosen?.icon && <span className="ui-rich-picker-icon">{chosen.icon}</span>}
        <span className="ui-rich-picker-text">{chosen?.label ?? empty}</span>
        {!!chosen?.badge && <Badge tone="accent">{chosen.badge}</Badge>}
        <Icon name="chevron-down" size={11} />
      </button>
      {open && (
        <Overlay>
          <div
            ref={list}
            id={listId}
            className="ui-rich-picker-list"
            role="listbox"
            aria-label={ariaLabel}
            style={place}
            {...AIMED_CLICKS_ONLY}
          >
            {options.length === 0 && <p>{empty}</p>}
            {options.map((option, index) => (
              // biome-ignore lint/a11y/useKeyWithClickEvents lint/a11y/useFocusableInteractive: the button has the keyboard
              <div
                key={option.value}
                id={`${listId}-${index}`}
                role="option"
                aria-selected={option.value === value}
                data-lit={index === lit || undefined}
                onPointerMove={() => setLit(option.value)}
                onMouseDown={(event) => event.preventDefault()}
                onClick={() => choose(option)}
              >
                {option.icon && <span className="ui-rich-picker-icon">{option.icon}</span>}
                <span className="ui-rich-picker-text">
                  {option.label}
                  {option.hint && <small>{option.hint}</small>}
                </span>
                {!!option.badge && <Badge tone="accent">{option.badge}</Badge>}
                {option.value === value && <Icon name="check" size={13} />}
              </div>
            ))}
          </div>
        </Overlay>
      )}
    </>
  )
}
