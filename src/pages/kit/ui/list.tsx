import type { ComponentProps, ReactNode } from 'react'
import { type Disabled, disabledProps } from './disabled.ts'
import { Hint } from './field.tsx'
import { type ArrowKeys, arrowKeys } from './list-keys.ts'
import './list.css'

interface ListProps extends ArrowKeys, Omit<ComponentProps<'fieldset'>, 'onKeyDown'> {
  /** For screen readers. */
  label: string
}

/** A group of buttons that the arrow keys walk through. `disabled` disables them all. */
export const List = ({ label, items, wrap, grid, className = '', ...rest }: ListProps) => (
  <fieldset
    className={`ui-list ${className}`}
    aria-label={label}
    onKeyDown={arrowKeys({ items, wrap, grid })}
    {...rest}
  />
)

interface ListItemProps extends Omit<ComponentProps<'button'>, 'children' | 'disabled'> {
  /** Before the label: an icon, a dot. */
  sign?: ReactNode
  label: string
  /** A second, smaller line. */
  detail?: string
  /** At the right: a key combination, a time, a status. */
  aside?: ReactNode
  danger?: boolean
  disabled?: Disabled
}

/** A row of a list or a menu. Long texts end in an ellipsis. */
export const ListItem = ({ sign, label, detail, aside, danger, disabled, className = '', ...rest }: ListItemProps) => (
  <button
    type="button"
    className={`ui-item ${className}`}
    data-danger={danger || undefined}
    {...rest}
    {...disabledProps(disabled)}
  >
    {sign}
    <span className="ui-item-text">
      <span className="ui-item-label">{label}</span>
      {detail && <small>{detail}</small>}
    </span>
    {aside && <span className="ui-item-aside">{aside}</span>}
  </button>
)

/** Names the rows, tiles or chips that follow. */
export const ListHeading = ({ className = '', ...rest }: ComponentProps<'h3'>) => (
  <h3 className={`ui-list-heading ${className}`} {...rest} />
)

/** In the place of the rows while there are none. */
export const ListEmpty = ({ children }: { children: ReactNode }) => <p className="ui-list-empty">{children}</p>

/** Below the rows when there is no room for all: how many are left out. */
export const ListRest = ({ count }: { count: number }) => count > 0 && <Hint>и ещё {count}</Hint>
