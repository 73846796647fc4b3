import { tellUser } from '#pages/kit/ui'
import { messageOf } from '#shared/base'

/** Opens a folder in the system's file manager; a folder that is gone, or has no such program, is told of. */
export async function openFolder(path: string): Promise<void> {
  const problem = await yelto.openPath(path).catch(messageOf)
  if (problem) await tellUser(`Папка «${path}» не открылась: ${problem}.`)
}
