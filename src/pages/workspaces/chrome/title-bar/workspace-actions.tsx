import { type MouseEvent, useEffect } from 'react'
import { Icon } from '#pages/kit/icons'
import { Button, IconButton, MenuButton, tip } from '#pages/kit/ui'
import { useChromeStore } from '#pages/model/modes'
import { activePaneId } from '#pages/model/records'
import { useSettingsStore } from '#pages/model/settings'
import type { Workspace } from '#shared/state'
import { around } from '../../views/around.ts'
import { frame, type QuickItem } from '../frame.ts'
import { useHotkey } from '../use-hotkey.ts'
import { workspaceMenu } from '../workspace-menu.ts'

interface Props {
  workspace: Workspace
  popout: boolean
}

/** More folders than this make the list of sessions slow and tell nothing new. */
const MAX_FOLDERS = 12

function prefetchSessions({ root, panes }: Workspace): void {
  const folders = new Set(panes.flatMap(({ cwd }) => (cwd && cwd !== root ? [cwd] : [])))
  frame.prefetchSessions(root, [...folders].sort().slice(0, MAX_FOLDERS))
}

export function WorkspaceActions({ workspace, popout }: Props) {
  const { VoiceControl, AddAgentButton } = frame
  const { LimitGauges } = around
  const settings = useSettingsStore((store) => store.settings)
  const laptop = frame.useLaptopEngine()
  const taskBoxOn = around.useTaskBox(workspace.id)
  const quickBar = frame.quickBar(settings, popout, frame.quickActionOffered)

  useEffect(() => frame.detectEngines(), [])

  return (
    <div className="title-actions">
      {LimitGauges && <LimitGauges />}
      {laptop && (
        <Button
          kind="quiet"
          icon="claude"
          className="title-quick"
          aria-label="Claude Pro · ноутбук"
          disabled={!workspace.root}
          {...tip('Вторая Pro-подписка на ноутбуке · те же файлы проекта на ПК · свой прокси')}
          onClick={() => laptop.launch(workspace.id)}
        >
          <span>Pro · ноутбук</span>
        </Button>
      )}
      {VoiceControl && settings.quickBarVoice !== false && <VoiceControl paneId={activePaneId(workspace)} />}
      {quickBar.map((item) => (
        <QuickButton key={item.id} item={item} workspace={workspace} />
      ))}
      {frame.has('sessions') && !quickBar.some(({ id }) => id === 'sessions') && (
        <SessionsButton workspace={workspace} />
      )}
      <MenuButton
        icon="more"
        label="Действия воркспейса"
        align="end"
        entries={() => {
          prefetchSessions(workspace)
          return workspaceMenu(workspace, popout, taskBoxOn)
        }}
      />
      {AddAgentButton && <AddAgentButton workspace={workspace} />}
    </div>
  )
}

function QuickButton({ item, workspace }: { item: QuickItem; workspace: Workspace }) {
  const { AgentPullButton } = frame
  const { id, icon, short, hint } = item
  const shown = useChromeStore(({ drawer, promptsOpen }) => drawer === id || (id === 'prompts' && promptsOpen))
  const face = (
    <>
      <Icon name={id === 'layout' && workspace.layoutMode === 'canvas' ? 'canvas' : icon} />
      {short && <span>{short}</span>}
    </>
  )
  const agent = id === 'add-claude' ? 'claude' : id === 'add-codex' ? 'codex' : undefined
  if (agent && AgentPullButton) {
    return (
      <AgentPullButton
        agent={agent}
        workspaceId={workspace.id}
        title={hint}
        disabled={!workspace.root}
        onLaunch={(count) => frame.launchAgents(workspace.id, agent, count)}
      >
        {face}
      </AgentPullButton>
    )
  }
  return (
    <Button
      kind="quiet"
      className="title-quick"
      aria-label={short || hint}
      aria-pressed={shown || undefined}
      {...tip(hint)}
      data-forward-click={id === 'sessions' || undefined}
      onMouseEnter={id === 'sessions' ? () => prefetchSessions(workspace) : undefined}
      onClick={() => frame.quickAction(id)}
    >
      {face}
    </Button>
  )
}

function SessionsButton({ workspace }: { workspace: Workspace }) {
  const shown = useChromeStore(({ drawer }) => drawer === 'sessions')
  const hotkey = useHotkey('sessions')
  const prefetch = () => prefetchSessions(workspace)

  function toggle({ detail }: MouseEvent) {
    // A double click would open the drawer and close it again.
    if (detail <= 1) frame.quickAction('sessions')
  }

  return (
    <IconButton
      icon="sessions"
      label="Сессии — прошлые беседы проекта во всех CLI"
      aria-label="Сессии"
      hotkey={hotkey}
      pressed={shown}
      data-forward-click
      onMouseEnter={prefetch}
      onFocusCapture={prefetch}
      onClick={toggle}
    />
  )
}
