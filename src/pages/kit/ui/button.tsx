import type { ComponentProps, MouseEvent, ReactNode } from 'react'
import { Icon, type IconName } from '#pages/kit/icons'
import { tip } from './tooltip.ts'

export interface ButtonProps extends ComponentProps<'button'> {
  icon?: IconName
  /** One primary button a view; "quiet" has no surface until the pointer is on it. */
  kind?: 'plain' | 'primary' | 'danger' | 'quiet'
  children: ReactNode
}

export function Button({ icon, kind = 'plain', className = '', children, ...rest }: ButtonProps) {
  return (
    <button type="button" className={`ui-button ui-${kind} ${className}`} {...rest}>
      {icon && <Icon name={icon} />}
      {children}
    </button>
  )
}

/**
 * For what takes an item out of a row of equals, or adds one: where the first click of a double click did its work,
 * the second would meet the next item.
 */
export const FIRST_CLICK_ONLY = {
  onClickCapture(event: MouseEvent) {
    if (event.detail > 1) event.stopPropagation()
  },
}

export interface IconButtonProps extends Omit<ComponentProps<'button'>, 'children' | 'title'> {
  icon: IconName
  /** Tooltip and name for screen readers. */
  label: string
  /** The key combination as the user reads it, shown in the tooltip. */
  hotkey?: string
  /** For a button that switches something on and off. */
  pressed?: boolean
  size?: number
}

export function IconButton({ icon, label, hotkey, pressed, size, className = '', ...rest }: IconButtonProps) {
  return (
    <button
      type="button"
      className={`ui-icon-button ${className}`}
      aria-label={label}
      aria-pressed={pressed}
      {...tip(label, hotkey)}
      {...rest}
    >
      <Icon name={icon} size={size} />
    </button>
  )
}
