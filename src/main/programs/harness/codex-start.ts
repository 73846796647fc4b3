import { codexHome, codexLeaves, codexMayStart, codexProfileOf } from '#main/programs/sessions'
import type { Launch, Terminals } from '#main/programs/terminals'
import { platform } from '#shared/platform'
import { harnessOf, programCommand } from '#shared/programs/harness'
import type { AppSettings } from '#shared/programs/settings'

/** Several panes start at once when the application does, perhaps for the first time since an update of Codex. */
export async function awaitCodex(
  { options, extras }: Launch,
  settings: AppSettings,
  { has, notePane }: Pick<Terminals, 'has' | 'notePane'>,
): Promise<undefined> {
  if (harnessOf(options) !== 'codex') return
  const env = { ...process.env, ...extras.env }
  const command = programCommand('codex', settings).trim()
  // A command of several words may be that of another program, which would take ours for something else.
  const path = /\s/.test(command) ? null : platform.findExecutable(command, env)
  const { paneId, agentSessionId } = options
  // The user may have given the pane another program meanwhile.
  const tell = (text: string) => has(paneId) || notePane(paneId, text, 'dim')
  await codexMayStart({ path, env, tell })
  if (!agentSessionId) return
  await codexLeaves(agentSessionId, env, tell)
  // Codex itself tells of a session that can't be read.
  extras.codexProfile = await codexProfileOf(agentSessionId, codexHome(extras.env)).catch(() => undefined)
}
