import { Icon } from '#pages/kit/icons'
import { Button, Notice, Segmented, tip } from '#pages/kit/ui'
import type { ProviderId } from '#shared/programs/sessions'
import type { Workspace } from '#shared/window/state'
import { PROVIDERS, providerLabel } from '../programs.ts'
import { launchOf } from '../rows.ts'
import type { SessionPrefs } from '../store/lists.ts'
import { useSessionStore } from '../store/store.ts'
import type { ShownList } from './use-session-list.ts'

interface PartProps {
  list: ShownList
  prefs: SessionPrefs
  onPrefs(change: Partial<SessionPrefs>): void
}

export function Filters({ workspace, list, prefs, onPrefs }: PartProps & { workspace: Workspace }) {
  const programs = [...new Set(list.rows.map(launchOf))]
  const chip = (filter: string) =>
    ({
      role: 'radio',
      size: 'small',
      kind: prefs.filter === filter ? 'plain' : 'quiet',
      'aria-checked': prefs.filter === filter,
      onClick: () => onPrefs({ filter }),
    }) as const
  return (
    <>
      <div className="sessions-scope">
        <Segmented
          label="Чьи беседы показывать"
          value={prefs.onlyHere ? 'here' : 'all'}
          options={[
            { value: 'here', label: workspace.name, title: `Беседы этого проекта: ${workspace.root}` },
            { value: 'all', label: 'Все проекты', title: 'Беседы из всех папок' },
          ]}
          onChange={(scope) => onPrefs({ onlyHere: scope === 'here' })}
        />
        <Button
          size="small"
          aria-pressed={prefs.background}
          onClick={() => onPrefs({ background: !prefs.background })}
          {...tip('Фоновые запуски: claude -p и codex exec из автоматизаций, сабагенты. Обычно это шум.')}
        >
          Фоновые{list.hiddenBackground > 0 && ` ${list.hiddenBackground}`}
        </Button>
      </div>
      {(programs.length > 1 || prefs.filter !== 'all') && (
        <div className="sessions-programs" role="radiogroup" aria-label="Каким CLI">
          <Button {...chip('all')}>Все</Button>
          {programs.map((provider) => (
            <Button key={provider} {...chip(provider)}>
              <Icon name={PROVIDERS[provider].icon} size={12} />
              {providerLabel(provider)}
            </Button>
          ))}
        </div>
      )}
    </>
  )
}

const incomplete = (failed: readonly ProviderId[]): string =>
  failed.length > 0
    ? `Не удалось опросить: ${failed.map(providerLabel).join(', ')} — список может быть неполным.`
    : 'Часть CLI опросить не вышло — список может быть неполным.'

export function Notes({ list: { entry, error }, note }: { list: ShownList; note: string }) {
  const picker = useSessionStore((store) => store.picker)
  const trouble = error ?? (entry?.degraded && incomplete(entry.failed))
  return (
    <>
      {picker && <Notice>Выберите беседу — она откроется новой панелью.</Notice>}
      {note && <Notice>{note}</Notice>}
      {trouble && <Notice kind="warn">{trouble}</Notice>}
      {entry?.partial && (
        <Notice>У проекта много копий: здесь беседы восьми его папок. Остальные — в списке «Все проекты».</Notice>
      )}
      {!!entry?.unreadable && (
        <div {...tip('Файл занят другой программой (например антивирусом) или недоступен; обновите список позже.')}>
          <Notice kind="warn">Не прочитано файлов бесед: {entry.unreadable}</Notice>
        </div>
      )}
    </>
  )
}

export const SearchEverywhere = ({ onPrefs }: Pick<PartProps, 'onPrefs'>) => (
  <Button kind="link" onClick={() => onPrefs({ onlyHere: false })}>
    Искать во всех проектах
  </Button>
)

function whyEmpty({ entry, rows, error, hiddenBackground }: ShownList, prefs: SessionPrefs, query: string): string {
  if (!entry) return error === undefined ? 'Загрузка истории…' : 'Список не загрузился.'
  const { label } = PROVIDERS[prefs.filter as ProviderId] ?? PROVIDERS.generic
  // The choice may be weeks old, and forgotten.
  const chosen = rows.length > 0 && prefs.filter !== 'all' ? ` Показаны только сессии ${label} — выберите «Все».` : ''
  if (query) return `Ничего не нашлось по «${query}».${chosen}`
  if (!entry.exists && !entry.degraded && rows.length === 0) {
    return 'Для этой папки ещё нет истории. Запустите Claude или Codex в воркспейсе — и беседы появятся здесь.'
  }
  const text = rows.length > 0 ? `Сессий ${label} здесь нет — выберите «Все».` : 'Сохранённых сессий пока нет.'
  return !prefs.background && hiddenBackground > 0 ? `${text} Фоновых запусков скрыто: ${hiddenBackground}.` : text
}

export const NoRows = ({ list, prefs, query, onPrefs }: PartProps & { query: string }) => (
  <p className="drawer-hint sessions-empty">
    {whyEmpty(list, prefs, query)} {list.entry && query && prefs.onlyHere && <SearchEverywhere onPrefs={onPrefs} />}
  </p>
)
