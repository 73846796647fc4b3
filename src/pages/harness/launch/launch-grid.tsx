import { type KeyboardEvent, useEffect, useLayoutEffect, useRef, useState } from 'react'
import { Icon, type IconName } from '#pages/kit/icons'
import { FIRST_CLICK_ONLY, IconButton, tip } from '#pages/kit/ui'
import { isTypingElsewhere, useWorkspaceVisible } from '#pages/terminal'
import { Logo } from '#pages/workspaces/chrome'
import { baseName, offeredKinds } from '#pages/workspaces/views'
import type { AgentKind, Workspace } from '#shared/state'
import { openPane } from '../add/open-panes.ts'
import { bridge } from '../bridge.ts'
import { type EngineCard, installCommand, installText, LAPTOP } from '../engines/cards.tsx'
import { launchEnginePane, useEnginesStore } from '../engines/store.ts'
import { AgentPullButton } from '../pull/pull-button.tsx'
import { launchAgentBatch } from '../pull/queue.ts'
import { bumpQuickAction } from '../quick/quick-actions.ts'
import { type Ask, LaunchAsk } from './launch-ask.tsx'
import { LaunchRecent } from './launch-recent.tsx'
import { launchWithPrompt } from './launch-with-prompt.ts'
import { WorkspaceFolder } from './workspace-folder.tsx'
import './launch-grid.css'

/** The name that a workspace gets before the user has thought of one. */
const UNNAMED = 'Новый воркспейс'

/** The first screen of a workspace without panes. */
export function LaunchGrid({ workspace }: { workspace: Workspace }) {
  const { root, name, folderSetupPending } = workspace
  const screen = useRef<HTMLElement>(null)
  const visible = useWorkspaceVisible()
  const [choosingFolder, setChoosingFolder] = useState(false)
  const [missingId, setMissingId] = useState<string>()
  const { engines, loading, detect } = useEnginesStore()
  const missing = engines.find(({ id, found }) => id === missingId && found === false)

  useEffect(() => void detect(), [detect])
  // biome-ignore lint/correctness/useExhaustiveDependencies: the folder's section takes the focus away with it
  useLayoutEffect(() => {
    // Like a terminal that comes into view. From here the next Tab leads to the cards; a card itself would start with a stray Enter.
    if (visible && !isTypingElsewhere()) screen.current?.focus({ preventScroll: true })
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
                Начать йелт-кодинг в <em>{baseName(root)}</em>
              </>
            )}
          </h1>
        </header>
        {folderSetupPending && <WorkspaceFolder workspace={workspace} onBusyChange={setChoosingFolder} />}
        <Cards workspace={workspace} disabled={!root || choosingFolder} onMissing={setMissingId} />
        {missing && <InstallLine key={missing.id} engine={missing} />}
        <LaunchRecent workspace={workspace} />
        <button type="button" className="launch-check" disabled={loading} onClick={() => void detect(true)}>
          <Icon name="refresh" size={12} />
          {loading ? 'Проверяю…' : 'Проверить снова'}
        </button>
      </div>
    </section>
  )
}

interface PlainCard {
  kind: AgentKind
  name: string
  icon: IconName
  hint: string
  /** The quick action that a use counts for. */
  counts?: string
}

const PLAIN: readonly PlainCard[] = [
  { kind: 'shell', name: 'Терминал', icon: 'terminal', hint: 'Чистый shell в папке проекта', counts: 'add-shell' },
  {
    kind: 'browser',
    name: 'Браузер',
    icon: 'browser',
    hint: 'Встроенный браузер проекта: свои логины, один на воркспейс',
    counts: 'add-browser',
  },
  { kind: 'files', name: 'Файлы', icon: 'file', hint: 'Файлы проекта и редактор' },
  {
    kind: 'phone',
    name: 'Телефон',
    icon: 'phone',
    hint: 'Экран iPhone или Android: мышь и агенты',
    counts: 'add-phone',
  },
]

/** Arrow keys move between the cards as they lie on the screen. */
function moveFocus(event: KeyboardEvent<HTMLElement>): void {
  const cards = [...event.currentTarget.querySelectorAll<HTMLElement>('.launch-card')]
  const here = cards.indexOf(document.activeElement as HTMLElement)
  const columns = cards.filter((card) => card.getBoundingClientRect().top === cards[0]?.getBoundingClientRect().top)
  const step = { ArrowRight: 1, ArrowLeft: -1, ArrowDown: columns.length, ArrowUp: -columns.length }[event.key]
  const next = step && here >= 0 ? cards[here + step] : undefined
  if (!next) return
  event.preventDefault()
  next.focus()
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
  const offered = offeredKinds()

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
      <fieldset disabled={disabled} aria-label="Выбрать агента или инструмент" onKeyDown={moveFocus}>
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
        {PLAIN.filter(({ kind }) => offered.includes(kind)).map(({ kind, name, icon, hint, counts }) => (
          <div key={kind} className="launch-cell">
            <button
              type="button"
              className="launch-card"
              {...tip(hint)}
              onClick={() => {
                if (counts) bumpQuickAction(counts)
                openPane(workspace, kind)
              }}
            >
              <Icon name={icon} size={16} />
              <span>{name}</span>
            </button>
          </div>
        ))}
      </fieldset>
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

const missingText = ({ label }: EngineCard) => `${label} не найден в PATH. Установить: `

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
  const title = found === false ? missingText(engine) + installText(engine) : `${label}: запустить в папке проекта`
  const face = (
    <>
      <span style={{ color }}>{glyph}</span>
      <span>{label}</span>
    </>
  )
  return (
    <div ref={cell} className="launch-cell" data-asked={asked || undefined} data-absent={!found || undefined}>
      {kind === 'custom' ? (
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

function InstallLine({ engine }: { engine: EngineCard }) {
  const [copied, setCopied] = useState(false)

  async function copy() {
    try {
      await bridge().clipboardWrite?.(installCommand(engine))
      setCopied(true)
    } catch {
      // The button keeps its name: nothing was copied.
    }
  }

  return (
    <p className="launch-install" role="status">
      <span>
        {missingText(engine)}
        <code>{installText(engine)}</code>
      </span>
      <button type="button" className="launch-link" onClick={copy}>
        {copied ? 'Скопировано' : 'Скопировать'}
      </button>
    </p>
  )
}
