import type { ClipboardEvent, ComponentProps, KeyboardEvent } from 'react'
import { tellUser } from './confirm.tsx'
import './fields.css'

interface TextProps {
  value: string
  /** For screen readers. */
  label: string
  onChange(text: string): void
  /** Enter without Shift, and not the one that ends an IME composition. */
  onEnter?(): void
}

type Props<Tag extends 'input' | 'textarea'> = TextProps & Omit<ComponentProps<Tag>, keyof TextProps>

function attributes<T extends HTMLInputElement | HTMLTextAreaElement>(
  label: string,
  onChange: TextProps['onChange'],
  onEnter: TextProps['onEnter'],
  onKeyDown?: (event: KeyboardEvent<T>) => void,
) {
  return {
    'aria-label': label,
    spellCheck: false,
    onChange: ({ target }: { target: T }) => onChange(target.value),
    onKeyDown(event: KeyboardEvent<T>) {
      onKeyDown?.(event)
      if (!onEnter || event.key !== 'Enter' || event.shiftKey || event.nativeEvent.isComposing) return
      event.preventDefault()
      // One that is held sends once: the next would send what is left, or what comes after it.
      if (!event.repeat) onEnter()
    },
  }
}

export const TextInput = ({ label, onChange, onEnter, onKeyDown, className = '', ...rest }: Props<'input'>) => (
  <input
    type="text"
    className={`ui-input ${className}`}
    {...attributes(label, onChange, onEnter, onKeyDown)}
    {...rest}
  />
)

/** The browser drops without a word what no longer fits. */
function tellCut({ clipboardData, currentTarget }: ClipboardEvent<HTMLTextAreaElement>) {
  const { maxLength, textLength, selectionStart, selectionEnd } = currentTarget
  const added = clipboardData.getData('text/plain').replaceAll('\r\n', '\n').length - (selectionEnd - selectionStart)
  if (maxLength < 0 || textLength + added <= maxLength) return
  const text = `Вставлено не всё: здесь помещается до ${maxLength.toLocaleString('ru')} символов.`
  // Only after the paste: it goes where the keyboard is, and the message takes the keyboard.
  setTimeout(tellUser, 0, text)
}

/** Several lines; with `onEnter`, Shift+Enter makes a new one. */
export const TextArea = ({ label, onChange, onEnter, onKeyDown, onPaste, ...rest }: Props<'textarea'>) => (
  <textarea
    {...attributes(label, onChange, onEnter, onKeyDown)}
    {...rest}
    onPaste={(event) => {
      onPaste?.(event)
      if (!event.defaultPrevented) tellCut(event)
    }}
  />
)
