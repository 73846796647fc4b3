import { isMediaPath, openFileOutside, openFolder, splitLineSuffix, viewerKind, withDecoded } from '#pages/kit/links'
import { knows } from '#pages/kit/system'
import { tellUser } from '#pages/kit/ui'
import { openLink } from '#pages/model/browser'
import { homeOf, openInFiles, projectOf } from '#pages/model/files'
import { shownWorkspaceId } from '#pages/model/workspaces'
import { showMedia } from '#pages/project/media'

const LINE_MARK = /#L(\d+)(?:-L?\d+)?$/

/** Agents like to name a line of the file too, and a link's target can hold a blank only in its escaped form. */
async function resolve(text: string, root: string) {
  const marked = LINE_MARK.exec(text)
  const { text: file, line = marked ? Number(marked[1]) : undefined } = splitLineSuffix(text.replace(LINE_MARK, ''))
  for (const reading of new Set([text, file].flatMap(withDecoded))) {
    // What can't be looked at is treated like what is not there.
    const found = await yelto.pathResolve(reading, root, true).catch(() => undefined)
    if (found?.exists) return { ...found, line: reading === text ? undefined : line }
  }
  return undefined
}

/** Opens a web address from a chat; the browser pane for it belongs to `home`, the chat's workspace, or to its project. */
export function openPage(url: string, root: string, invert: boolean, home = projectOf(`${root}/`)?.id): void {
  openLink(url, { workspaceId: home, invert })
}

/**
 * Shows what a file link in a chat leads to: in a pane where there is one for it, else by the system. `home`: the chat's
 * workspace. A task's files lie in a copy, which is no project of the user's.
 */
export async function openFile(text: string, root: string, home?: string): Promise<void> {
  const found = await resolve(text, root)
  if (!found) return void tellUser(`Файл «${text}» не найден: возможно, его переместили или удалили.`)
  const { path, isDir, mtimeMs, line } = found
  const viewable = viewerKind(path) !== undefined
  if (isDir) await openFolder(path)
  else if ((!viewable && isMediaPath(path)) || !knows('fsRead')) await openFileOutside(path)
  else if (viewable) showMedia(homeOf(path, { root }, home ?? shownWorkspaceId()), [{ path, mtimeMs }], { focus: true })
  else openInFiles(path, { line, root }, home)
}
