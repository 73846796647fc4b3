import { type RefObject, useEffect, useRef, useState } from 'react'
import { Icon } from '#pages/kit/icons'
import { Button, IconButton, tip } from '#pages/kit/ui'
import { useEnginesStore } from '#pages/model/programs'
import { useStore } from '#pages/model/workspaces'
import { HARNESS_CAPS, programCan, programsWith } from '#shared/programs/harness'
import type { Workspace } from '#shared/window/state'
import { AgentPullButton } from '../pull/pull-button.tsx'
import { launchAgentBatch } from '../pull/queue.ts'
import { AgentMenu, type MenuPosition, NO_FOLDER } from './agent-menu.tsx'
import { openAgentPane } from './open-panes.ts'
import './add-buttons.css'

const GAP = 6
const EDGE = 8

function below(element: Element): MenuPosition {
  const { bottom, right } = element.getBoundingClientRect()
  return { top: bottom + GAP, right: Math.max(EDGE, innerWidth - right) }
}

/** The menu of a button, which keeps to its place when the window changes size. */
function useAgentMenu(owner: RefObject<Element | null>) {
  const [pos, setPos] = useState<MenuPosition>()
  const open = pos !== undefined
  useEffect(() => {
    if (!open) return
    const follow = () => owner.current && setPos(below(owner.current))
    addEventListener('resize', follow)
    return () => removeEventListener('resize', follow)
  }, [open, owner])
  return {
    pos,
    open,
    close: () => setPos(undefined),
    toggle: () => setPos(open || !owner.current ? undefined : below(owner.current)),
  }
}

/** In the header of a pane, which is itself there to be dragged. */
export function PaneAddButton({ workspace, className = '' }: { workspace: Workspace; className?: string }) {
  const button = useRef<HTMLButtonElement>(null)
  const { pos, open, close, toggle } = useAgentMenu(button)
  return (
    <>
      <IconButton
        ref={button}
        icon="plus"
        size={13}
        label="Новая панель: агент, терминал, браузер"
        aria-label="Новая панель"
        aria-haspopup="menu"
        aria-expanded={open}
        className={open ? `${className} on` : className}
        onClick={toggle}
      />
      {pos && <AgentMenu workspace={workspace} pos={pos} onClose={close} />}
    </>
  )
}

/** In the title bar: the next agent at one click, everything else behind the caret. */
export function AddAgentButton({ workspace }: { workspace?: Workspace }) {
  return workspace ? <AddToWorkspace workspace={workspace} /> : <AddWorkspace />
}

const AddWorkspace = () => (
  <Button icon="plus" {...tip('Создать новый воркспейс')} onClick={() => useStore.getState().openNewWorkspace()}>
    Воркспейс
  </Button>
)

/** The first agent program that is there; Claude Code, until that is known and when there is none. */
function useFirstAgent() {
  const engines = useEnginesStore((store) => store.engines)
  const isThere = (program: string) => engines.some(({ id, found }) => id === program && found !== false)
  return programsWith('inMenus').find(isThere) ?? 'claude'
}

function AddToWorkspace({ workspace }: { workspace: Workspace }) {
  const agent = useFirstAgent()
  const pair = useRef<HTMLDivElement>(null)
  const { pos, open, close, toggle } = useAgentMenu(pair)
  const title = workspace.root ? `Запустить ${HARNESS_CAPS[agent].short} в папке проекта` : NO_FOLDER
  const face = (
    <>
      <Icon name="plus" />
      Агент
    </>
  )
  return (
    <div ref={pair} className="add-agent">
      {programCan(agent, 'ownKind') ? (
        <AgentPullButton
          agent={agent}
          workspaceId={workspace.id}
          title={title}
          disabled={!workspace.root}
          onLaunch={(count) => {
            close()
            launchAgentBatch(workspace.id, agent, count)
          }}
        >
          {face}
        </AgentPullButton>
      ) : (
        <button
          type="button"
          disabled={!workspace.root}
          {...tip(title)}
          onClick={() => {
            close()
            openAgentPane(workspace, agent)
          }}
        >
          {face}
        </button>
      )}
      <button
        type="button"
        className={open ? 'add-agent-caret on' : 'add-agent-caret'}
        aria-label="Выбрать, что запустить"
        aria-haspopup="menu"
        aria-expanded={open}
        {...tip('Выбрать, что запустить')}
        onClick={toggle}
      >
        <Icon name="chevron-down" size={11} stroke={1.8} />
      </button>
      {pos && <AgentMenu workspace={workspace} pos={pos} onClose={close} />}
    </div>
  )
}
