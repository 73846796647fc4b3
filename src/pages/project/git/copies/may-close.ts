import { useCallback } from 'react'
import { askUser, useLoad } from '#pages/kit/ui'
import { mayLeavePages } from '#pages/model/browser'
import { kindOf } from '#pages/model/panes'
import { findPane } from '#pages/model/records'
import { runningIn, useAgentStatusStore } from '#pages/model/statuses'
import { useStore } from '#pages/model/workspaces'
import { unsentLine, unsentText } from '#pages/programs/terminal'
import { unsavedBelow, unsavedInPane } from '#pages/project/files'
import { plural, sameFolder } from '#shared/base'
import type { UnreleasedWork } from '#shared/project/git'
import { isTerminalKind, type Pane } from '#shared/window/state'
import { useParallel } from './store.ts'

const STAYS =
  'Невыпущенная работа останется на диске. Чтобы продолжить её, откройте разговор в панели «Сессии» ' +
  'или копию в меню любого воркспейса этого проекта: «Агент в своей ветке…».'

/** "3 файла и 1 сохранение", or nothing where it is not known. */
export function unreleasedText({ amount }: Pick<UnreleasedWork, 'amount'>): string {
  if (!amount) return ''
  const { files, commits } = amount
  const parts = [
    files > 0 && `${files} ${plural(files, 'файл', 'файла', 'файлов')}`,
    commits > 0 && `${commits} ${plural(commits, 'сохранение', 'сохранения', 'сохранений')}`,
  ]
  return parts.filter(Boolean).join(' и ')
}

const titleOf = ({ paneId }: UnreleasedWork): string =>
  `«${findPane(useStore.getState().workspaces, paneId)?.pane.title || 'Без имени'}»`

/** What of these panes' work is only in their copies, by lines; empty when there is none. */
async function unreleasedOf(paneIds: readonly string[]): Promise<string> {
  const { byPane } = useParallel.getState()
  const inCopies = paneIds.filter((paneId) => byPane[paneId]?.inCopy)
  if (inCopies.length === 0) return ''
  const found = await yelto
    .parallelUnreleased(inCopies)
    .catch((): UnreleasedWork[] => inCopies.map((paneId) => ({ paneId })))
  if (found.length === 0) return ''
  const known = found.filter(({ amount }) => amount)
  const unknown = found.filter(({ amount }) => !amount)
  return [
    ...(known.length > 0 ? ['Не выпущено в основную папку:'] : []),
    ...known.map((work) => `${titleOf(work)}: ${unreleasedText(work)}`),
    ...(unknown.length > 0 ? [`Не удалось узнать у Git, всё ли выпущено: ${unknown.map(titleOf).join(', ')}`] : []),
  ].join('\n')
}

/** The same for who closes these panes, with what he himself has not saved there. */
export async function unreleasedLines(paneIds: readonly string[]): Promise<string> {
  const lines = await unreleasedOf(paneIds)
  const { byPane } = useParallel.getState()
  const unsaved = unsavedBelow(...paneIds.flatMap((paneId) => byPane[paneId]?.copyPath ?? []))
  return [unsaved, lines, lines && STAYS].filter(Boolean).join('\n\n')
}

const unreleasedIn = (folder: string): Promise<string> =>
  unreleasedOf(
    useStore
      .getState()
      .workspaces.flatMap(({ root, panes }) => (sameFolder(root, folder) ? panes.map(({ id }) => id) : [])),
  )

/** An agent has ended a turn, or releases its work. */
function watchCopies(changed: () => void): () => void {
  const ends = [
    useParallel.subscribe(({ byPane }, before) => byPane !== before.byPane && changed()),
    useAgentStatusStore.subscribe(({ finishedAt }, before) => finishedAt !== before.finishedAt && changed()),
  ]
  return () => {
    for (const end of ends) end()
  }
}

/** The same for who is about to use the project's folder as it is, while its agents may go on. */
export function useUnreleasedIn(folder: string): string | undefined {
  const ask = useCallback(async () => ({ folder, text: await unreleasedIn(folder) }), [folder])
  const { value } = useLoad(ask, { watch: watchCopies })
  return value?.folder === folder ? value.text : undefined
}

/** The agent's turn that the pane's end would cut off, as a sentence; empty when it rests. */
function turnIn(pane: Pane): string {
  const { label } = kindOf(pane)
  const name = pane.title === label ? label : `${label} в панели «${pane.title}»`
  const status = useAgentStatusStore.getState().statuses[pane.id]?.status
  if (status === 'working') return `${name} ещё работает.`
  return status === 'waiting' ? `${name} ждёт вас.` : ''
}

/** What else runs or was begun there, by lines. */
async function workIn(pane: Pane): Promise<string[]> {
  const [running, text] = await Promise.all([runningIn([pane]), unsentText(pane.id)])
  return [running, unsentLine(pane, text)]
}

/**
 * Asks first when the pane's program is at work, or when something of the work is only in its input line, its copy or the
 * editor. In a browser the web pages ask.
 */
export function mayClosePane(paneId: string): boolean | Promise<boolean> {
  const pane = findPane(useStore.getState().workspaces, paneId)?.pane
  if (pane?.agent === 'browser') return mayLeavePages([pane])
  const terminal = pane && isTerminalKind(pane.agent) ? pane : undefined
  const unsaved = unsavedInPane(paneId)
  if (!terminal && !unsaved && !useParallel.getState().byPane[paneId]?.inCopy) return true
  return askAbout(terminal, unsaved, unreleasedLines([paneId]))
}

/** Git may take seconds, so a question that comes in any case does not wait for it. */
async function askAbout(terminal: Pane | undefined, unsaved: string, unreleased: Promise<string>) {
  const work = terminal ? await workIn(terminal) : []
  const running = () => [...work, terminal && turnIn(terminal)].filter(Boolean).join('\n')
  const left = running() ? '' : unsaved || (await unreleased)
  const confirm = 'Закрыть панель'
  // The agent may have got a task in these seconds.
  if (running()) return askUser({ text: `${running()} Закрыть?`, more: unreleased, confirm, danger: true })
  return !left || askUser({ text: `Закрыть панель?\n\n${left}`, confirm })
}
