import { homedir } from 'node:os'
import { join, resolve } from 'node:path'
import { type InstanceLock, launchDesktop, takeTestPort } from '#desktop'
import { startGitInThread } from '#main/base/git'
import {
  activateProfile,
  activeProfileId,
  instanceDir,
  launchProfileProcess,
  leaveNpm,
  leaveNvm,
  leavePane,
  leaveTerminal,
  stripNestedSessionMarkers,
} from '#main/base/platform'
import { syncBrowserSkill } from '#main/browser/tools'
import { syncPhoneSkill } from '#main/phone'
import { syncClaudeHooks } from '#main/programs/harness'
import { firstLook } from '#main/window/shell'
import { isTimingWarning } from '#shared/programs/terminals'
import type { Application } from './application.ts'
import { takeProfileLock } from './profile-lock.ts'

/** The operating system's usual folder for an application's data. */
function defaultUserData(): string {
  if (process.platform === 'win32') return join(process.env.APPDATA ?? join(homedir(), 'AppData/Roaming'), 'YeltoCode')
  if (process.platform === 'darwin') return join(homedir(), 'Library/Application Support/YeltoCode')
  return join(process.env.XDG_CONFIG_HOME || join(homedir(), '.config'), 'YeltoCode')
}

/** The terminal emulator of the mirrors writes to the console itself; it takes no logger for this warning. */
function muteTimingWarnings(): void {
  const { warn } = console
  console.warn = (...parts) => {
    if (!isTimingWarning(parts[0])) warn(...parts)
  }
}

/**
 * From a terminal it is mostly started in a project. What it starts without a folder of its own would then obey that
 * project: its version of Node.js, its package registry, and on Windows programs of the same name.
 */
function leaveProject(): void {
  const data = process.env.YELTO_DATA_DIR?.trim()
  if (data) process.env.YELTO_DATA_DIR = resolve(data)
  try {
    process.chdir(homedir())
  } catch {} // without a home folder any other is as good
}

/** `dist`: the folder of the built programs. */
export async function runMain(dist: string): Promise<void> {
  leaveProject()
  leavePane(process.env)
  leaveNpm(process.env)
  leaveNvm(process.env)
  leaveTerminal(process.env)
  takeTestPort()
  muteTimingWarnings()
  const userData = activateProfile(defaultUserData())
  const markers = stripNestedSessionMarkers(process.env)
  if (markers.length > 0) {
    console.error(`[env] YeltoCode запущен из-под Claude Code — сняты маркеры вложенной сессии: ${markers.join(', ')}`)
  }
  if (process.argv.includes('--cleanup-integrations')) {
    // The uninstaller calls this, also while the application runs: no lock is asked for, and nothing holds it up.
    void syncClaudeHooks(false)
      .catch(() => {})
      .then(() => {
        syncBrowserSkill(false)
        syncPhoneSkill(false)
      })
      .finally(() => process.exit(0))
    return
  }

  let application: Application | undefined
  /** The command line of a start that came while this process was quitting. */
  let next: string[] | undefined
  let lock: InstanceLock | undefined
  try {
    lock = takeProfileLock(userData, instanceDir(), (commandLine) => {
      if (application?.quitting()) next = commandLine
      else application?.secondStart(commandLine)
    })
  } catch (error) {
    void import('./blocked-folder.ts')
      .then(({ tellOfBlockedFolder }) => tellOfBlockedFolder({ dist, userData }, error))
      .catch((fault) => console.error('[startup]', fault))
      .then(() => process.exit(1))
    return
  }
  // Another process holds the lock: it is asked to come to the front, and then this one exits.
  if (!lock) return

  // The browser takes longer to start than all the rest together: the rest is loaded meanwhile.
  const openDesktop = await launchDesktop({
    userData,
    pages: join(dist, 'pages'),
    bridgeScript: join(dist, 'bridge.js'),
    holdScript: join(dist, 'window-hold.js'),
    firstWindow: firstLook(userData),
  })
  const { startApplication } = await import('./application.ts')
  startGitInThread(dist)
  application = startApplication({ dist, userData }, openDesktop, () => {
    lock?.release()
    if (!next) return
    launchProfileProcess(activeProfileId(), next).catch((error) => console.error('[startup] новый запуск:', error))
  })
}
