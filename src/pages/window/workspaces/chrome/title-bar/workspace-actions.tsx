import { type MouseEvent, useEffect, useState } from 'react'
import { Icon } from '#pages/kit/icons'
import { Button, IconButton, MenuButton, tip } from '#pages/kit/ui'
import { type QuickAction, quickWorkspaceAction, resolveQuickBar, useHotkey } from '#pages/model/actions'
import { Gauges } from '#pages/model/headers'
import { useChromeStore } from '#pages/model/modes'
import { usePage } from '#pages/model/parts'
import { useEnginesStore } from '#pages/model/programs'
import { useSettingsStore } from '#pages/model/settings'
import { prefetchSessions } from '#pages/programs/conversations'
import { AddAgentButton, AgentPullButton, launchAgentBatch, useLaptopEngine } from '#pages/programs/harness'
import { VoiceControl } from '#pages/voice'
import { programCan } from '#shared/programs/harness'
import type { AppSettings } from '#shared/programs/settings'
import type { Workspace } from '#shared/window/state'
import { workspaceMenu } from '../workspace-menu.ts'

interface Props {
  workspace: Workspace
  popout: boolean
}

export function WorkspaceActions({ workspace, popout }: Props) {
  const settings = useSettingsStore((store) => store.settings)
  const laptop = useLaptopEngine()
  const page = usePage()
  /** From when the pointer came to the bar: a press counts too, and would put another button under the next one. */
  const [kept, keep] = useState<Pick<AppSettings, 'quickBarCounts'>>()
  const quickBar = resolveQuickBar({ ...settings, ...kept }, popout)

  useEffect(() => void useEnginesStore.getState().detect(), [])

  return (
    <div
      className="title-actions"
      onPointerEnter={() => keep(kept ?? { quickBarCounts: settings.quickBarCounts })}
      onPointerLeave={() => keep(undefined)}
    >
      <Gauges />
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
      {settings.quickBarVoice && <VoiceControl />}
      {quickBar.map((item) => (
        <QuickButton key={item.id} item={item} workspace={workspace} />
      ))}
      {!quickBar.some(({ id }) => id === 'sessions') && <SessionsButton workspace={workspace} />}
      <MenuButton
        icon="more"
        label="Действия воркспейса"
        align="end"
        backdrop
        onClickCapture={() => prefetchSessions(workspace)}
        entries={() => workspaceMenu(page, workspace, popout)}
      />
      <AddAgentButton workspace={workspace} />
    </div>
  )
}

function QuickButton({ item, workspace }: { item: QuickAction; workspace: Workspace }) {
  const page = usePage()
  const { id, icon, short, hint, program } = item
  const shown = useChromeStore(({ drawer, promptsOpen }) => drawer === id || (id === 'prompts' && promptsOpen))
  const face = (
    <>
      <Icon name={id === 'layout' && workspace.layoutMode === 'canvas' ? 'canvas' : icon} />
      {short && <span>{short}</span>}
    </>
  )
  if (programCan(program, 'ownKind')) {
    return (
      <AgentPullButton
        agent={program}
        className="ui-button ui-quiet title-quick"
        workspaceId={workspace.id}
        title={hint}
        disabled={!workspace.root}
        onLaunch={(count) => launchAgentBatch(workspace.id, program, count)}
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
      onPointerOver={() => id === 'sessions' && prefetchSessions(workspace)}
      onClick={() => quickWorkspaceAction(page, id)}
    >
      {face}
    </Button>
  )
}

function SessionsButton({ workspace }: { workspace: Workspace }) {
  const page = usePage()
  const shown = useChromeStore(({ drawer }) => drawer === 'sessions')
  const hotkey = useHotkey('sessions')

  function toggle({ detail }: MouseEvent) {
    // A double click would open the drawer and close it again.
    if (detail <= 1) quickWorkspaceAction(page, 'sessions')
  }

  return (
    <IconButton
      icon="sessions"
      label="Сессии — прошлые беседы проекта в Claude Code, Codex и OpenCode"
      aria-label="Сессии"
      hotkey={hotkey}
      pressed={shown}
      data-forward-click
      onPointerOver={() => prefetchSessions(workspace)}
      onFocusCapture={() => prefetchSessions(workspace)}
      onClick={toggle}
    />
  )
}
