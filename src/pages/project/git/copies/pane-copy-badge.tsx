import { type MouseEvent, useEffect, useReducer } from 'react'
import { record } from '#pages/kit/system'
import { Badge, FIRST_CLICK_ONLY, tellWhy, tip } from '#pages/kit/ui'
import { useStore } from '#pages/model/workspaces'
import { sameFolder } from '#shared/base'
import { harnessOf } from '#shared/programs/harness'
import type { Pane, Workspace } from '#shared/window/state'
import { copyBadge, RELEASED_SHOWN_MS } from './copy-badge.ts'
import { useParallel } from './store.ts'
import './copies.css'

const TONES = { busy: 'accent', warn: 'warn', ok: 'run', '': undefined } as const

/** Another agent works in the pane's folder. */
function hasNeighbour(workspaces: readonly Workspace[], paneId: string): boolean {
  const agents = workspaces.flatMap(({ archived, root, panes }) =>
    archived ? [] : panes.filter(harnessOf).map(({ id, cwd }) => ({ id, folder: cwd || root })),
  )
  const own = agents.find(({ id }) => id === paneId)
  return !!own && agents.some(({ id, folder }) => id !== paneId && sameFolder(folder, own.folder))
}

/** Where the work of a pane with its own copy of the project stands; a press asks the agent to release it. */
export function PaneCopyBadge({ pane }: { pane: Pane }) {
  const view = useParallel(({ byPane }) => byPane[pane.id])
  const [, redraw] = useReducer((count: number) => count + 1, 0)
  const isShared = useStore(({ workspaces }) => !!view?.noCopy && hasNeighbour(workspaces, pane.id))
  const badge = view && copyBadge(view, Date.now(), isShared)

  const newsEnds = badge?.tone === 'ok' && view?.at ? view.at + RELEASED_SHOWN_MS : undefined
  useEffect(() => {
    if (newsEnds === undefined) return
    const timer = setTimeout(redraw, newsEnds - Date.now() + 1000)
    return () => clearTimeout(timer)
  }, [newsEnds])

  if (!badge) return null
  const rests = badge.tone === 'busy' || badge.onlyTells
  async function submitRequest() {
    const instructions = await yelto.parallelInstructions(pane.id)
    const text = ['Выпусти свою работу на прод.', instructions].filter(Boolean).join('\n\n')
    const given = await yelto.paneSubmit(pane.id, text, false, true)
    if (!given.ok) throw new Error(given.reason)
  }

  function askForRelease(event: MouseEvent) {
    event.stopPropagation()
    if (rests) return
    submitRequest().catch(tellWhy('Просьба о выпуске не отправлена'))
    record('parallel_release_click', { agent: pane.agent })
  }
  return (
    <button
      type="button"
      className={`ph-copy ${badge.tone}`}
      aria-disabled={rests}
      onDoubleClick={(event) => event.stopPropagation()}
      onClick={askForRelease}
      {...FIRST_CLICK_ONLY}
      {...tip(badge.tip)}
    >
      <Badge tone={TONES[badge.tone]}>{badge.text}</Badge>
    </button>
  )
}
