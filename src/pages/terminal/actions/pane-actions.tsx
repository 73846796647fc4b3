import type { MenuEntry, MenuItem } from '#pages/kit/ui'
import { useSettingsStore } from '#pages/model/settings'
import { usePane, useStore } from '#pages/model/workspaces'
import { harnessCaps, harnessOf } from '#shared/harness'
import { SOUND_OFF } from '#shared/settings'
import { isTerminalKind, type Pane, type Workspace } from '#shared/state'
import { addBrowserBeside } from '../links/open-link.ts'
import { neighbours } from '../neighbours.ts'
import { showOverPage } from '../over-page.tsx'
import { isPaneRuntimeStale, usePaneRuntimeStore } from '../pane/runtime-store.ts'
import { agentLabel, agentTooltip, type Program, type ProgramId, programOf, providerLabel } from './agent-label.ts'
import { PaneAgentPopover } from './agent-popover.tsx'
import { SoundPicker } from './sound-picker.tsx'

/** The menu gives the focus back to its button before an entry runs: what the entry opens belongs there too. */
function anchorFor(paneId: string): Element {
  const focused = document.activeElement
  const frame = document.querySelector(`[data-pane-id="${CSS.escape(paneId)}"]`)
  return focused?.closest('[data-pane-id]') ? focused : (frame ?? document.body)
}

function openAgentPopover(workspaceId: string, paneId: string, initialTarget?: ProgramId): void {
  const at = anchorFor(paneId)
  showOverPage((close) => (
    <PaneAgentPopover workspaceId={workspaceId} paneId={paneId} at={at} initialTarget={initialTarget} onClose={close} />
  ))
}

function agentItem(workspaceId: string, pane: Pane, program: Program): MenuItem {
  const runtime = usePaneRuntimeStore.getState().runtime[pane.id]
  const stale = program.id !== 'opencode' && isPaneRuntimeStale(runtime, pane)
  return {
    label: program.id === 'opencode' ? 'Агент и права' : 'Модель и усилия',
    icon: program.icon,
    hint: agentLabel(pane, program) + (stale ? ' ⚡' : ''),
    tooltip: agentTooltip(pane, program, stale ? runtime : undefined),
    run: () => openAgentPopover(workspaceId, pane.id),
  }
}

/** The way back to the program that had the conversation before. */
function backItem(workspaceId: string, pane: Pane, program: Program): MenuItem[] {
  const links = neighbours.conversations?.linksOf(pane.conversationId) ?? []
  const [last] = links
    .filter(({ provider, state }) => provider !== program.id && state !== 'missing')
    .sort((a, b) => (b.lastSeenMtime ?? 0) - (a.lastSeenMtime ?? 0))
  if (links.length < 2 || !last) return []
  const target = last.provider === 'claude' || last.provider === 'codex' ? last.provider : 'opencode'
  return [
    {
      label: `Вернуться в ${providerLabel(last.provider)}`,
      icon: 'swap',
      hint: `⇄ ${links.length}`,
      run: () => openAgentPopover(workspaceId, pane.id, target),
    },
  ]
}

function browserItem(workspace: Workspace, pane: Pane): MenuItem {
  const bound = workspace.panes.find(({ agent, browser }) => agent === 'browser' && browser?.boundPaneId === pane.id)
  if (bound) {
    const focus = (): void => useStore.getState().setActivePane(workspace.id, bound.id)
    const tooltip = `Перейти в браузер этого терминала («${bound.title}»)`
    return { label: 'Открыть браузер панели', icon: 'browser', tooltip, run: focus }
  }
  return {
    label: 'Браузер рядом',
    icon: 'browser',
    tooltip: 'Открыть браузер рядом с этим терминалом',
    run() {
      addBrowserBeside(workspace, pane)
      yelto.statsRecord?.('browser_pane_added', { agent: pane.agent })
    },
  }
}

/** Names without the imported sounds, which only their own picker has loaded. */
const soundName = (choice: string | undefined): string => neighbours.sounds?.soundName(choice, []) ?? ''

function inheritedSound({ name, sound }: Workspace): string {
  if (sound) return `воркспейс «${name}»: ${soundName(sound)}`
  const { soundOnFinish, soundId } = useSettingsStore.getState().settings
  return soundOnFinish ? `глобально: ${soundName(soundId)}` : 'глобально выключено'
}

function ownSound(workspace: Workspace, { sound }: Pane): string {
  if (!sound) return `наследует (${inheritedSound(workspace)})`
  return sound === SOUND_OFF ? 'выключен для этой панели' : soundName(sound)
}

function PaneSoundDialog({ workspace, paneId, onClose }: { workspace: Workspace; paneId: string; onClose(): void }) {
  const pane = usePane(workspace.id, paneId)
  if (!pane) return null
  return (
    <SoundPicker
      target={`Терминал «${pane.title}»`}
      value={pane.sound}
      inheritHint={inheritedSound(workspace)}
      onChange={(choice) => useStore.getState().setPaneSound(workspace.id, paneId, choice)}
      onClose={onClose}
    />
  )
}

const soundItem = (workspace: Workspace, pane: Pane): MenuItem => ({
  label: 'Звук завершения',
  icon: pane.sound === SOUND_OFF ? 'sound-off' : 'sound',
  hint: soundName(pane.sound),
  tooltip: `Звук завершения: ${ownSound(workspace, pane)}`,
  run() {
    showOverPage((close) => <PaneSoundDialog workspace={workspace} paneId={pane.id} onClose={close} />)
  },
})

/** What a pane's menu offers for its program, its browser and its sound. */
export function paneActions(workspaceId: string, pane: Pane): readonly MenuEntry[] {
  const workspace = useStore.getState().workspaces.find(({ id }) => id === workspaceId)
  if (!workspace || !isTerminalKind(pane.agent)) return []
  const program = programOf(pane)
  const harness = harnessOf(pane)
  return [
    ...(program ? [agentItem(workspaceId, pane, program), ...backItem(workspaceId, pane, program)] : []),
    ...(harness && neighbours.hasBrowser() && harnessCaps(harness).browserMcp ? [browserItem(workspace, pane)] : []),
    ...(neighbours.sounds ? [soundItem(workspace, pane)] : []),
  ]
}
