import { delimiter, dirname } from 'node:path'
import { locate, missingProgram as missingText } from '#main/base/platform'
import { isTrusted } from '#main/base/trust'
import type { Launch, Refusal } from '#main/programs/terminals'
import { platform } from '#shared/platform'
import { type HarnessId, harnessOf, programCommand } from '#shared/programs/harness'
import type { AppSettings } from '#shared/programs/settings'

/** The agent program that the pane starts by its name; nothing for a command that only the user's shell can judge. */
function startedByName({ options, extras }: Launch, settings: AppSettings): HarnessId | undefined {
  const id = harnessOf(options)
  if (!id || id === 'generic') return undefined
  const own = id === 'claude' ? extras.claudeCommand : undefined
  const command = options.customCommand?.trim() || own || programCommand(id, settings)
  return command.trim().split(/\s/, 1)[0] === id ? id : undefined
}

/** Instead of the shell's "command not found" the pane tells how to install its program. */
export async function refuseMissing(launch: Launch, settings: AppSettings): Promise<Refusal | undefined> {
  const id = startedByName(launch, settings)
  if (!id) return
  const isOnPath = (path: string) => (process.env.PATH ?? '').split(delimiter).includes(dirname(path))
  const known = platform.findExecutable(id, process.env)
  if (known && isOnPath(known)) return
  // It may have been installed after the start, and its folder made only then.
  await platform.prepareEnvironment()
  if (known || (await locate(id))) return
  // Some version managers bring programs into single projects.
  const { cwd } = launch.options
  const place = { shell: settings.shell, cwd: (await isTrusted(cwd)) ? cwd : undefined }
  const commands = await platform.shellCommands([id], place)
  // A shell that doesn't answer in time may still know it: the pane will show.
  if (commands && !commands.includes(id)) return { refuse: await missingText(id), missing: id }
}
