import { systemOpener } from '#desktop'
import { createOpenCodeConnection } from '#main/harness'
import { checkDeps, createBackgrounds, createProfileRequests, createSounds, yeltoDir } from '#main/platform'
import { appRequests } from '#main/shell'
import { agentRequests } from './agent-requests.ts'
import { configuration } from './configuration.ts'
import { type Core, viewOf } from './core.ts'
import { replyToAgent } from './notice-reply.ts'

/** Everything that pages can ask for. */
export function servePages(core: Core): void {
  const { requests, crashLog, state, settingsFile, applySettings, keychain, panes } = core
  const { desktop, shell } = viewOf(core)
  const { dialogs, clipboard } = desktop
  const { pages, windows, opener, scale, notices } = shell
  requests.serve(
    appRequests({
      version: configuration.version,
      dialogs,
      clipboard,
      pages,
      windows,
      opener,
      logCrash: crashLog.log,
      state,
      settings: settingsFile,
      currentSettings: core.settings,
      applySettings,
      profiles: createProfileRequests({ mainWindow: windows.main, openPath: systemOpener.openPath }),
      scaleInfo: scale.scaleInfo,
      sounds: createSounds({ folder: yeltoDir(), dialogs }),
      backgrounds: createBackgrounds({ folder: yeltoDir(), dialogs }),
      checkDeps,
      panes: panes.terminals.requests,
      notices,
      replyToAgent: (...reply) => void replyToAgent(panes, notices, ...reply),
    }),
  )
  requests.serve(agentRequests(core, createOpenCodeConnection({ folder: yeltoDir(), keychain })))
}
