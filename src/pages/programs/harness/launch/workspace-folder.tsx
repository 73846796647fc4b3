import { type FormEvent, useCallback, useEffect, useId, useRef, useState } from 'react'
import { baseName } from '#pages/kit/format'
import { Icon } from '#pages/kit/icons'
import { openFolder } from '#pages/kit/links'
import { pickFolder } from '#pages/kit/system'
import { Button, List, ListItem, Loaded, Notice, TextInput, tip, useLoad } from '#pages/kit/ui'
import { dropPreparedFolder } from '#pages/model/chats'
import { useSettingsStore } from '#pages/model/settings'
import { useStore } from '#pages/model/workspaces'
import { messageOf } from '#shared/base'
import type { Workspace } from '#shared/window/state'
import { prepareProjectRoot, projectLibraryRoot, resolveFolder } from './project-folder.ts'
import './workspace-folder.css'

interface WorkspaceFolderProps {
  workspace: Workspace
  /** A choice has begun or ended: until then nothing should start in the old folder. */
  onBusyChange(busy: boolean): void
}

const MAX_RECENT = 5

/** The folders of the last other workspaces, the newest first. */
export function recentRoots(workspaces: readonly Workspace[], own: string): string[] {
  const roots = new Set(workspaces.map(({ root }) => root))
  return [...roots]
    .filter((root) => root && root !== own)
    .slice(-MAX_RECENT)
    .reverse()
}

/** Gives a new workspace a folder of its own at once, and lets the user choose another one. */
export function WorkspaceFolder({ workspace, onBusyChange }: WorkspaceFolderProps) {
  const { id, root } = workspace
  const [error, setError] = useState('')
  const [retry, setRetry] = useState(0)
  const [expanded, setExpanded] = useState(false)
  const [busy, setBusy] = useState(false)
  const choosing = useRef(false)
  const libraryId = useId()

  // biome-ignore lint/correctness/useExhaustiveDependencies: each retry is a new try
  useEffect(() => {
    if (root) return
    let current = true
    setError('')
    prepareProjectRoot(id).then(
      (folder) => {
        useStore.getState().setWorkspaceRoot(id, folder, true)
        // Meanwhile the user may have chosen another one, or deleted the workspace.
        dropPreparedFolder({ root: folder, folderSetupPending: true })
      },
      (failure) => current && setError(messageOf(failure)),
    )
    return () => {
      current = false
    }
  }, [id, root, retry])

  /** True once the workspace has the folder. */
  async function choose(ask: () => Promise<string | null | undefined> | string): Promise<boolean> {
    if (choosing.current) return false
    const setChoosing = (on: boolean) => {
      choosing.current = on
      setBusy(on)
      onBusyChange(on)
    }
    setChoosing(true)
    setError('')
    try {
      const path = (await ask())?.trim()
      if (!path) return false
      const folder = await resolveFolder(path)
      if (!folder) throw new Error('Папка не найдена. Проверьте путь или выберите её из списка.')
      useStore.getState().setWorkspaceRoot(id, folder)
      dropPreparedFolder(workspace)
      setExpanded(false)
      return true
    } catch (failure) {
      setError(messageOf(failure))
      return false
    } finally {
      setChoosing(false)
    }
  }

  const waiting = error ? 'Папка пока не выбрана' : 'Готовим папку в библиотеке YeltoCode…'
  return (
    <section className="project-folder" aria-label="Папка проекта" aria-busy={busy}>
      <div className="project-folder-current">
        <Icon name="folder" size={20} />
        <div>
          <small>Папка проекта</small>
          {root ? <span {...tip(root)}>{root}</span> : <span data-none>{waiting}</span>}
        </div>
        <Button disabled={busy} onClick={() => void choose(pickFolder)}>
          Выбрать папку
        </Button>
      </div>
      <p>
        Можно начать здесь или выбрать существующий проект.{' '}
        <Button kind="link" aria-expanded={expanded} aria-controls={libraryId} onClick={() => setExpanded(!expanded)}>
          {expanded ? 'Скрыть' : 'Библиотека и путь'}
        </Button>
      </p>
      <RecentRoots own={root} busy={busy} onChoose={(path) => void choose(() => path)} />
      <div id={libraryId} hidden={!expanded}>
        {expanded && <Library own={root} busy={busy} onChoose={(path) => choose(() => path)} />}
      </div>
      {error && (
        <Notice
          kind="fail"
          action={root ? undefined : { label: 'Повторить создание папки', run: () => setRetry(retry + 1) }}
        >
          {error}
        </Notice>
      )}
    </section>
  )
}

interface ChoiceProps {
  /** The workspace's present folder, which isn't offered. */
  own: string
  busy: boolean
  onChoose(path: string): void
}

function RecentRoots({ own, busy, onChoose }: ChoiceProps) {
  const roots = recentRoots(
    useStore(({ workspaces }) => workspaces),
    own,
  )
  if (roots.length === 0) return null
  const names = roots.map(baseName)
  return (
    <div className="project-folder-recent">
      <small>Недавние</small>
      {roots.map((root, index) => {
        const name = names[index]!
        const ambiguous = names.indexOf(name) !== names.lastIndexOf(name)
        return (
          <button key={root} type="button" disabled={busy} {...tip(root)} onClick={() => onChoose(root)}>
            <span>{name}</span>
            {ambiguous && <small>{root}</small>}
          </button>
        )
      })}
    </div>
  )
}

interface LibraryProps extends ChoiceProps {
  onChoose(path: string): Promise<boolean>
}

async function readLibrary(own: string) {
  const root = await projectLibraryRoot()
  const entries = (await yelto.fsTree(root, '')) ?? []
  return { root, folders: entries.filter(({ kind, path }) => kind === 'dir' && path !== own) }
}

function Library({ own, busy, onChoose }: LibraryProps) {
  const setting = useSettingsStore(({ settings }) => settings.yeltWorkspacesRoot)
  const [path, setPath] = useState('')
  // biome-ignore lint/correctness/useExhaustiveDependencies: the setting names another library
  const load = useLoad(useCallback(() => readLibrary(own), [setting, own]))
  const library = load.value?.root

  async function submit(event: FormEvent) {
    event.preventDefault()
    if (await onChoose(path)) setPath('')
  }

  return (
    <div className="project-library">
      <form onSubmit={submit}>
        <TextInput
          value={path}
          label="Путь к папке проекта"
          placeholder="Вставьте путь к существующей папке"
          onChange={setPath}
        />
        <Button type="submit" disabled={busy || (!path.trim() && 'Сначала вставьте путь к папке')}>
          Выбрать
        </Button>
      </form>
      <h3>
        Библиотека YeltoCode
        {library && (
          <Button kind="link" {...tip(library)} onClick={() => void openFolder(library)}>
            Открыть папку
          </Button>
        )}
      </h3>
      {library && <small className="project-library-path">{library}</small>}
      <Loaded load={load} waiting="Загружаем папки…">
        {({ folders }) =>
          folders.length === 0 ? (
            <p>Здесь будут папки ваших проектов.</p>
          ) : (
            <List grid label="Папки библиотеки" className="project-library-folders" disabled={busy}>
              {folders.map((folder) => (
                <ListItem
                  key={folder.path}
                  sign={<Icon name="folder" size={14} />}
                  label={folder.name}
                  {...tip(folder.path)}
                  onClick={() => void onChoose(folder.path)}
                />
              ))}
            </List>
          )
        }
      </Loaded>
    </div>
  )
}
