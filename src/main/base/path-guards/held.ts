// Between the test of a path and its use, an agent may put a link in the place of any folder on it. So what must stay
// inside a root is opened first, and the test is made on what was opened.

import { readlinkSync } from 'node:fs'
import { constants, type FileHandle, open, realpath } from 'node:fs/promises'
import { isInside } from '#shared/platform'
import { outsideError } from './guards.ts'

/** Opening a pipe would wait for its writer, in one of the four threads that do all file work of the process. */
export const READ_AT_ONCE = constants.O_RDONLY | constants.O_NONBLOCK | constants.O_NOCTTY

/** Linux has a path for each open file, which leads to that very file whatever happens to its name. */
const heldPath = ({ fd }: FileHandle): string | undefined =>
  process.platform === 'linux' ? `/proc/self/fd/${fd}` : undefined

/** Runs `use` on an open file or folder that lies inside the real path `top`; `at` names it for calls that take a path. */
export async function holdInside<T>(
  top: string,
  path: string,
  kind: 'file' | 'folder',
  use: (handle: FileHandle, at: string) => Promise<T>,
): Promise<T> {
  const handle = await open(path, READ_AT_ONCE | (kind === 'folder' ? constants.O_DIRECTORY : constants.O_NOFOLLOW))
  try {
    const held = heldPath(handle)
    // The kernel answers this from memory.
    if (held && !isInside(top, readlinkSync(held))) throw outsideError()
    const result = await use(handle, held ?? path)
    // Other systems can only look again afterwards.
    if (!held && !isInside(top, await realpath(path))) throw outsideError()
    return result
  } finally {
    await handle.close()
  }
}
