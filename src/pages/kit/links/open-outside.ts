import { tellUser } from '#pages/kit/ui'
import { messageOf } from '#shared/base'

/** The answer is what the user should know: also that a program was shown in its folder instead. */
async function open(path: string, refused: string): Promise<void> {
  const problem = await yelto.openPath(path).catch(messageOf)
  if (problem) await tellUser(`${refused}: ${problem}.`)
}

/** Opens a folder in the system's file manager; a folder that is gone, or has no such program, is told of. */
export const openFolder = (path: string): Promise<void> => open(path, `Папка «${path}» не открылась`)

/** Opens a file in the program that the system has for it, or tells why not. */
export const openFileOutside = (path: string): Promise<void> => open(path, `Файл «${path}» не открылся`)
