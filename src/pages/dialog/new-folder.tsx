import { useState } from 'react'
import { IconButton, Notice, TextEntry } from '#pages/kit/ui'
import { call } from './calls.ts'

interface NewFolderProps {
  inside: string
  onCreated(path: string): void
  onCancel(): void
}

/** Asks for the name of a new folder, and stays until there is one that works. */
export function NewFolder({ inside, onCreated, onCancel }: NewFolderProps) {
  const [name, setName] = useState('')
  const [error, setError] = useState('')

  async function create() {
    const made = await call('create', inside, name.trim())
    if ('error' in made) setError(made.error)
    else onCreated(made.path)
  }

  return (
    <fieldset
      className="chooser-new"
      onKeyDown={(event) => {
        if (event.key !== 'Escape') return
        event.preventDefault()
        onCancel()
      }}
    >
      <TextEntry
        autoFocus
        label="Имя новой папки"
        placeholder="Имя новой папки"
        value={name}
        onChange={(text) => {
          setName(text)
          setError('')
        }}
        action="Создать"
        onSubmit={create}
      />
      <IconButton icon="close" label="Не создавать" onClick={onCancel} />
      {error && <Notice kind="fail">Папка не создана: {error}.</Notice>}
    </fieldset>
  )
}
