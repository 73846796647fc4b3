import { statSync } from 'node:fs'
import { homedir } from 'node:os'
import type { PtySpawnSpec } from '#daemon/terminals'
import { activeProfileId } from '#main/platform'
import { platform } from '#shared/platform'
import type { AppSettings } from '#shared/settings'
import type { SpawnExtras, SpawnOptions } from './backend.ts'

const DEFAULT_SIZE = { cols: 80, rows: 24 }

/** Starts the user's login shell, and types the command line of a custom pane into it. */
export function buildPlainSpawnSpec(options: SpawnOptions, settings: AppSettings, extras: SpawnExtras): PtySpawnSpec {
  const { paneId, workspaceId, customCommand } = options
  const shell = platform.defaultShell(settings.shell)
  const profile = activeProfileId()
  const found = isFolder(options.cwd)
  const cwd = found ? options.cwd : homedir()
  const command = (options.agent === 'custom' && customCommand?.trim()) || null
  return {
    paneId,
    profile,
    file: shell.file,
    args: shell.args,
    agentCommand: command,
    cols: options.cols || DEFAULT_SIZE.cols,
    rows: options.rows || DEFAULT_SIZE.rows,
    cwd,
    env: {
      ...inheritedEnv(),
      ...extras.env,
      YELTO_PANE_ID: paneId,
      YELTO_WORKSPACE_ID: workspaceId,
      YELTO_PROFILE: profile,
      TERM: 'xterm-256color',
    },
    tryConptyDll: platform.isWindows,
    launchCmd: found ? command : null,
    missingDirNote: found ? null : missingFolderNote(options.cwd, cwd),
  }
}

const missingFolderNote = (wanted: string, used: string): string =>
  `\x1b[33m⚠ Папка «${wanted}» не найдена на этом компьютере.\r\n` +
  `  Терминал открыт в ${used}. Поправь путь воркспейса или перенеси проект.\x1b[0m\r\n`

function isFolder(path: string): boolean {
  try {
    return statSync(path).isDirectory()
  } catch {
    return false
  }
}

/** Without the gaps that the type of an environment allows. */
const inheritedEnv = (): Record<string, string> =>
  Object.fromEntries(Object.entries(process.env).filter((entry): entry is [string, string] => entry[1] !== undefined))
