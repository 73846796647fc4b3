import { useDeferredValue, useMemo, useRef, useState } from 'react'
import { knows } from '#pages/kit/system'
import { askUser, Button, Notice, TextInput } from '#pages/kit/ui'
import { Integrations } from '#pages/project/integrations'
import type { TrackerItem } from '#shared/project/integrations'
import { TaskCleanup } from '../cleanup.tsx'
import { ExecutionStatus } from '../execution-status.tsx'
import { Fold } from '../fold.tsx'
import { engineOf, useDraft, withItem, withRoot } from '../form/draft.ts'
import { TaskForm } from '../form/task-form.tsx'
import { ProjectSetup } from '../project-setup.tsx'
import { useBoard } from './board-store.ts'
import { Columns } from './columns.tsx'
import { shownOf } from './shown.ts'
import { TeamCard } from './team-card.tsx'
import '../tasks.css'

/** Fewer are seen at a glance. */
const MANY_TASKS = 10

/** The question stands in a window of its own. */
const ANSWER_FIRST = 'Сначала ответьте на вопрос о задаче, которая запускается'
const WAIT = 'Подождите: ещё выполняется предыдущее действие с задачами'

type Open = 'integrations' | 'setup'

export function Board() {
  const { loaded, tasks, teams, issues, busy, question, error, teamId } = useBoard()
  const draft = useDraft()
  const [open, setOpen] = useState<Readonly<Partial<Record<Open, boolean>>>>({})
  const show = (part: Open, on: boolean) => setOpen((now) => ({ ...now, [part]: on }))

  const [search, setSearch] = useState('')
  const wanted = useDeferredValue(search.trim())
  const shown = useMemo(() => shownOf({ tasks, teams, teamId }, wanted), [tasks, teams, teamId, wanted])
  const isNothingFound = wanted !== '' && Object.values(shown).every(({ length }) => length === 0)

  const header = useRef<HTMLElement>(null)
  function closeForm() {
    draft.set({ open: false })
    // The cards stand where the top of the long form was.
    header.current?.scrollIntoView({ block: 'nearest' })
  }

  const { open: formOpen, root, title, instruction } = draft.draft

  async function importItem(item: TrackerItem) {
    const isBegun = `${title}${instruction}`.trim() !== ''
    const warning = {
      text: 'В черновике новой задачи уже есть текст. Заменить его?',
      confirm: 'Заменить',
      danger: true,
    }
    if (!isBegun || (await askUser(warning))) draft.edit({ open: true, ...withItem(item) })
  }

  return (
    <section className="task-board" aria-label="Задачи проекта">
      <header ref={header}>
        <h2>Задачи</h2>
        <small>Отдельная ветка → проверка → результат</small>
        <Button
          icon={formOpen ? undefined : 'plus'}
          disabled={busy !== '' && (question ? ANSWER_FIRST : WAIT)}
          aria-expanded={formOpen}
          onClick={() => draft.set({ open: !formOpen })}
        >
          {formOpen ? 'Закрыть' : 'Новая задача'}
        </Button>
      </header>
      {error && <Notice kind="fail">{error}</Notice>}
      <div className="task-service">
        <ExecutionStatus />
        {knows('integrationsList') && (
          <Button kind="quiet" size="small" icon="plugin" onClick={() => show('integrations', true)}>
            GitHub / GitLab / Jira / Linear / Sentry
          </Button>
        )}
        {knows('taskOrphanCandidates') && tasks.length > 0 && (
          <TaskCleanup roots={[...new Set(tasks.map((task) => task.root))]} />
        )}
        {issues.map(({ file, message, preserved }) => (
          <Fold key={file} className="task-issue" summary={message}>
            <p className="task-text">{preserved ? `${file}\nОригинал: ${preserved}` : file}</p>
          </Fold>
        ))}
      </div>
      {formOpen && <TaskForm state={draft} onClose={closeForm} onProjectSetup={() => show('setup', true)} />}
      {loaded && tasks.length === 0 && !formOpen && (
        <p className="task-hint">Поставьте задачу. Исходный проект останется нетронутым до приёмки.</p>
      )}
      {(tasks.length >= MANY_TASKS || search) && (
        <TextInput
          type="search"
          className="task-search"
          label="Найти задачу"
          placeholder="Найти задачу: слова из названия, папка, ветка"
          value={search}
          onChange={setSearch}
        />
      )}
      {isNothingFound && <p className="task-hint">Ничего не найдено.</p>}
      {shown.teams.length > 0 && (
        <div className="task-teams">
          {shown.teams.map((team) => (
            <TeamCard key={team.id} team={team} />
          ))}
        </div>
      )}
      <Columns tasks={shown.tasks} endedTeams={shown.endedTeams} teams={teams} />
      {open.setup && (
        <ProjectSetup
          root={root}
          engine={engineOf(draft.draft)}
          instruction={instruction}
          onClose={() => show('setup', false)}
          onReady={(folder) => {
            draft.edit(withRoot(folder))
            // It may say that the folder was not ready.
            useBoard.setState({ error: '' })
            show('setup', false)
          }}
        />
      )}
      {open.integrations && (
        <Integrations root={root || undefined} onClose={() => show('integrations', false)} importItem={importItem} />
      )}
    </section>
  )
}
