import { IconButton, Notice, TextEntry } from '#pages/kit/ui'

interface NewFolderProps {
  name: string
  /** Why there is no folder of this name. */
  error: string
  onName(name: string): void
  onCreate(): void
  onCancel(): void
}

/** Asks for the name of a new folder, and stays until there is one that works. */
export const NewFolder = ({ name, error, onName, onCreate, onCancel }: NewFolderProps) => (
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
      onChange={onName}
      action="Создать"
      onSubmit={onCreate}
    />
    <IconButton icon="close" label="Не создавать" onClick={onCancel} />
    {error && <Notice kind="fail">Папка не создана: {error}.</Notice>}
  </fieldset>
)
