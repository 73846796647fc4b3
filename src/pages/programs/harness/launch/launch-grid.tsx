import { useEffect, useLayoutEffect, useRef, useState } from 'react'
import { baseName } from '#pages/kit/format'
import { Icon, Logo } from '#pages/kit/icons'
import { isInField } from '#pages/kit/keyboard'
import { Button, FIRST_CLICK_ONLY, IconButton, List, tip } from '#pages/kit/ui'
import { OFFERED_KINDS, useWorkspaceVisible } from '#pages/model/panes'
import {
  type EngineCard,
  InstallHelp,
  installInTerminal,
  LAPTOP,
  NOT_INSTALLED,
  useEnginesStore,
} from '#pages/model/programs'
import { UNNAMED } from '#pages/model/workspaces'
import { LaunchRecent } from '#pages/programs/conversations'
import { isHarnessId } from '#shared/programs/harness'
import type { Workspace } from '#shared/window/state'
import { launchEnginePane } from '../add/engine-pane.ts'
import { openAgentPane, openPane } from '../add/open-panes.ts'
import { AgentPullButton } from '../pull/pull-button.tsx'
import { launchAgentBatch } from '../pull/queue.ts'
import { type Ask, LaunchAsk } from './launch-ask.tsx'
import { launchWithPrompt } from './launch-with-prompt.ts'
import { WorkspaceFolder } from './workspace-folder.tsx'
import './launch-grid.css'

/** The first screen of a workspace without panes. */
export function LaunchGrid({ workspace }: { workspace: Workspace }) {
  const { root, name, folderSetupPending } = workspace
  const screen = useRef<HTMLElement>(null)
  const visible = useWorkspaceVisible()
  const [choosingFolder, setChoosingFolder] = useState(false)
  const [missingId, setMissingId] = useState<string>()
  const { engines, loading, detect } = useEnginesStore()
  const isNewcomer = !engines.some(({ found }) => found !== false)
  const missing = engines.find(({ id, found }) => id === (missingId ?? (isNewcomer && 'claude')) && found === false)

  useEffect(() => void detect(), [detect])
  // biome-ignore lint/correctness/useExhaustiveDependencies: the folder's section takes the focus away with it
  useLayoutEffect(() => {
    // Like a terminal that comes into view. From here the next Tab leads to the cards; a card itself would start with a stray Enter.
    if (visible && !isInField()) screen.current?.focus({ preventScroll: true })
  }, [visible, folderSetupPending])

  return (
    <section ref={screen} className="launch" tabIndex={-1} aria-label="Начало работы">
      <div className="launch-body">
        <header className="launch-hero">
          <p>
            <Logo />
            YeltoCode
          </p>
          <h1>
            {name === UNNAMED || !root ? (
              'С чего начнём?'
            ) : (
              <>
                Начать <span>йелт-кодинг</span> в <em>{baseName(root)}</em>
              </>
            )}
          </h1>
        </header>
        {folderSetupPending && <WorkspaceFolder workspace={workspace} onBusyChange={setChoosingFolder} />}
        <Cards workspace={workspace} disabled={!root || choosingFolder} onMissing={setMissingId} />
        {missing && <InstallLine key={missing.id} engine={missing} workspace={workspace} isFirst={isNewcomer} />}
        <LaunchRecent workspace={workspace} />
        <Button kind="quiet" className="launch-check" disabled={loading} onClick={() => void detect(true)}>
          <Icon name="refresh" size={12} />
          {loading ? 'Проверяю…' : 'Проверить снова'}
        </Button>
      </div>
    </section>
  )
}

interface CardsProps {
  workspace: Workspace
  disabled: boolean
  onMissing(engineId: string): void
}

function Cards({ workspace, disabled, onMissing }: CardsProps) {
  const engines = useEnginesStore((store) => store.engines)
  const wrapper = useRef<HTMLDivElement>(null)
  const [ask, setAsk] = useState<Ask>()
  const asking = ask && !ask.closing

  function openAsk(engine: EngineCard, cell: HTMLElement | null) {
    if (!cell || !wrapper.current || (asking && ask.engine.id === engine.id)) return
    const top = cell.getBoundingClientRect().top - wrapper.current.getBoundingClientRect().top
    setAsk({ engine, cell, top, closing: false })
  }

  const closeAsk = () => setAsk((open) => open && { ...open, closing: true })

  function start(engine: EngineCard) {
    if (!workspace.root) return
    if (engine.found === false) onMissing(engine.id)
    else launchEnginePane(workspace.id, engine.id)
  }

  // A double click on a folder ends over the cards: they move up when the folder's section closes.
  return (
    <div ref={wrapper} className="launch-grid" data-asking={asking || undefined} {...FIRST_CLICK_ONLY}>
      <List grid items=".launch-card" disabled={disabled} label="Выбрать агента или инструмент">
        {engines.map((engine) => (
          <EngineCell
            key={engine.id}
            engine={engine}
            workspace={workspace}
            asked={!!asking && ask.engine.id === engine.id}
            onStart={() => start(engine)}
            onAsk={(cell) => openAsk(engine, cell)}
          />
        ))}
        {OFFERED_KINDS.map(
          ({ kind, label, icon, card }) =>
            card && (
              <div key={kind} className="launch-cell">
                <button type="button" className="launch-card" {...tip(card)} onClick={() => openPane(workspace, kind)}>
                  <Icon name={icon} size={16} />
                  <span>{label}</span>
                </button>
              </div>
            ),
        )}
      </List>
      {asking && <div className="launch-shield" />}
      {ask && (
        <LaunchAsk
          key={ask.engine.id}
          ask={ask}
          onClose={closeAsk}
          onClosed={() => setAsk((open) => (open?.closing ? undefined : open))}
          onSubmit={(text) => launchWithPrompt(workspace, ask.engine, text) || closeAsk()}
        />
      )}
    </div>
  )
}

interface EngineCellProps {
  engine: EngineCard
  workspace: Workspace
  asked: boolean
  onStart(): void
  onAsk(cell: HTMLElement | null): void
}

function EngineCell({ engine, workspace, asked, onStart, onAsk }: EngineCellProps) {
  const { id, label, glyph, color, found, kind } = engine
  const cell = useRef<HTMLDivElement>(null)
  const isMissing = found === false
  const title = isMissing
    ? `${label} ${NOT_INSTALLED}: показать, как установить`
    : `${label}: запустить в папке проекта`
  const face = (
    <>
      <span style={{ color }}>{glyph}</span>
      <span>{label}</span>
    </>
  )
  return (
    <div ref={cell} className="launch-cell" data-asked={asked || undefined} data-absent={!found || undefined}>
      {kind === 'custom' || isMissing ? (
        <button type="button" className="launch-card" {...tip(title)} onClick={onStart}>
          {face}
        </button>
      ) : (
        <AgentPullButton
          agent={kind}
          workspaceId={workspace.id}
          className="launch-card"
          title={title}
          onLaunch={(count) => launchAgentBatch(workspace.id, kind, count)}
        >
          {face}
        </AgentPullButton>
      )}
      {found && id !== LAPTOP && (
        <IconButton
          icon="send"
          size={13}
          stroke={1.8}
          label={`Запустить ${label} сразу с запросом`}
          aria-label={`${label}: запустить с запросом`}
          className="launch-ask-open"
          onClick={(event) => {
            event.stopPropagation()
            onAsk(cell.current)
          }}
        />
      )}
    </div>
  )
}

/** In a low window the line appears below the fold, and the click would seem to do nothing. */
const bringIntoView = (line: HTMLElement | null) => void line?.scrollIntoView({ block: 'nearest' })

interface InstallLineProps {
  engine: EngineCard
  workspace: Workspace
  /** No agent program is installed yet. */
  isFirst: boolean
}

function InstallLine({ engine: { id, label, install }, workspace, isFirst }: InstallLineProps) {
  /** The program's own pane waits for it beside the terminal. */
  function start(command: string) {
    if (isHarnessId(id)) openAgentPane(workspace, id)
    void installInTerminal(workspace.id, command)
  }
  return (
    <div ref={bringIntoView} className="launch-install" role="status">
      {isFirst && <p>На этом компьютере пока нет агентов. Выберите карточку и нажмите «Установить».</p>}
      <p>
        <strong>{label}</strong> {NOT_INSTALLED}
      </p>
      {install && <InstallHelp {...install} onInstall={workspace.root ? start : undefined} />}
    </div>
  )
}
