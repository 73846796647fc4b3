import { type ChangeEvent, useRef } from 'react'
import { IconButton } from '#pages/kit/ui'

export function AttachButton({ disabled, onPick }: { disabled?: boolean; onPick(paths: string[]): void }) {
  const picker = useRef<HTMLInputElement>(null)

  function take({ currentTarget }: ChangeEvent<HTMLInputElement>) {
    onPick([...(currentTarget.files ?? [])].map((file) => yelto.pathForFile(file) ?? ''))
    // Or the same file could not be picked twice.
    currentTarget.value = ''
  }

  return (
    <>
      <IconButton
        icon="plus"
        label="Приложить файлы (или перетащите их в поле)"
        aria-label="Приложить файлы"
        disabled={disabled}
        onClick={() => picker.current?.click()}
      />
      <input ref={picker} type="file" multiple hidden onChange={take} />
    </>
  )
}
