import { baseName } from '#pages/kit/format'
import { holds, projectOf, useShownFiles } from '#pages/model/files'
import { isEdited, useFiles } from './documents.ts'

const drafts = (): string[] =>
  Object.values(useFiles.getState().docs)
    .filter(isEdited)
    .map(({ path }) => path)

/** For a question before they go out of sight; empty when there are none. */
function told(paths: readonly string[]): string {
  if (paths.length === 0) return ''
  const names = paths.map(baseName).join(', ')
  return paths.every((path) => projectOf(path))
    ? `Несохранённые правки: ${names}. Они останутся черновиками: такие файлы отмечены в дереве точкой.`
    : `Несохранённые правки вне папки проекта: ${names}. Сохраните их: в дереве таких файлов нет.`
}

/** What the pane shows and no other one does. */
export function unsavedInPane(paneId: string): string {
  const { [paneId]: shown, ...others } = useShownFiles.getState()
  const isElsewhere = Object.values(others).some(({ path }) => path === shown?.path)
  return told(drafts().filter((path) => path === shown?.path && !isElsewhere))
}

export const unsavedBelow = (...roots: string[]): string =>
  told(drafts().filter((path) => roots.some((root) => holds(root, path))))
