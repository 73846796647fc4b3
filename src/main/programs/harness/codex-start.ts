import { codexMayStart } from '#main/programs/sessions'
import type { Launch } from '#main/programs/terminals'
import { withDeadline } from '#shared/base'
import { platform } from '#shared/platform'
import { harnessOf, programCommand } from '#shared/programs/harness'
import type { AppSettings } from '#shared/programs/settings'

/** Whoever sees nothing happen for longer is told why. */
const UNTOLD_MS = 3000
const WAITS = 'Codex переносит прежние беседы в свою базу. Панель запустится, когда он закончит.'

/** Several panes start at once when the application does, perhaps for the first time since an update of Codex. */
export async function awaitCodex(
  { options, extras }: Launch,
  settings: AppSettings,
  tell: (paneId: string, text: string) => void,
): Promise<undefined> {
  if (harnessOf(options) !== 'codex') return
  const env = { ...process.env, ...extras.env }
  const command = programCommand('codex', settings).trim()
  // A command of several words may be that of another program, which would take ours for something else.
  const path = /\s/.test(command) ? null : platform.findExecutable(command, env)
  const ready = codexMayStart(path, env)
  await withDeadline(ready, UNTOLD_MS, () => tell(options.paneId, WAITS))
  await ready
}
