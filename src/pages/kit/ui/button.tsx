import type { ComponentProps, MouseEvent, ReactNode } from 'react'
import { Icon, type IconName } from '#pages/kit/icons'
import { tip } from './tooltip.ts'
import './button.css'

export interface ButtonProps extends ComponentProps<'button'> {
  icon?: IconName
  /** One primary button a view; "quiet" has no surface until the pointer is on it; "link" stands within text. */
  kind?: 'plain' | 'primary' | 'danger' | 'quiet' | 'link'
  /** "small" for chips and bars, "large" for screens that stand alone. */
  size?: 'small' | 'large'
  children: ReactNode
}

export function Button({ icon, kind = 'plain', size, className = '', children, ...rest }: ButtonProps) {
  return (
    <button type="button" className={`ui-button ui-${kind} ${className}`} data-size={size} {...rest}>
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
  stroke?: number
}

export function IconButton({ icon, label, hotkey, pressed, size, stroke, className = '', ...rest }: IconButtonProps) {
  return (
    <button
      type="button"
      className={`ui-icon-button ${className}`}
      aria-label={label}
      aria-pressed={pressed}
      {...tip(label, hotkey)}
      {...rest}
    >
      <Icon name={icon} size={size} stroke={stroke} />
    </button>
  )
}
