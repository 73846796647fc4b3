import type { SpawnOptions } from '#main/terminals'
import { type Platform, platform as systemPlatform } from '#shared/platform'
import type { AppSettings } from '#shared/settings'

/** How to install the pane's agent program where it is missing: the shell would only say that it knows no such command. */
export function missingProgramNote(
  { agent, customCommand = '' }: Pick<SpawnOptions, 'agent' | 'customCommand'>,
  { claudeCmd, codexCmd }: Pick<AppSettings, 'claudeCmd' | 'codexCmd'>,
  platform: Pick<Platform, 'findExecutable' | 'installHint'> = systemPlatform,
): string | undefined {
  const command = customCommand.trim() || { claude: claudeCmd, codex: codexCmd }[agent]?.trim() || ''
  const hint = platform.installHint(command)
  if (!hint || platform.findExecutable(command, process.env)) return undefined
  return `Программа ${command} не найдена. ${hint}, затем перезапусти панель.`
}
