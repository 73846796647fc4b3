import { plural } from '#pages/kit/format'
import { askUser } from '#pages/kit/ui'
import { findPane } from '#pages/model/records'
import { useStore } from '#pages/model/workspaces'
import { unsavedInPane } from '#pages/project/files'
import type { UnreleasedWork } from '#shared/project/git'
import { useParallel } from './store.ts'

const STAYS =
  'Невыпущенная работа останется на диске. Чтобы продолжить её, откройте разговор в панели «Сессии» ' +
  'или копию в меню воркспейса: «Агент в своей ветке…».'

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

/** What of these panes' work is only in their copies, as lines for a question; empty when there is none. */
export async function unreleasedLines(paneIds: readonly string[]): Promise<string> {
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
    ...(unknown.length > 0 ? [`Git не успел ответить, всё ли выпущено: ${unknown.map(titleOf).join(', ')}`] : []),
    '',
    STAYS,
  ].join('\n')
}

/** Asks first when the pane's work is only in its copy, or in the editor. At once true for all others. */
export function mayClosePane(paneId: string): boolean | Promise<boolean> {
  const unsaved = unsavedInPane(paneId)
  if (!unsaved && !useParallel.getState().byPane[paneId]?.inCopy) return true
  return unreleasedLines([paneId]).then((unreleased) => {
    const text = unsaved || unreleased
    return !text || askUser({ text: `Закрыть панель?\n\n${text}`, confirm: 'Закрыть панель' })
  })
}
