import { chmodSync, statSync } from 'node:fs'

/** Modes of what is made in a data folder: histories, settings and logs are nobody else's business. */
export const PRIVATE_FOLDER = 0o700
export const PRIVATE_FILE = 0o600

/** Takes all rights of other users from a file or folder of this user; the owner's own stay as they are. */
export function closeToOthers(path: string): void {
  try {
    const found = statSync(path, { throwIfNoEntry: false })
    // Windows has neither user ids nor such modes.
    if (found && found.uid === process.getuid?.() && found.mode & 0o077) chmodSync(path, found.mode & PRIVATE_FOLDER)
  } catch (error) {
    // Some file systems know no modes; the application works there all the same.
    console.error(`[data] не удалось закрыть ${path} от других пользователей:`, error)
  }
}
