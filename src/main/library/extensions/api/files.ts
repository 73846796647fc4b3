import { basename, dirname, join } from 'node:path'
import { holdInside } from '#main/base/path-guards'
import { replaceText } from '#shared/platform'
import { scopedPath } from '../packages/index.ts'
import { textArgument } from './arguments.ts'
import type { ApiCall, ApiParts } from './parts.ts'

const MOST_BYTES = 2_097_152

function grantedRoot({ record }: ApiCall, given: unknown): string {
  const root = textArgument(given)
  if (!record.workspaceRoots.includes(root)) throw new Error('Папка не разрешена')
  return root
}

export const createFileMethods = ({ askFor }: Pick<ApiParts, 'askFor'>) => ({
  async read(call: ApiCall, folder: unknown, path: unknown): Promise<string> {
    const root = grantedRoot(call, folder)
    const target = await scopedPath(root, textArgument(path))
    return holdInside(root, target, 'file', async (file) => {
      const buffer = Buffer.alloc(Math.min((await file.stat()).size, MOST_BYTES) + 1)
      let size = 0
      for (let read = 1; read > 0 && size < buffer.length; size += read) {
        read = (await file.read(buffer, size, buffer.length - size)).bytesRead
      }
      if (size > MOST_BYTES) throw new Error('Файл больше 2 МБ')
      return buffer.toString('utf8', 0, size)
    })
  },

  async write(call: ApiCall, folder: unknown, path: unknown, given: unknown): Promise<null> {
    const root = grantedRoot(call, folder)
    const relative = textArgument(path)
    const target = await scopedPath(root, relative, true)
    const text = textArgument(given, MOST_BYTES)
    if (!(await askFor(call.caller.id, `${call.record.manifest.name}: записать файл?`, target))) {
      throw new Error('Отменено')
    }
    // While the user read the question, the folder may have been taken back, or become a link.
    call.assertOwner()
    grantedRoot(call, folder)
    await scopedPath(root, relative, true)
    await holdInside(root, dirname(target), 'folder', (_, at) =>
      replaceText(join(at, basename(target)), text, { foreign: true }),
    )
    return null
  },
})
