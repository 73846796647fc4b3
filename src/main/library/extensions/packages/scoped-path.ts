import { lstat, realpath } from 'node:fs/promises'
import { join } from 'node:path'
import { isInside, isMissing } from '#shared/platform'
import { packagePath } from './package-path.ts'

/**
 * The path of a file inside a folder. Fails for a way out of it, and for a link anywhere on the way. `writing`: the file
 * itself may be a new one, its folder may not.
 */
export async function scopedPath(folder: string, path: string, writing = false): Promise<string> {
  const root = await realpath(folder)
  const segments = packagePath(path).split('/')
  let target = root
  for (const [place, segment] of segments.entries()) {
    target = join(target, segment)
    const mayBeNew = writing && place === segments.length - 1
    const facts = await lstat(target).catch((error) =>
      mayBeNew && isMissing(error) ? undefined : Promise.reject(error),
    )
    if (!facts) return target
    // What is no link may still lead out, as a mounted folder of Windows does.
    if (facts.isSymbolicLink() || !isInside(root, await realpath(target))) throw new Error('Ссылки запрещены')
  }
  return target
}
