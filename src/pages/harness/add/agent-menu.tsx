import { type KeyboardEvent, type ReactNode, useEffect, useLayoutEffect, useMemo, useRef, useState } from 'react'
import { Icon, type IconName } from '#pages/kit/icons'
import { Popover, tip } from '#pages/kit/ui'
import { openDrawer, useChromeStore } from '#pages/model/modes'
import { offeredKinds } from '#pages/workspaces/views'
import type { AgentKind, Workspace } from '#shared/state'
import { installText, LAPTOP } from '../engines/cards.tsx'
import { launchEnginePane, useEnginesStore } from '../engines/store.ts'
import { neighbours } from '../neighbours.ts'
import { BACKDROP, dismissAndForward } from '../pull/forward.ts'
import { AgentPullButton } from '../pull/pull-button.tsx'
import { launchAgentBatch, type PullAgent } from '../pull/queue.ts'
import { bumpQuickAction } from '../quick/quick-actions.ts'
import { openPane } from './open-panes.ts'
import './agent-menu.css'

/** The menu's top edge, and how far its right edge is from the window's. */
export interface MenuPosition {
  top: number
  right: number
}

interface AgentMenuProps {
  workspace: Workspace
  pos: MenuPosition
  onClose(): void
}

const NO_FOLDER = 'У воркспейса нет папки проекта — агенту негде работать'
/** What a popover keeps between itself and the point where it opens. */
const POPOVER_GAP = 4

interface PlainEntry {
  kind: AgentKind
  name: string
  sub: string
  glyph: IconName | '❯'
  /** The quick action that a use counts for. */
  counts?: string
}

const PLAIN: readonly PlainEntry[] = [
  { kind: 'shell', name: 'Терминал', sub: 'чистый shell в папке проекта', glyph: '❯', counts: 'add-shell' },
  { kind: 'files', name: 'Файлы', sub: 'дерево проекта и редактор', glyph: 'file' },
  { kind: 'community', name: 'Чат и игры', sub: 'окном в воркспейс · 📌 закрепить справа', glyph: 'send' },
  { kind: 'media', name: 'Медиа', sub: 'картинки, видео, звук и PDF', glyph: 'image' },
  {
    kind: 'browser',
    name: 'Браузер воркспейса',
    sub: 'свои логины, один на воркспейс',
    glyph: 'browser',
    counts: 'add-browser',
  },
  {
    kind: 'phone',
    name: 'Телефон',
    sub: 'iPhone или Android: мышь и агенты',
    glyph: 'phone',
    counts: 'add-phone',
  },
]

/** Arrow keys go round the entries. */
function moveFocus(event: KeyboardEvent<HTMLElement>): void {
  const entries = [...event.currentTarget.querySelectorAll<HTMLElement>('button:not(:disabled)')]
  const here = entries.indexOf(document.activeElement as HTMLElement)
  const next = {
    ArrowDown: (here + 1) % entries.length,
    ArrowUp: here <= 0 ? -1 : here - 1,
    Home: 0,
    End: -1,
  }[event.key]
  if (next === undefined) return
  event.preventDefault()
  entries.at(next)?.focus()
}

/** Everything that can be added to a workspace. */
export function AgentMenu({ workspace, pos, onClose }: AgentMenuProps) {
  const list = useRef<HTMLDivElement>(null)
  const at = useMemo(() => ({ x: innerWidth - pos.right, y: pos.top - POPOVER_GAP }), [pos])
  const [byKeyboard] = useState(() => document.activeElement?.matches(':focus-visible'))
  const { engines, detect } = useEnginesStore()
  const { conversations, views } = neighbours
  const noFolder = !workspace.root
  const offered = offeredKinds()
  const missingOpencode = engines.find(({ id, found }) => id === 'opencode' && found === false)
  const missing = missingOpencode && `не найден в PATH · ${installText(missingOpencode)}`

  useEffect(() => void detect(), [detect])
  useLayoutEffect(() => {
    if (byKeyboard) list.current?.querySelector<HTMLElement>('button:not(:disabled)')?.focus()
  }, [byKeyboard])

  /** The menu goes before the entry acts: what that opens must not find it there. */
  const closing = (counted: string | undefined, act: () => void) => () => {
    onClose()
    if (counted) bumpQuickAction(counted)
    act()
  }

  const pull = (agent: PullAgent, name: string) => (
    <AgentPullButton
      agent={agent}
      workspaceId={workspace.id}
      role="menuitem"
      className="agent-entry"
      disabled={noFolder}
      title={noFolder ? NO_FOLDER : undefined}
      onLaunch={(count) => {
        onClose()
        launchAgentBatch(workspace.id, agent, count)
      }}
    >
      <Face
        glyph={<Icon name={agent} size={16} style={{ color: `var(--${agent})` }} />}
        name={name}
        sub={`${agent} в папке проекта`}
      />
    </AgentPullButton>
  )

  return (
    <Popover
      at={at}
      align="end"
      onClose={onClose}
      label="Новая панель"
      role="menu"
      className="agent-menu"
      onKeyDown={moveFocus}
    >
      {/* biome-ignore lint/a11y/noStaticElementInteractions: the keyboard has Escape */}
      {/* biome-ignore lint/a11y/useKeyWithClickEvents: the keyboard has Escape */}
      <div className="agent-menu-backdrop" {...BACKDROP} onClick={(event) => dismissAndForward(event, onClose)} />
      <div ref={list} className="agent-menu-list">
        {pull('claude', 'Claude')}
        {engines.some(({ id, found }) => id === LAPTOP && found) && (
          <Entry
            glyph={<Icon name="claude" size={16} />}
            name="Claude Pro · ноутбук"
            sub="свой прокси · файлы этого проекта на ПК"
            disabled={noFolder}
            onClick={closing(undefined, () => launchEnginePane(workspace.id, LAPTOP))}
          />
        )}
        {pull('codex', 'Codex')}
        <Entry
          glyph={<Icon name="opencode" size={16} />}
          name="OpenCode"
          sub={missing ?? 'opencode в папке проекта'}
          disabled={noFolder}
          hint={noFolder ? NO_FOLDER : missing}
          onClick={closing('add-opencode', () => launchEnginePane(workspace.id, 'opencode'))}
        />
        {conversations && (
          <Entry
            glyph={<Icon name="sessions" size={13} />}
            name="Из сессии…"
            sub="продолжить прошлую беседу — в любом CLI"
            onClick={closing('sessions', () => {
              conversations.showPicker()
              openDrawer('sessions')
            })}
          />
        )}
        <hr />
        {PLAIN.filter(({ kind }) => offered.includes(kind)).map(({ kind, name, sub, glyph, counts }) => (
          <Entry
            key={kind}
            dim
            glyph={glyph === '❯' ? glyph : <Icon name={glyph} size={13} />}
            name={name}
            sub={sub}
            onClick={closing(counts, () => openPane(workspace, kind))}
          />
        ))}
        {views.has('worktree') && (
          <Entry
            dim
            glyph={<Icon name="branch" size={13} />}
            name="Агент в своей ветке"
            sub="git worktree — правки не пересекутся"
            onClick={closing('worktree', () => useChromeStore.getState().setWsModal('worktree'))}
          />
        )}
      </div>
    </Popover>
  )
}

interface FaceProps {
  glyph: ReactNode
  name: string
  sub: string
}

const Face = ({ glyph, name, sub }: FaceProps) => (
  <>
    <span className="agent-entry-glyph" aria-hidden>
      {glyph}
    </span>
    <span className="agent-entry-text">
      {name}
      <small>{sub}</small>
    </span>
  </>
)

interface EntryProps extends FaceProps {
  dim?: boolean
  disabled?: boolean
  hint?: string
  onClick(): void
}

const Entry = ({ dim, disabled, hint, onClick, ...face }: EntryProps) => (
  <button
    type="button"
    role="menuitem"
    className="agent-entry"
    data-dim={dim}
    disabled={disabled}
    onClick={onClick}
    {...(hint && tip(hint))}
  >
    <Face {...face} />
  </button>
)
