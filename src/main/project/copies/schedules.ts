// An agent may have had the system start something in its copy. Without that a backup, say, would fail unseen each night.
import { homedir } from 'node:os'
import { basename, join } from 'node:path'
import { outputOf, readOptional } from '#main/base/platform'
import { namesIn } from '#shared/platform'

/** Of systemd and launchd. */
const FOLDERS = ['.config/systemd/user', 'Library/LaunchAgents']

export async function isScheduled(copy: string): Promise<boolean> {
  // No copy shares its name, which a schedule may have behind `~` or in quotes.
  const names = (text = '') => text.includes(basename(copy))
  const cron = await outputOf('crontab', ['-l']).catch(() => undefined) // not every system has it
  const files = FOLDERS.flatMap((folder) =>
    namesIn(join(homedir(), folder)).map((name) => join(homedir(), folder, name)),
  )
  const texts = await Promise.all(files.map((file) => readOptional(file).catch(() => undefined))) // such as a folder
  return [cron?.out, ...texts].some(names)
}
