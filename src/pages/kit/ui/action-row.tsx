import { type ReactNode, type RefObject, useState } from 'react'
import { AIMED_CLICKS_ONLY } from './aimed.ts'
import { IconButton } from './button.tsx'
import { Menu, type MenuEntry } from './menu.tsx'
import type { Anchor } from './popover.tsx'
import { tip } from './tooltip.ts'
import './action-row.css'

interface ActionRowProps {
  className: string
  active: boolean
  tooltip: string
  onOpen(): void
  /** The button that opens the row's thing and fills the row. */
  opener: RefObject<HTMLButtonElement | null>
  /** What stands in that button. A `RowSlot` in it makes room for the actions. */
  children: ReactNode
  /** Buttons that appear while the pointer or the focus is on the row. */
  actions: ReactNode
  menuLabel: string
  menu(): readonly MenuEntry[]
  /** The menu has a button too, not only the right mouse button. */
  hasMenuButton?: boolean
  /** Stands in place of the button and the actions: the row is being renamed. */
  editor?: ReactNode | false
}

/** A row of a sidebar's list: a click opens its thing, the pointer brings up its actions, a right click its menu. */
export function ActionRow(props: ActionRowProps) {
  const { className, active, tooltip, onOpen, opener, children, actions, menuLabel, menu, hasMenuButton, editor } =
    props
  const [menuAt, setMenuAt] = useState<Anchor>()
  return (
    <li className={`ui-action-row ${className}`} data-active={active || undefined}>
      {editor || (
        <>
          <button
            ref={opener}
            type="button"
            aria-current={active}
            onClick={onOpen}
            onContextMenu={({ clientX: x, clientY: y }) => setMenuAt({ x, y })}
            // Such rows stand newest first, and change their places by themselves.
            {...AIMED_CLICKS_ONLY}
            {...tip(tooltip)}
          >
            {children}
          </button>
          <div>
            {actions}
            {hasMenuButton && (
              <IconButton
                icon="more"
                size={13}
                label="Действия"
                aria-label={menuLabel}
                aria-haspopup="menu"
                aria-expanded={menuAt !== undefined}
                onClick={({ currentTarget }) => setMenuAt(menuAt ? undefined : currentTarget)}
              />
            )}
          </div>
        </>
      )}
      {menuAt && <Menu at={menuAt} label={menuLabel} entries={menu()} onClose={() => setMenuAt(undefined)} />}
    </li>
  )
}

/** The end of a row, where its actions appear: a time or a state. */
export const RowSlot = ({ children }: { children: ReactNode }) => <span className="ui-row-slot">{children}</span>
