import type { ComponentProps } from 'react'
import { Button } from './button.tsx'
import { TextInput } from './text-input.tsx'

interface TextEntryProps extends Omit<ComponentProps<typeof TextInput>, 'onEnter' | 'onSubmit'> {
  /** The button's label. */
  action: string
  onSubmit(): void
  /** The last text is still on its way. */
  busy?: boolean
}

/** A text field and its button, side by side in their container. Enter does what the button does, and only when it can. */
export function TextEntry({ action, onSubmit, busy = false, ...input }: TextEntryProps) {
  const isEmpty = input.value.trim() === ''
  return (
    <>
      <TextInput {...input} onEnter={() => !busy && !isEmpty && onSubmit()} />
      <Button disabled={busy || (isEmpty && 'Сначала заполните поле')} onClick={onSubmit}>
        {action}
      </Button>
    </>
  )
}
