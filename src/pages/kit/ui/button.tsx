import type { ComponentProps, MouseEvent, ReactNode } from 'react'
import { Icon, type IconName } from '#pages/kit/icons'
import { AIMED_CLICKS_ONLY } from './aimed.ts'
import { type Disabled, disabledProps } from './disabled.ts'
import { tip } from './tooltip.ts'
import './button.css'

export interface ButtonProps extends Omit<ComponentProps<'button'>, 'disabled'> {
  icon?: IconName
  /** One primary button a view; "quiet" has no surface until the pointer is on it; "link" stands within text. */
  kind?: 'plain' | 'primary' | 'danger' | 'quiet' | 'link'
  /** "small" for chips and bars, "large" for screens that stand alone. */
  size?: 'small' | 'large'
  disabled?: Disabled
  children: ReactNode
}

export function Button({ icon, kind = 'plain', size, className = '', disabled, children, ...rest }: ButtonProps) {
  return (
    <button
      type="button"
      className={`ui-button ui-${kind} ${className}`}
      data-size={size}
      {...rest}
      {...disabledProps(disabled)}
    >
      {icon && <Icon name={icon} />}
      {children}
    </button>
  )
}

/**
 * For what takes an item out of a row of equals, or adds one: where the first click of a double click did its work,
 * the second would meet the next item. Icon buttons that take something away need it not.
 */
export const FIRST_CLICK_ONLY = {
  onClickCapture(event: MouseEvent) {
    if (event.detail > 1) event.stopPropagation()
  },
}

/** Icons of what closes or removes. */
const TAKES_AWAY: ReadonlySet<IconName> = new Set(['close', 'trash', 'archive'])

export interface IconButtonProps extends Omit<ComponentProps<'button'>, 'children' | 'title' | 'disabled'> {
  icon: IconName
  /** Tooltip and name for screen readers. */
  label: string
  /** The key combination as the user reads it, shown in the tooltip. */
  hotkey?: string
  /** For a button that switches something on and off. */
  pressed?: boolean
  disabled?: Disabled
  size?: number
  stroke?: number
}

export function IconButton(props: IconButtonProps) {
  const { icon, label, hotkey, pressed, disabled, size, stroke, className = '', ...rest } = props
  return (
    <button
      type="button"
      className={`ui-icon-button ${className}`}
      aria-label={label}
      aria-pressed={pressed}
      {...tip(label, hotkey)}
      {...(TAKES_AWAY.has(icon) && AIMED_CLICKS_ONLY)}
      {...rest}
      {...disabledProps(disabled, label)}
    >
      <Icon name={icon} size={size} stroke={stroke} />
    </button>
  )
}
