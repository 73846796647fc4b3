import type { MouseEvent } from 'react'
import { showTip, tip } from './tooltip.ts'

/** `true` is for what passes by itself, as while something runs. A text says what the user has to do first. */
export type Disabled = boolean | string

/**
 * What makes a button disabled. One that has a reason still takes the pointer and the focus, so that everybody learns of it,
 * and answers a press with it. `name`: what the tooltip says while the button is enabled.
 */
export function disabledProps(disabled: Disabled = false, name?: string) {
  if (typeof disabled === 'boolean' || !disabled) return { disabled: disabled === true }
  const text = name ? `${name}\n${disabled}` : disabled
  return {
    ...tip(text),
    'aria-disabled': true,
    'aria-description': disabled,
    onClick(event: MouseEvent) {
      event.preventDefault()
      event.stopPropagation()
      showTip(event.currentTarget, text)
    },
  }
}

/** Why a button waits for the box that stands above it. */
export const UNTICKED = 'Сначала поставьте галочку выше'
