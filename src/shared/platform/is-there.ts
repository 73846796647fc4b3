import { access, constants } from 'node:fs/promises'

/** False also for what this user may not look at. */
export const isThere = (path: string, mode = constants.F_OK): Promise<boolean> =>
  access(path, mode).then(
    () => true,
    () => false,
  )
