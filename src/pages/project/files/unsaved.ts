import { baseName } from '#pages/kit/format'
import { holds, useShownFiles } from '#pages/model/files'
import { isEdited, useFiles } from './documents.ts'

const drafts = (): string[] =>
  Object.values(useFiles.getState().docs)
    .filter(isEdited)
    .map(({ path }) => path)

/** For a question before they go out of sight; empty when there are none. */
const told = (paths: readonly string[]): string =>
  paths.length === 0
    ? ''
    : `Несохранённые правки: ${paths.map(baseName).join(', ')}. Они останутся черновиками: такие файлы отмечены в дереве точкой.`

/** What the pane shows and no other one does. */
export function unsavedInPane(paneId: string): string {
  const { [paneId]: shown, ...others } = useShownFiles.getState()
  const isElsewhere = Object.values(others).some(({ path }) => path === shown?.path)
  return told(drafts().filter((path) => path === shown?.path && !isElsewhere))
}

export const unsavedBelow = (root: string): string => told(drafts().filter((path) => holds(root, path)))
