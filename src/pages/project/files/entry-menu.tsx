import { useState } from 'react'
import { baseName } from '#pages/kit/format'
import { Dialog, Menu, type MenuEntry, Notice, showOverPage, TextEntry, tellWhy } from '#pages/kit/ui'
import { holds, showFile, useShownFiles } from '#pages/model/files'
import { messageOf } from '#shared/base'
import { isEdited, useFiles } from './documents.ts'
import type { FileListProps } from './file-row.tsx'
import { showNamed } from './hidden.ts'

interface Naming {
  title: string
  action: string
  /** The name that it has now. */
  name?: string
  run(name: string): Promise<unknown>
}

function NameDialog({ title, action, name = '', run, onClose }: Naming & { onClose(): void }) {
  const [text, setText] = useState(name)
  const [busy, setBusy] = useState(false)
  const [error, setError] = useState('')
  async function submit() {
    setBusy(true)
    try {
      const given = text.trim()
      // The file would be open under a path that no tree knows, beside another draft of it.
      if (given.split(/[\\/]/).some((part) => /^\.{0,2}$/.test(part))) throw new Error('в имени лишняя «/» или точка')
      await run(given)
      onClose()
    } catch (failure) {
      setError(messageOf(failure))
      setBusy(false)
    }
  }
  return (
    <Dialog title={title} onClose={onClose} busy={busy} width={380}>
      <div className="files-naming">
        <TextEntry
          autoFocus
          label="Имя"
          value={text}
          onChange={setText}
          action={action}
          busy={busy}
          onSubmit={submit}
        />
      </div>
      {error && <Notice kind="fail">{error}</Notice>}
    </Dialog>
  )
}

const askName = (naming: Naming) => showOverPage((close) => <NameDialog {...naming} onClose={close} />)

async function requireFree(path: string): Promise<void> {
  if ((await yelto.fsStat(path)).exists) throw new Error('такое имя уже занято')
}

const UNSAVED = 'Сначала сохраните или отмените правки'

const isIn = (path: string, file: string): boolean => file === path || holds(path, file)

const hasDrafts = (path: string): boolean =>
  Object.values(useFiles.getState().docs).some((doc) => isEdited(doc) && isIn(path, doc.path))

interface Target {
  path: string
  isFolder: boolean
  /** The project's own folder, which stays where it is. */
  isRoot?: boolean
}

/** What the user does with a file or folder of the tree. `onMade`: there is something new in the folder. */
export function showEntryMenu(
  at: { x: number; y: number },
  { path, isFolder, isRoot }: Target,
  onOpen: FileListProps['onOpen'],
  onMade?: () => void,
): void {
  const name = baseName(path)
  const parent = path.slice(0, path.length - name.length)
  const folder = isFolder ? path + (/[\\/]$/.test(path) ? '' : path.includes('\\') ? '\\' : '/') : parent
  const disabled = hasDrafts(path) && UNSAVED

  const entries: MenuEntry[] = [
    {
      label: 'Новый файл…',
      run: () =>
        askName({
          title: 'Новый файл',
          action: 'Создать',
          async run(given) {
            await requireFree(folder + given)
            await showNamed(given)
            const written = await yelto.fsWrite(folder + given, '')
            if (!written.ok) throw new Error(written.error)
            onMade?.()
            onOpen(folder + given, 'last')
          },
        }),
    },
    {
      label: 'Новая папка…',
      run: () =>
        askName({
          title: 'Новая папка',
          action: 'Создать',
          async run(given) {
            await requireFree(folder + given)
            await showNamed(given)
            await yelto.fsMkdir(folder + given)
            onMade?.()
          },
        }),
    },
    'separator',
    {
      label: 'Копировать путь',
      run: () => void yelto.clipboardWrite(path).catch(tellWhy('Скопировать не удалось')),
    },
    { label: 'Показать в папке', run: () => yelto.showItemInFolder(path) },
  ]
  if (!isRoot) {
    entries.push(
      'separator',
      {
        label: 'Переименовать…',
        disabled,
        run: () =>
          askName({
            title: 'Переименовать',
            action: 'Переименовать',
            name,
            async run(given) {
              await showNamed(given)
              await yelto.fsRename(path, parent + given)
              for (const [paneId, shown] of Object.entries(useShownFiles.getState())) {
                if (isIn(path, shown.path)) showFile(paneId, parent + given + shown.path.slice(path.length))
              }
            },
          }),
      },
      {
        label: 'Удалить в корзину',
        confirm: `Удалить «${name}»?`,
        danger: true,
        disabled,
        run: () => void yelto.fsDelete(path).catch(tellWhy('Не удалено')),
      },
    )
  }
  showOverPage((close) => <Menu at={at} label="Действия с файлом" entries={entries} onClose={close} />)
}
