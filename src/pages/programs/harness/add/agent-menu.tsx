import { type ReactNode, useEffect, useMemo } from 'react'
import { Icon } from '#pages/kit/icons'
import { ListPopover, tip } from '#pages/kit/ui'
import { bumpQuickAction } from '#pages/model/actions'
import { useChromeStore } from '#pages/model/modes'
import { OFFERED_KINDS, PANE_KINDS } from '#pages/model/panes'
import { isMissing, LAPTOP, MISSING_LINE, useEnginesStore } from '#pages/model/programs'
import { openSessionPicker } from '#pages/programs/conversations'
import { HARNESS_CAPS, type ProgramWith, programCan, programsWith } from '#shared/programs/harness'
import type { Workspace } from '#shared/window/state'
import { AgentPullButton } from '../pull/pull-button.tsx'
import { launchAgentBatch } from '../pull/queue.ts'
import { launchEnginePane } from './engine-pane.ts'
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

export const NO_FOLDER = 'У воркспейса нет папки проекта — агенту негде работать'

/** Below the agents. */
const PLAIN = OFFERED_KINDS.flatMap(({ listed, ...kind }) => (listed ? [{ ...kind, ...listed }] : [])).sort(
  (a, b) => a.order - b.order,
)

/** Everything that can be added to a workspace. */
export function AgentMenu({ workspace, pos, onClose }: AgentMenuProps) {
  const at = useMemo(() => ({ x: innerWidth - pos.right, y: pos.top }), [pos])

  const { engines, detect } = useEnginesStore()
  const noFolder = !workspace.root

  useEffect(() => void detect(), [detect])

  /** The menu goes before the entry acts: what that opens must not find it there. */
  const closing = (counted: string | undefined, act: () => void) => () => {
    onClose()
    if (counted) bumpQuickAction(counted)
    act()
  }

  const title = noFolder ? NO_FOLDER : undefined

  function agentEntry(program: ProgramWith<'inMenus'>) {
    const { short, icon } = HARNESS_CAPS[program]
    const sub = isMissing(program) ? MISSING_LINE : `${program} в папке проекта`
    if (programCan(program, 'ownKind')) {
      return (
        <AgentPullButton
          key={program}
          agent={program}
          workspaceId={workspace.id}
          role="menuitem"
          className="ui-item agent-entry"
          disabled={noFolder}
          title={title}
          onLaunch={(count) => {
            onClose()
            launchAgentBatch(workspace.id, program, count)
          }}
        >
          <Face
            glyph={<Icon name={icon} size={16} style={{ color: PANE_KINDS[program].color }} />}
            name={short}
            sub={sub}
          />
        </AgentPullButton>
      )
    }
    return (
      <Entry
        key={program}
        glyph={<Icon name={icon} size={16} />}
        name={short}
        sub={sub}
        disabled={noFolder}
        hint={title}
        onClick={closing(`add-${program}`, () => launchEnginePane(workspace.id, program))}
      />
    )
  }

  const [first, ...others] = programsWith('inMenus').map(agentEntry)

  return (
    <ListPopover at={at} align="end" backdrop onClose={onClose} label="Новая панель" role="menu" className="agent-menu">
      {first}
      {engines.some(({ id, found }) => id === LAPTOP && found) && (
        <Entry
          glyph={<Icon name="claude" size={16} />}
          name="Claude Pro · ноутбук"
          sub="свой прокси · файлы этого проекта на ПК"
          disabled={noFolder}
          onClick={closing(undefined, () => launchEnginePane(workspace.id, LAPTOP))}
        />
      )}
      {others}
      <Entry
        glyph={<Icon name="sessions" size={13} />}
        name="Из сессии…"
        sub="прошлая беседа Claude, Codex или OpenCode"
        onClick={closing('sessions', openSessionPicker)}
      />
      <hr />
      {PLAIN.map(({ kind, fullLabel, icon, line }) => (
        <Entry
          key={kind}
          glyph={kind === 'shell' ? '❯' : <Icon name={icon} size={13} />}
          name={fullLabel}
          sub={line}
          onClick={closing(`add-${kind}`, () => openPane(workspace, kind))}
        />
      ))}
      <Entry
        glyph={<Icon name="branch" size={13} />}
        name="Агент в своей ветке"
        sub="git worktree — правки не пересекутся"
        onClick={closing('worktree', () => useChromeStore.getState().setWsModal('worktree'))}
      />
    </ListPopover>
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
    <span className="ui-item-text">
      {name}
      <small>{sub}</small>
    </span>
  </>
)

interface EntryProps extends FaceProps {
  disabled?: boolean
  hint?: string
  onClick(): void
}

const Entry = ({ disabled, hint, onClick, ...face }: EntryProps) => (
  <button
    type="button"
    role="menuitem"
    className="ui-item agent-entry"
    disabled={disabled}
    onClick={onClick}
    {...(hint && tip(hint))}
  >
    <Face {...face} />
  </button>
)
