import { realpath, stat } from 'node:fs/promises'
import { homedir } from 'node:os'
import { isAbsolute, parse, resolve } from 'node:path'
import { ToolError } from '#main/base/rpc'
import { onlyTexts } from '#shared/base'
import { readableUrl } from '#shared/browser'
import { isInside } from '#shared/platform'
import type { BrowserTool } from './browser-call.ts'
import { list, object, ref, tabId, text } from './schema.ts'

const DENIED =
  'файл вне папки проекта; человек не разрешил отдавать его сайту. Копию тоже не отдавай: обойдись без файла или попроси человека приложить его самому (browser_request_human).'

export interface UploadScope {
  /** Folders whose files the agent may give away. The first is its working folder; unknown ones are empty. */
  uploadRoots(paneId: string, workspaceId: string): Promise<string[]>
  /** Asks the human about files outside of them. */
  confirmUpload(files: string[], signal: AbortSignal): Promise<boolean>
}

const resolved = (path: string) => realpath(path).catch(() => '')

/** A root as wide as the home folder would open everything that the agent must not give away. */
async function soundRoots(roots: readonly string[]): Promise<string[]> {
  const [home = '', ...found] = await Promise.all([homedir(), ...roots.filter(Boolean)].map(resolved))
  const isTooWide = (root: string) => root === home || root === parse(root).root || isInside(root, home, false)
  return found.filter((root) => root && !isTooWide(root))
}

async function fileAt(path: string, cwd: string): Promise<string> {
  if (!cwd && !isAbsolute(path)) throw new ToolError('bad_request', `нужен полный путь файла: ${path}`)
  const file = await resolved(resolve(cwd, path))
  if (file && (await stat(file)).isFile()) return file
  throw new ToolError('bad_request', `файла нет: ${path}`)
}

export const uploadTool = ({ uploadRoots, confirmUpload }: UploadScope): BrowserTool => ({
  name: 'browser_upload',
  description: 'Отдаёт сайту файлы через поле или кнопку выбора файла. Файлы вне папки проекта разрешает человек.',
  inputSchema: object({ ref, paths: list(text('Путь'), 'Файлы'), tabId }, ['ref', 'paths']),
  async run(call) {
    const { caller, signal, args } = call
    const paths = onlyTexts(args.paths)
    if (paths.length === 0) throw new ToolError('bad_request', 'нужен paths: пути файлов')
    const roots = await uploadRoots(caller.paneId, caller.workspaceId)
    const files = await Promise.all(paths.map((path) => fileAt(path, roots[0] ?? '')))
    const allowed = await soundRoots(roots)
    const outside = files.filter((file) => !allowed.some((root) => isInside(root, file, false)))
    if (outside.length > 0 && !(await confirmUpload(outside, signal).catch(() => false))) {
      throw new ToolError('denied', DENIED)
    }
    const { url } = await call.driver.upload(call.text('ref'), files)
    return `Отдано файлов: ${files.length}. Страница: ${readableUrl(url)}`
  },
})
