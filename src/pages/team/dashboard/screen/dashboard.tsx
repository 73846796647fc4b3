import { useDeferredValue, useState } from 'react'
import { Icon, type IconName } from '#pages/kit/icons'
import { Badge, Button, ErrorBoundary, lazyView, tip } from '#pages/kit/ui'
import { resolveBackground, useBackgroundStyle } from '#pages/model/backgrounds'
import { useSettingsStore } from '#pages/model/settings'
import { mainCanvasSize, useStore } from '#pages/model/workspaces'
import { TaskBoard } from '#pages/team/tasks'
import { WorkspaceBackgroundPicker } from '#pages/window/workspaces'
import type { Workspace } from '#shared/window/state'
import { AgentQueue } from '../queue/agent-queue.tsx'
import { ResumeTurns } from '../resume/resume-turns.tsx'
import { ActivityList } from './activity-list.tsx'
import { WorkspaceCard } from './workspace-card.tsx'
import './dashboard.css'

/** A card's height with its gap, and the most that stand in a row. */
const CARD_STEP = 108
const MOST_COLUMNS = 3

const DashboardStats = lazyView(async () => (await import('./dashboard-stats.tsx')).DashboardStats)

const Tile = (props: { icon: IconName; label: string; hint: string; onClick(): void }) => (
  <button type="button" className="dash-tile" {...tip(props.hint)} onClick={props.onClick}>
    <Icon name={props.icon} />
    {props.label}
  </button>
)

function Tiles() {
  const onCanvas = useStore(mainCanvasSize)
  const { openNewWorkspace, openMainCanvas } = useStore.getState()
  return (
    <>
      <Tile icon="plus" label="Новый воркспейс" hint="Создать новый воркспейс" onClick={openNewWorkspace} />
      {onCanvas > 0 && (
        <Tile
          icon="grid"
          label={`Главный холст · ${onCanvas}`}
          hint="Сводный экран: терминалы со всех воркспейсов на одном холсте"
          onClick={openMainCanvas}
        />
      )}
    </>
  )
}

/** The first screen of a working day: who waits, where the work is, and how it has gone. */
export function Dashboard() {
  const workspaces = useStore((store) => store.workspaces)
  const settings = useSettingsStore((store) => store.settings)
  const [archiveOpen, setArchiveOpen] = useState(false)
  const [pickingFor, setPickingFor] = useState<string>()
  const { backgroundDim, backgroundBlur } = settings
  const background = useBackgroundStyle(resolveBackground(undefined, settings), backgroundDim, backgroundBlur)

  // The first picture has only the cards that the window has room for; the others follow at once.
  const drawn = useDeferredValue(Number.POSITIVE_INFINITY, Math.floor(innerHeight / CARD_STEP) * MOST_COLUMNS)

  const open = workspaces.filter(({ archived }) => !archived)
  const archive = workspaces.filter(({ archived }) => archived)
  const picking = workspaces.find(({ id }) => id === pickingFor)
  const card = (workspace: Workspace) => (
    <WorkspaceCard key={workspace.id} workspace={workspace} onBackground={setPickingFor} />
  )

  return (
    <main className="dashboard backdrop" style={background} data-key-region>
      <div className="dash-scroll">
        <div className="dash-body">
          <header className="dash-intro">
            <h1>Ваше рабочее пространство</h1>
            <p>
              {open.length > 0
                ? 'Продолжите работу над проектом или создайте новый.'
                : 'Выберите папку проекта и добавьте первого агента.'}
            </p>
          </header>
          <ErrorBoundary silent>
            <ResumeTurns />
          </ErrorBoundary>
          <ErrorBoundary silent>
            <AgentQueue />
          </ErrorBoundary>
          <ErrorBoundary silent>
            <TaskBoard />
          </ErrorBoundary>
          <ActivityList />
          <section aria-label="Воркспейсы">
            <h2 className="dash-label">Воркспейсы</h2>
            <div className="dash-grid">
              {open.slice(0, drawn).map(card)}
              <Tiles />
            </div>
          </section>
          {archive.length > 0 && (
            <section className="dash-archive">
              <Button kind="quiet" aria-expanded={archiveOpen} onClick={() => setArchiveOpen(!archiveOpen)}>
                <span aria-hidden>{archiveOpen ? '▾' : '▸'}</span> Архив <Badge>{archive.length}</Badge>
              </Button>
              {archiveOpen && <div className="dash-grid">{archive.map(card)}</div>}
            </section>
          )}
          <DashboardStats />
        </div>
      </div>
      {picking && <WorkspaceBackgroundPicker workspace={picking} onClose={() => setPickingFor(undefined)} />}
    </main>
  )
}
