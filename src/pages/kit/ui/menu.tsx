import { type ComponentProps, type KeyboardEvent, type ReactNode, useLayoutEffect, useRef, useState } from 'react'
import { Icon, type IconName } from '#pages/kit/icons'
import { Button, IconButton } from './button.tsx'
import { focusables } from './focus.ts'
import { type Anchor, Popover } from './popover.tsx'
import { tip } from './tooltip.ts'

export interface MenuItem {
  label: string
  icon?: IconName
  /** At the right: a key combination or a short remark. */
  hint?: string
  tooltip?: string
  /** Absent: not a choice. */
  checked?: boolean
  disabled?: boolean
  danger?: boolean
  /** The item can be dragged as well; the menu closes when the drag ends. */
  drag?: { start(data: DataTransfer): void; end(): void }
  run(): void
}

export type MenuEntry = MenuItem | { heading: string } | 'separator'

export interface MenuProps {
  at: Anchor
  /** Called before the chosen item runs. */
  onClose(): void
  label: string
  entries: readonly MenuEntry[]
  align?: 'start' | 'end'
}

/** Letters typed in a row look for one label. */
const TYPE_AHEAD_MS = 700

export function Menu({ at, onClose, label, entries, align }: MenuProps) {
  const list = useRef<HTMLDivElement>(null)
  const typed = useRef({ text: '', at: 0 })
  const [opener] = useState(() => {
    const element = document.activeElement
    return { element, byKeyboard: element?.matches(':focus-visible') }
  })

  useLayoutEffect(() => {
    if (opener.byKeyboard && list.current) focusables(list.current)[0]?.focus()
  }, [opener])

  function run(item: MenuItem) {
    // What the item opens remembers where the focus was: that must not be the menu, which is gone by then.
    if (opener.element instanceof HTMLElement) opener.element.focus({ preventScroll: true })
    onClose()
    item.run()
  }

  function onKeyDown(event: KeyboardEvent) {
    const items = list.current ? focusables(list.current) : []
    const here = items.indexOf(document.activeElement as HTMLElement)
    const next = nextItem(event, items, here)
    if (event.key === 'Tab') onClose()
    if (next === undefined) return
    event.preventDefault()
    items.at(next)?.focus()
  }

  function nextItem({ key, timeStamp, ctrlKey, altKey, metaKey }: KeyboardEvent, items: HTMLElement[], here: number) {
    if (key === 'ArrowDown') return (here + 1) % items.length
    if (key === 'ArrowUp') return here <= 0 ? -1 : here - 1
    if (key === 'Home') return 0
    if (key === 'End') return -1
    if (key.length !== 1 || key === ' ' || ctrlKey || altKey || metaKey) return undefined
    const goesOn = timeStamp - typed.current.at < TYPE_AHEAD_MS
    const text = (goesOn ? typed.current.text : '') + key.toLowerCase()
    typed.current = { text, at: timeStamp }
    const start = goesOn ? Math.max(0, here) : here + 1
    const found = [...items.slice(start), ...items.slice(0, start)].find((item) =>
      item.querySelector('.ui-menu-label')?.textContent?.toLowerCase().startsWith(text),
    )
    return found && items.indexOf(found)
  }

  const signs = entries.some((entry) => typeof entry === 'object' && ('icon' in entry || 'checked' in entry))

  return (
    <Popover
      at={at}
      onClose={onClose}
      label={label}
      align={align}
      role="menu"
      className="ui-menu"
      onKeyDown={onKeyDown}
    >
      <div ref={list}>
        {entries.map((entry, index) => {
          // biome-ignore-start lint/suspicious/noArrayIndexKey: entries of an open menu keep their places
          if (entry === 'separator') return <hr key={index} />
          if ('heading' in entry) return <h3 key={index}>{entry.heading}</h3>
          return <MenuRow key={index} item={entry} signs={signs} run={run} onClose={onClose} />
          // biome-ignore-end lint/suspicious/noArrayIndexKey: entries of an open menu keep their places
        })}
      </div>
    </Popover>
  )
}

interface MenuRowProps {
  item: MenuItem
  /** Whether labels leave room for icons. */
  signs: boolean
  run(item: MenuItem): void
  onClose(): void
}

function MenuRow({ item, signs, run, onClose }: MenuRowProps) {
  const { label, icon, hint, tooltip, checked, disabled, danger, drag } = item
  return (
    // biome-ignore lint/a11y/useAriaPropsSupportedByRole: only the role that takes it gets a value
    <button
      type="button"
      role={checked === undefined ? 'menuitem' : 'menuitemcheckbox'}
      aria-checked={checked}
      disabled={disabled}
      className={danger ? 'ui-menu-item ui-menu-danger' : 'ui-menu-item'}
      onPointerMove={({ currentTarget }) => currentTarget.focus({ preventScroll: true })}
      onClick={() => run(item)}
      draggable={drag !== undefined}
      onDragStart={(event) => {
        event.stopPropagation()
        drag?.start(event.dataTransfer)
      }}
      onDragEnd={() => {
        drag?.end()
        onClose()
      }}
      {...(tooltip && tip(tooltip))}
    >
      {signs && <Icon name={checked ? 'check' : (icon ?? '')} />}
      <span className="ui-menu-label">{label}</span>
      {hint && <span className="ui-menu-hint">{hint}</span>}
    </button>
  )
}

export interface MenuButtonProps extends Omit<ComponentProps<'button'>, 'children' | 'title'> {
  label: string
  icon: IconName
  /** Text on the button; without it only the icon shows, with the label as its tooltip. */
  children?: ReactNode
  /** Asked for when the menu opens. */
  entries(): readonly MenuEntry[]
  align?: 'start' | 'end'
}

export function MenuButton({ label, icon, children, entries, align, ...rest }: MenuButtonProps) {
  const [menu, setMenu] = useState<{ at: Element; entries: readonly MenuEntry[] }>()
  const button = {
    ...rest,
    icon,
    'aria-haspopup': 'menu' as const,
    'aria-expanded': menu !== undefined,
    onClick: ({ currentTarget }: { currentTarget: Element }) =>
      setMenu(menu ? undefined : { at: currentTarget, entries: entries() }),
  }
  return (
    <>
      {children ? <Button {...button}>{children}</Button> : <IconButton {...button} label={label} />}
      {menu && <Menu {...menu} label={label} align={align} onClose={() => setMenu(undefined)} />}
    </>
  )
}
