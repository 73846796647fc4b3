import { isPopoutWindow } from '#pages/kit/system'
import { tellWhy } from '#pages/kit/ui'
import { gotoThread, threadTitle } from '#pages/model/chats'
import { openSettings } from '#pages/model/modes'
import { kindOf } from '#pages/model/panes'
import type { Activity } from '#pages/model/statuses'
import { gotoPane, gotoWorkspace } from '#pages/model/workspaces'
import { resolveSessionCommands } from '#pages/programs/conversations'
import { typeIntoPane } from '#pages/programs/terminal'
import { promptTarget } from '#pages/window/workspaces'
import type { InstalledExtension, SavedPrompt } from '#shared/library/items'
import type { ChatMeta } from '#shared/programs/chats'
import type { Pane, Workspace } from '#shared/window/state'
import type { PaletteEntry } from './entry.ts'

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
    // The same as in the list of all panes: a selected pane stays selected when it begins to wait.
    id: `pane:${pane.id}`,
    section: 'Ждут вас',
    label: pane.title,
    keywords: `ждут ждёт waiting ${workspace.name}`,
    sub: texts[pane.id] || 'нужен ответ или разрешение',
    hint: workspace.id === currentId ? '↵ открыть' : workspace.name,
    ...paneFace(pane),
    run: () => gotoPane(workspace.id, pane.id),
  }))

export const chatEntries = (chats: readonly ChatMeta[]): PaletteEntry[] =>
  chats.map((chat) => ({
    id: `chat:${chat.id}`,
    section: 'Чаты',
    label: threadTitle(chat),
    sub: chat.lastText,
    icon: 'send',
    // The window of a single workspace has no place for it.
    run: () => (isPopoutWindow() ? yelto.notifyActivate('', { kind: 'chat', id: chat.id }) : gotoThread(chat.id)),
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
    run: () => gotoWorkspace(id),
  }))

export const promptEntries = (
  prompts: readonly SavedPrompt[],
  workspace: Workspace | undefined,
  paneId = workspace && promptTarget(workspace),
): PaletteEntry[] =>
  prompts.map(({ id, title, body, tags = [] }) => ({
    id: `prompt:${id}`,
    section: 'Промпты',
    label: title,
    keywords: `${tags.join(' ')} промпт`,
    sub: paneId ? 'вставить в активную панель' : 'нет активной панели',
    icon: 'prompt',
    disabled: !paneId,
    run() {
      if (!workspace || !paneId) return
      // The window may show a chat instead.
      gotoPane(workspace.id, paneId)
      typeIntoPane(paneId, body)
    },
  }))

/** What is wrong with an extension stands in the settings, which only the main window has. */
const tellFailure = (name: string) => (error: unknown) => {
  if (isPopoutWindow()) tellWhy(name)(error)
  else openSettings('extensions')
}

export function extensionEntries(extensions: readonly InstalledExtension[]): PaletteEntry[] {
  const entry = (
    kind: 'page' | 'command',
    extension: InstalledExtension['manifest'],
    { id, title }: { id: string; title: string },
  ) => ({
    id: `${kind === 'page' ? 'extension' : 'extension-command'}:${extension.id}:${id}`,
    section: 'Расширения' as const,
    label: `${extension.name} · ${title}`,
    run() {
      yelto.extensionsControl(kind, { id: extension.id, [kind]: id }).catch(tellFailure(extension.name))
    },
  })
  return extensions
    .filter(({ enabled }) => enabled)
    .flatMap(({ manifest }) => [
      ...(manifest.pages ?? []).map((page) => entry('page', manifest, page)),
      ...(manifest.commands ?? []).map((command) => entry('command', manifest, command)),
    ])
}

export const sessionEntries = (workspace: Workspace): PaletteEntry[] =>
  resolveSessionCommands(workspace).map(({ id, label, keywords, sub, reason, run }) => ({
    id,
    section: 'Сессии',
    label,
    keywords,
    sub: reason ?? sub,
    hint: reason && '—',
    disabled: reason !== undefined,
    icon: 'swap',
    run,
  }))
