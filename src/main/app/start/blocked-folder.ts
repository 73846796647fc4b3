import { mkdtempSync, rmSync } from 'node:fs'
import { join } from 'node:path'
import { startDesktop } from '#desktop'
import { createRequestTable } from '#main/window/shell'
import { messageOf } from '#shared/base'
import { socketTmpdir } from '#shared/platform'
import type { ApplicationPlace } from './subsystems.ts'

/** Says in a dialog that the data folder cannot be written: a user who started from an icon sees no log. */
export async function tellOfBlockedFolder({ dist, userData }: ApplicationPlace, error: unknown): Promise<void> {
  const message = 'Не удаётся записать файлы в папку данных'
  const detail = `${userData}\n\nПроверьте место на диске и права доступа, затем запустите YeltoCode снова.`
  console.error(`[startup] ${message} ${userData}:`, messageOf(error))
  const spare = mkdtempSync(join(socketTmpdir(), 'yelto-'))
  try {
    const desktop = await startDesktop({
      userData: spare,
      pages: join(dist, 'pages'),
      bridgeScript: join(dist, 'bridge.js'),
      messages: createRequestTable(),
    })
    const title = 'YeltoCode не запустился'
    if (desktop.visible) await desktop.dialogs.message({ type: 'error', title, message, detail, buttons: ['Закрыть'] })
    await desktop.close()
  } finally {
    rmSync(spare, { recursive: true, force: true, maxRetries: 3 })
  }
}
