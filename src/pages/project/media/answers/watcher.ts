import { fileKey, pathToFileUrl } from '#pages/kit/links'
import { isPopoutWindow } from '#pages/kit/system'
import { findPane } from '#pages/model/records'
import { useSettingsStore } from '#pages/model/settings'
import { useStore } from '#pages/model/workspaces'
import type { AgentCompletion, AgentStatusEvent } from '#shared/programs/harness'
import { type Candidate, type ShownKind, shownCandidates, shownKind } from './candidates.ts'

export interface MediaItem {
  path: string
  mtimeMs?: number
  fromPaneId: string
}

export interface ShowMedia {
  /** Puts files into the media pane of a workspace, which opens beside the agent's pane when there is none. */
  files(workspaceId: string, items: readonly MediaItem[], place: { nextTo: string }): void
  /** Opens a web page in a browser pane, without taking the user there. */
  page(url: string, place: { paneId: string; workspaceId: string }): void
}

interface Found {
  kind: ShownKind
  item: MediaItem
}

const MAX_HANDLED = 4096
const MAX_SHOWN = 2000

/** By file: the version that was shown. */
const shown = new Map<string, number>()

const wanted = () => useSettingsStore.getState().settings.autoShowAgentMedia !== false

/** The first reading that is a file of its kind. */
async function resolve({ kind, variants }: Candidate, folder: string, fromPaneId: string): Promise<Found | undefined> {
  for (const variant of variants) {
    // A name that can't be looked up is no file to show.
    const file = await yelto.pathResolve(variant, folder).catch(() => undefined)
    if (!file?.exists || file.isDir || !file.path || shownKind(file.path) !== kind) continue
    return { kind, item: { path: file.path, fromPaneId, ...(file.mtimeMs && { mtimeMs: file.mtimeMs }) } }
  }
}

async function resolveShown(candidates: readonly Candidate[], folder: string, paneId: string): Promise<Found[]> {
  const found = new Map<string, Found>()
  for (const candidate of candidates) {
    const file = await resolve(candidate, folder, paneId)
    const key = file && fileKey(file.item.path)
    if (key && !found.has(key) && shown.get(key) !== (file.item.mtimeMs ?? 0)) found.set(key, file)
  }
  return [...found.values()]
}

const placeOf = (paneId: string) => findPane(useStore.getState().workspaces, paneId)

/** Shows the files that an agent names, each version once. */
async function showAgentMedia(paneId: string, text: string, showMedia: ShowMedia): Promise<void> {
  const candidates = shownCandidates(text)
  const asked = placeOf(paneId)
  if (candidates.length === 0 || !asked) return
  const found = await resolveShown(candidates, asked.pane.cwd || asked.workspace.root, paneId)
  // The user may have closed the pane meanwhile, or had enough.
  const place = placeOf(paneId)
  if (found.length === 0 || !place || !wanted()) return
  for (const { item } of found) shown.set(fileKey(item.path), item.mtimeMs ?? 0)
  if (shown.size > MAX_SHOWN) shown.clear()

  const workspaceId = place.workspace.id
  const media = found.filter(({ kind }) => kind === 'media').map(({ item }) => item)
  if (media.length > 0) showMedia.files(workspaceId, media, { nextTo: paneId })
  for (const { kind, item } of found) {
    if (kind === 'page') showMedia.page(pathToFileUrl(item.path), { paneId, workspaceId })
  }
}

/** A turn that its program reported; what was read off the screen is too vague. */
function agentAnswer({ event, status, completion }: AgentStatusEvent): AgentCompletion | undefined {
  const reported = completion && !completion.heuristic && completion.agent !== 'generic'
  const answers = event === 'AgentTurnComplete' && status === 'idle' && reported
  return answers && completion.id && completion.text.trim() ? completion : undefined
}

/** Follows what agents answer and ask. One window does, so that a file opens once. */
export const initAgentMedia = (showMedia: ShowMedia) => (): (() => void) => {
  if (isPopoutWindow()) return () => {}
  const handled = new Set<string>()

  function take(paneId: string, id: string, text: string): void {
    const key = `${paneId}:${id}`
    if (!wanted() || handled.has(key)) return
    handled.add(key)
    if (handled.size > MAX_HANDLED) handled.delete(handled.values().next().value!)
    void showAgentMedia(paneId, text, showMedia)
  }

  const ends = [
    yelto.onAgentStatus((event) => {
      const answer = agentAnswer(event)
      if (answer) take(event.paneId, answer.id, answer.text)
    }),
    yelto.onAgentQuestion(({ paneId, id, text }) => take(paneId, `q:${id}`, text)),
  ]
  return () => {
    for (const end of ends) end?.()
  }
}
