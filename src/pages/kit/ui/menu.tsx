import { type ComponentProps, type KeyboardEvent, type ReactNode, useState } from 'react'
import { Icon, type IconName } from '#pages/kit/icons'
import { Button, IconButton } from './button.tsx'
import type { Disabled } from './disabled.ts'
import { ListHeading, ListItem } from './list.tsx'
import { itemsOf } from './list-keys.ts'
import { ListPopover } from './list-popover.tsx'
import type { PopoverProps } from './popover.tsx'
import { tip } from './tooltip.ts'
import { createTypeAhead } from './type-ahead.ts'

export interface MenuItem {
  label: string
  icon?: IconName
  /** A second, smaller line. */
  detail?: string
  /** At the right: a key combination or a short remark. */
  hint?: string
  tooltip?: string
  /** Absent: not a choice. */
  checked?: boolean
  disabled?: Disabled
  danger?: boolean
  /** The first press only puts this question in the label's place; the second runs the item. */
  confirm?: string
  /** The menu's owner puts something else in its place: it is not told to close. */
  stays?: boolean
  /** The item can be dragged as well; the menu closes when the drag ends. */
  drag?: { start(data: DataTransfer): void; end(): void }
  run(): void
}

export type MenuEntry = MenuItem | { heading: string } | 'separator'

export interface MenuProps extends Pick<PopoverProps, 'at' | 'label' | 'align' | 'backdrop'> {
  /** Called before the chosen item runs. */
  onClose(): void
  entries: readonly MenuEntry[]
}

export function Menu({ onClose, entries, ...popover }: MenuProps) {
  const [typeAhead] = useState(createTypeAhead)
  const [opener] = useState(() => document.activeElement)

  const [asking, setAsking] = useState<string>()

  function run(item: MenuItem) {
    if (item.confirm && item.confirm !== asking) return setAsking(item.confirm)
    // What the item opens remembers where the focus was: that must not be the menu, which is gone by then.
    if (opener instanceof HTMLElement) opener.focus({ preventScroll: true })
    if (!item.stays) onClose()
    item.run()
  }

  function onKeyDown(event: KeyboardEvent) {
    if (event.key === 'Tab') onClose()
    const items = itemsOf(event.currentTarget)
    const labels = items.map((item) => item.querySelector('.ui-item-label')?.textContent ?? '')
    const found = typeAhead(event, labels, items.indexOf(document.activeElement as HTMLElement))
    if (found === undefined) return
    event.preventDefault()
    items[found]?.focus()
  }

  const signs = entries.some((entry) => typeof entry === 'object' && 'icon' in entry)

  return (
    <ListPopover {...popover} role="menu" onClose={onClose} onKeyDown={onKeyDown}>
      {entries.map((entry, index) => {
        // biome-ignore-start lint/suspicious/noArrayIndexKey: entries of an open menu keep their places
        if (entry === 'separator') return <hr key={index} />
        if ('heading' in entry) return <ListHeading key={index}>{entry.heading}</ListHeading>
        const asks = asking !== undefined && entry.confirm === asking
        return <MenuRow key={index} item={entry} signs={signs} asks={asks} run={run} onClose={onClose} />
        // biome-ignore-end lint/suspicious/noArrayIndexKey: entries of an open menu keep their places
      })}
    </ListPopover>
  )
}

interface MenuRowProps {
  item: MenuItem
  /** Whether labels leave room for icons. */
  signs: boolean
  /** Shows the item's question. */
  asks: boolean
  run(item: MenuItem): void
  onClose(): void
}

function MenuRow({ item, signs, asks, run, onClose }: MenuRowProps) {
  const { label, detail, icon, hint, tooltip, checked, disabled, danger, drag } = item
  return (
    <ListItem
      role={checked === undefined ? 'menuitem' : 'menuitemcheckbox'}
      aria-checked={checked}
      disabled={disabled}
      danger={danger}
      sign={signs && <Icon name={icon ?? ''} />}
      label={(asks && item.confirm) || label}
      detail={detail}
      data-asks={asks || undefined}
      aside={
        (hint || checked) && (
          <>
            {hint}
            {checked && <Icon name="check" className="ui-menu-tick" />}
          </>
        )
      }
      onPointerMove={({ currentTarget }) => currentTarget.focus({ preventScroll: true })}
      onClick={(click) => {
        // The second click of a double click comes before the question can be read.
        if (!asks || click.detail < 2) run(item)
      }}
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
    />
  )
}

export interface MenuButtonProps
  extends Omit<ComponentProps<'button'>, 'children' | 'title' | 'disabled'>,
    Pick<MenuProps, 'align' | 'backdrop'> {
  label: string
  icon: IconName
  disabled?: Disabled
  /** Text on the button; without it only the icon shows, with the label as its tooltip. */
  children?: ReactNode
  /** Called at each render while the menu is open, so that the entries stay current. */
  entries(): readonly MenuEntry[]
}

export function MenuButton({ label, icon, children, entries, align, backdrop, ...rest }: MenuButtonProps) {
  const [at, setAt] = useState<Element>()
  const button = {
    ...rest,
    icon,
    'aria-haspopup': 'menu' as const,
    'aria-expanded': at !== undefined,
    onClick: ({ currentTarget }: { currentTarget: Element }) => setAt(at ? undefined : currentTarget),
  }
  return (
    <>
      {children ? <Button {...button}>{children}</Button> : <IconButton {...button} label={label} />}
      {at && (
        <Menu
          at={at}
          entries={entries()}
          label={label}
          align={align}
          backdrop={backdrop}
          onClose={() => setAt(undefined)}
        />
      )}
    </>
  )
}
