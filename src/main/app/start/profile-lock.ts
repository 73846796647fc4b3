import { type InstanceLock, takeInstanceLock } from '#desktop'

/**
 * Decides whether this process is the first of its profile. The folder of the windows' data (`userData`) goes by
 * XDG_CONFIG_HOME, which a terminal may have and the desktop's menu not. A second start that looks elsewhere would still find
 * the running panes in `instance`, and end them as unknown. So both folders are held.
 */
export function takeProfileLock(
  userData: string,
  instance: string,
  onSecondStart: (commandLine: string[]) => void,
): InstanceLock | undefined {
  const lock = takeInstanceLock(userData, onSecondStart)
  if (!lock) return
  try {
    const other = takeInstanceLock(instance, onSecondStart)
    if (!other) {
      lock.release()
      return
    }
    return {
      release() {
        other.release()
        lock.release() // the next start waits for this one
      },
    }
  } catch (error) {
    // The application works without this folder too, and tells the user what it can't write.
    console.error('[instance]', error)
    return lock
  }
}
