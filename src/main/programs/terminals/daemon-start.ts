import { rmSync, writeFileSync } from 'node:fs'
import { daemonPaths } from '#daemon/terminals'
import type { Desktop } from '#desktop'
import { activeProfileId, configuration, liveProfiles } from '#main/base/platform'
import { fileFailure, PRIVATE_FILE } from '#shared/platform'
import type { AdoptedOutput } from './adopted-output.ts'
import type { PtyBackend } from './backend.ts'
import { cleanupStaleDaemonInfo } from './daemon-link.ts'
import { DaemonPty, type DaemonPtyDeps } from './daemon-pty.ts'

export interface DaemonStartDeps extends DaemonPtyDeps {
  /** Makes the daemon the back-end of this run. */
  use(backend: PtyBackend): void
  /** Every pane of the saved state, those on the main canvas too. Fails when the state cannot be read. */
  savedPaneIds(): Promise<ReadonlySet<string>>
  /** Takes in what a running pane printed before this process came, and the modes its terminal was in. */
  restorePane(paneId: string, output: AdoptedOutput, modes: string): void
}

/**
 * Puts the terminal daemon in place of the in-process back-end and adopts the programs that outlived the last run.
 * Runs before the first window opens; false when terminals stay in this process.
 */
export async function startTerminalDaemon(deps: DaemonStartDeps): Promise<boolean> {
  if (!deps.getSettings().ptyDaemon) {
    cleanupStaleDaemonInfo()
    return false
  }
  const daemon = new DaemonPty(deps)
  try {
    if (await daemon.connect()) {
      deps.use(daemon)
      await adoptPanes(daemon, deps)
      return true
    }
    console.error('[ptyd] демон недоступен — локальный PTY-режим')
  } catch (error) {
    console.error('[ptyd] ошибка подключения — локальный PTY-режим:', error)
  }
  return false
}

/** Why the data folder takes no file, such as the one by which a daemon is found; nothing when it does. */
function diskFailure(): string | undefined {
  const probe = `${daemonPaths().info}.${process.pid}.probe`
  try {
    writeFileSync(probe, 'x', { mode: PRIVATE_FILE })
  } catch (error) {
    return fileFailure(error)
  } finally {
    rmSync(probe, { force: true })
  }
}

/** One daemon serves all profiles. While another one is open in another version, it stays with that. */
const servesOtherVersion = (): boolean =>
  [...liveProfiles()].some(([id, { version }]) => id !== activeProfileId() && version !== configuration.version)

function whyMissing(): [cause: string, remedy: string] {
  const reason = diskFailure()
  if (reason) {
    return [`В папку данных не записать файл: ${reason}`, 'Устраните причину и перезапустите YeltoCode.']
  }
  if (servesOtherVersion()) {
    return [
      'Демон занят профилем, который открыт в другой версии YeltoCode',
      'Чтобы подключиться к нему снова, закройте тот профиль и перезапустите этот.',
    ]
  }
  return ['Демон не ответил при запуске', 'Чтобы подключиться к нему снова, перезапустите YeltoCode.']
}

/** The user counts on the daemon, and would otherwise learn of its absence by losing his agents. */
export async function warnOfMissingDaemon({ dialogs }: Pick<Desktop, 'dialogs'>): Promise<void> {
  const [cause, remedy] = whyMissing()
  await dialogs.message({
    type: 'warning',
    title: 'YeltoCode',
    message: 'Терминалы работают без pty-демона',
    detail: `${cause}, поэтому сбой приложения завершит и агентов. Программы, оставшиеся в демоне от прошлого запуска, он закроет сам. ${remedy}`,
    buttons: ['Закрыть'],
    careful: true,
  })
}

async function adoptPanes(daemon: DaemonPty, { savedPaneIds, restorePane }: DaemonStartDeps): Promise<void> {
  if (daemon.adopted.length === 0) return
  console.log('[ptyd] усыновлены живые сессии:', daemon.adopted.join(', '))
  // All panes at once, before anything is waited for: new output must not come first.
  for (const paneId of daemon.adopted) {
    restorePane(paneId, daemon.takeAdopted(paneId), daemon.getAdoptedModes(paneId))
  }
  const saved = await savedPaneIds().catch((error) => {
    console.error('[ptyd] сохранённое состояние не прочитано, сессии остаются:', error)
    return undefined
  })
  for (const paneId of daemon.adopted) {
    if (!saved || saved.has(paneId)) continue
    console.log('[ptyd] сессия не из этого профиля — закрываю:', paneId)
    daemon.kill(paneId)
  }
}
