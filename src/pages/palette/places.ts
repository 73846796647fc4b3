import { type ResolvedSessionCommand, resolveSessionCommands } from '#pages/harness'
import { useChromeStore } from '#pages/model/modes'
import { useStore } from '#pages/model/workspaces'
import { gotoPane, showCodeScreen } from '#pages/workspaces/chrome'
import { type Activity, insertPrompt, kindOf } from '#pages/workspaces/views'
import type { Pane, Workspace } from '#shared/state'
import type { PaletteEntry } from './entry.ts'
import type { Conversations } from './neighbours.ts'

const paneFace = (pane: Pane) => {
  const { icon, color } = kindOf(pane)
  return { icon, color }
}

export const waitingEntries = (
  waiting: readonly Activity[],
  texts: Readonly<Record<string, string>>,
  currentId: string | undefined,
): PaletteEntry[] =>
  waiting.map(({ workspace, pane }) => ({
    id: `wait:${pane.id}`,
    section: 'Ждут вас',
    label: pane.title,
    keywords: `ждут ждёт waiting ${workspace.name}`,
    sub: texts[pane.id] || 'нужен ответ или разрешение',
    hint: workspace.id === currentId ? '↵ открыть' : workspace.name,
    ...paneFace(pane),
    run: () => gotoPane(workspace.id, pane.id),
  }))

export const paneEntries = (workspaces: readonly Workspace[], listed: ReadonlySet<string>): PaletteEntry[] =>
  workspaces
    .filter(({ archived }) => !archived)
    .flatMap(({ id, name, panes }) =>
      panes
        .filter((pane) => !listed.has(pane.id))
        .map((pane) => ({
          id: `pane:${pane.id}`,
          section: 'Панели',
          label: pane.title,
          keywords: [name, kindOf(pane).label, pane.model].filter(Boolean).join(' '),
          hint: name,
          ...paneFace(pane),
          run: () => gotoPane(id, pane.id),
        })),
    )

export const workspaceEntries = (workspaces: readonly Workspace[], currentId: string | undefined): PaletteEntry[] =>
  workspaces.map(({ id, name, root, color, archived }) => ({
    id: `ws:${id}`,
    section: 'Воркспейсы',
    label: name,
    keywords: root,
    sub: root,
    hint: archived ? 'архив' : id === currentId ? 'текущий' : undefined,
    color: color ?? 'var(--accent)',
    run() {
      const { setWorkspaceArchived, setActiveWorkspace } = useStore.getState()
      showCodeScreen()
      if (archived) setWorkspaceArchived(id, false)
      setActiveWorkspace(id)
    },
  }))

export interface SavedPrompt {
  id: string
  title: string
  body: string
  tags?: readonly string[]
}

export const promptEntries = (prompts: readonly SavedPrompt[], paneId: string | undefined): PaletteEntry[] =>
  prompts.map(({ id, title, body, tags = [] }) => ({
    id: `prompt:${id}`,
    section: 'Промпты',
    label: title,
    keywords: `${tags.join(' ')} промпт`,
    sub: paneId ? 'вставить в активную панель' : 'нет активной панели',
    icon: 'prompt',
    run: () => paneId && insertPrompt(paneId, body),
  }))

export interface Extension {
  enabled: boolean
  manifest: {
    id: string
    name: string
    pages?: readonly { id: string; title: string }[]
    commands?: readonly { id: string; title: string }[]
  }
}

export function extensionEntries(extensions: readonly Extension[], onFailure: () => void): PaletteEntry[] {
  const entry = (
    kind: 'page' | 'command',
    extension: Extension['manifest'],
    { id, title }: { id: string; title: string },
  ) => ({
    id: `${kind === 'page' ? 'extension' : 'extension-command'}:${extension.id}:${id}`,
    section: 'Расширения' as const,
    label: `${extension.name} · ${title}`,
    run() {
      // What is wrong with it stands in the settings.
      globalThis.yelto?.extensionsControl?.(kind, { id: extension.id, [kind]: id }).catch(onFailure)
    },
  })
  return extensions
    .filter(({ enabled }) => enabled)
    .flatMap(({ manifest }) => [
      ...(manifest.pages ?? []).map((page) => entry('page', manifest, page)),
      ...(manifest.commands ?? []).map((command) => entry('command', manifest, command)),
    ])
}

const OPENCODE = 'opencode'

function handOff(conversations: Conversations, to: string, workspaceId: string, pane: Pane, conversationId: string) {
  const customCommand = pane.customCommand ?? (to === OPENCODE ? OPENCODE : undefined)
  conversations.requestHandoff({
    workspaceId,
    paneId: pane.id,
    conversationId,
    provider: to,
    agent: conversations.agentForProvider(to),
    ...((to === OPENCODE || to === 'generic') && customCommand && { customCommand }),
  })
}

export function conversationEntries(
  conversations: Conversations,
  { id, panes, activePaneId }: Workspace,
): PaletteEntry[] {
  const pane = panes.find((one) => one.id === activePaneId)
  const conversationId = pane?.conversationId
  const provider = pane && conversations.providerForAgent(pane.agent, pane.customCommand)

  function run({ action, to }: ResolvedSessionCommand): void {
    if (action === 'open') {
      conversations.openSessionPicker()
      useChromeStore.getState().setDrawer('sessions')
    }
    if (!pane || !conversationId) return
    if (action === 'sync') conversations.sync(conversationId)
    if (action === 'repair') conversations.repair(conversationId)
    if (action === 'handoff' && to) handOff(conversations, to, id, pane, conversationId)
  }

  return resolveSessionCommands({ conversationId, provider }).map((command) => ({
    id: command.id,
    section: 'Сессии',
    label: command.label,
    keywords: command.keywords,
    sub: command.disabled ? command.reason : command.sub,
    hint: command.disabled ? '—' : undefined,
    icon: 'swap',
    run: () => command.disabled || run(command),
  }))
}
