import { useState } from 'react'
import { Button, IconButton } from './button.tsx'

interface Props {
  text: string
  /** An icon in place of the word. */
  compact?: boolean
  /** What is copied, where several things can be. */
  label?: string
}

/** Copies a text and says so. */
export function CopyButton({ text, compact, label: wanted = 'Скопировать' }: Props) {
  const [copied, setCopied] = useState<string>()
  const done = copied === text
  const label = done ? 'Скопировано' : wanted
  const copy = () =>
    yelto.clipboardWrite(text).then(
      () => setCopied(text),
      // The button keeps its name: nothing was copied.
      () => {},
    )
  return compact ? (
    <IconButton
      icon={done ? 'check' : 'copy'}
      size={13}
      label={label}
      aria-label={`${label}: ${text}`}
      onClick={copy}
    />
  ) : (
    <Button kind="link" onClick={copy}>
      {label}
    </Button>
  )
}
