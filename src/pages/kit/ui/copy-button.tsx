import { useState } from 'react'
import { Button, IconButton } from './button.tsx'

/** Copies a text and says so. `compact` shows an icon in place of the word. */
export function CopyButton({ text, compact }: { text: string; compact?: boolean }) {
  const [copied, setCopied] = useState<string>()
  const done = copied === text
  const label = done ? 'Скопировано' : 'Скопировать'
  const copy = () =>
    yelto.clipboardWrite?.(text).then(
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
