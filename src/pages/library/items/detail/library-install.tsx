import { useEffect, useRef, useState } from 'react'
import { knows } from '#pages/kit/system'
import { askUser, Badge, Button, Hint, Notice, tip } from '#pages/kit/ui'
import { useStore } from '#pages/model/workspaces'
import type { CatalogItem, ItemAttachment } from '#shared/library/items'
import { itemName } from '../catalog/item.ts'
import { firstProject, useProjects } from '../catalog/projects.ts'
import type { ChangedPlace } from '../panes/claude-panes.ts'
import { type InstallDraft, InstallForm } from './install-form.tsx'
import { type ChangeKind, type InstallPlace, type Phase, useInstall } from './use-install.ts'

/** What an install means, by what kind of thing the item is. */
function words({ install, kind }: CatalogItem) {
  if (install.via === 'skill-copy') {
    return {
      installed: 'Копии установлены для Claude и Codex. Доступ каждому агенту настраивается выше.',
      done: 'Скилл установлен для Claude и Codex; новые сессии увидят его автоматически.',
    }
  }
  if (kind === 'skill') {
    return { installed: 'Плагин подключён к Claude Code.', done: 'Плагин установлен для Claude Code.' }
  }
  return {
    installed: 'MCP-сервер подключён к Claude Code — он заработает в его терминалах после их перезапуска.',
    done: 'MCP заработает в терминалах Claude Code после их перезапуска.',
    removed: 'Уже запущенные терминалы отпустят сервер после перезапуска.',
  }
}

function beforeInstall(item: CatalogItem): string {
  const asked = 'Спросим, куда подключать, и покажем точную команду до запуска.'
  switch (item.install.via) {
    case 'skill-copy':
      return `«${itemName(item)}» — папка с инструкциями, новых прав агент не получает.`
    case 'plugin':
      return `Плагин может дать агенту новые инструменты, серверы и команды. ${asked}`
    default:
      return asked
  }
}

const placeOf = ({ scope, workspaceId }: ItemAttachment): InstallPlace => {
  if (scope === 'user') return { scope }
  const { workspaces } = useStore.getState()
  return { scope, workspaceId, cwd: workspaces.find(({ id }) => id === workspaceId)?.root ?? '' }
}

/** What the programs say, the last line in view. */
function Lines({ lines }: { lines: readonly string[] }) {
  const list = useRef<HTMLPreElement>(null)
  // biome-ignore lint/correctness/useExhaustiveDependencies: each further line moves the list
  useEffect(() => void list.current?.scrollTo({ top: list.current.scrollHeight }), [lines])
  return (
    <pre ref={list} role="log">
      {lines.join('\n')}
    </pre>
  )
}

function Outcome({ phase, item }: { phase: Phase; item: CatalogItem }) {
  const { done, removed } = words(item)
  if (phase.name === 'done') {
    return (
      <Notice kind="done">
        {phase.kind === 'install' ? `Готово. ${done}` : ['Удалено.', removed].filter(Boolean).join(' ')}
      </Notice>
    )
  }
  if (phase.name !== 'error') return null
  const { error, stderrTail } = phase.failure
  return (
    <>
      <Notice kind="fail">{error || 'Не получилось'}</Notice>
      {stderrTail && (
        <details>
          <summary>Подробности</summary>
          <pre>{stderrTail}</pre>
        </details>
      )}
    </>
  )
}

interface LibraryInstallProps {
  item: CatalogItem
  /** Nothing while that is being looked up. */
  installed: boolean | undefined
  attached: readonly ItemAttachment[]
  /** False while `attached` is being looked up. */
  isKnown: boolean
  /** It could not be found out what is installed. */
  degraded: boolean
  onChanged(kind: ChangeKind, place: ChangedPlace): void
}

/** Installs the item, removes it, and shows how that goes. */
export function LibraryInstall(props: LibraryInstallProps) {
  const { item, installed, attached, isKnown, degraded, onChanged } = props
  const projects = useProjects()
  const { phase, lines, run, show } = useInstall(item, onChanged)
  const [draft, setDraft] = useState<InstallDraft>(() => ({
    scope: projects.length > 0 ? 'project' : 'user',
    workspaceId: firstProject(projects),
    values: {},
  }))
  const name = itemName(item)

  async function remove(from?: ItemAttachment) {
    const where = from && (from.scope === 'user' ? ' во всех проектах' : ` в «${from.label}»`)
    const text = `Удалить «${name}»${where ?? ''}?`
    if (!(await askUser({ text, confirm: 'Удалить', danger: true }))) return
    await run('uninstall', placeOf(from ?? { scope: draft.scope, workspaceId: draft.workspaceId, label: '' }))
  }

  if (!knows('libraryInstall') || !knows('libraryInstalled')) {
    return (
      <div className="lib-stack">
        <div className="lib-actions">
          <Button kind="primary" disabled="Нужна свежая версия приложения">
            Установить
          </Button>
        </div>
        <Hint>Установка появится после обновления приложения — обновите YeltoCode.</Hint>
      </div>
    )
  }

  if (installed && phase.name === 'idle') {
    return (
      <div className="lib-stack">
        <div className="lib-actions">
          <Badge tone="run">Установлено ✓</Badge>
          {attached.length === 0 && isKnown && <Button onClick={() => remove()}>Удалить</Button>}
          {attached.map((place) => (
            <Button
              key={`${place.scope}:${place.workspaceId ?? ''}`}
              onClick={() => remove(place)}
              {...tip(place.scope === 'user' ? 'Удалить из всех проектов' : `Удалить из «${place.label}»`)}
            >
              {attached.length > 1 ? `Удалить: ${place.label}` : 'Удалить'}
            </Button>
          ))}
        </div>
        <Hint>{words(item).installed}</Hint>
      </div>
    )
  }

  if (phase.name === 'form') {
    return (
      <InstallForm
        item={item}
        projects={projects}
        draft={draft}
        onChange={setDraft}
        onInstall={(place, inputs) => run('install', place, inputs)}
        onCancel={() => show('idle')}
      />
    )
  }

  return (
    <div className="lib-stack">
      {phase.name !== 'idle' && (phase.name === 'busy' || lines.length > 0) && <Lines lines={lines} />}
      <Outcome phase={phase} item={item} />
      <div className="lib-actions">
        {phase.name === 'busy' && (
          <>
            <Button onClick={() => void yelto.libraryCancel(item.id)}>Отменить</Button>
            <Button kind="primary" disabled>
              {phase.kind === 'install' ? 'Установка…' : 'Удаление…'}
            </Button>
          </>
        )}
        {phase.name === 'done' && (
          <>
            <Badge tone={phase.kind === 'install' ? 'run' : undefined}>
              {phase.kind === 'install' ? 'Установлено ✓' : 'Удалено'}
            </Badge>
            <Button onClick={() => show('idle')}>Готово</Button>
          </>
        )}
        {(phase.name === 'idle' || phase.name === 'error') && (
          // Another removal begins with the buttons of an installed item.
          <Button
            kind="primary"
            disabled={installed === undefined && 'Смотрю, что уже установлено…'}
            onClick={() => show(phase.name === 'error' && phase.kind === 'uninstall' ? 'idle' : 'form')}
          >
            {phase.name === 'error' ? 'Попробовать снова' : 'Установить'}
          </Button>
        )}
      </div>
      {phase.name === 'idle' && (
        <>
          {degraded && <Hint>Не удалось спросить Claude Code, что уже установлено.</Hint>}
          <Hint>{beforeInstall(item)}</Hint>
        </>
      )}
    </div>
  )
}
