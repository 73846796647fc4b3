import { mkdir } from 'node:fs/promises'
import { join } from 'node:path'
import { closeToOthers, PRIVATE_FOLDER } from '#shared/platform'
import { codexHome } from './rollouts.ts'

/**
 * In this folder Codex writes down the environment that it was started with, with the user's keys and the tokens for our tools,
 * and lets every user of the machine read it. It keeps the folder as it finds it.
 */
export async function closeCodexSnapshots(env?: Readonly<Record<string, string | undefined>>): Promise<void> {
  const folder = join(codexHome(env), 'shell_snapshots')
  // It is there already, or Codex can't write here either.
  await mkdir(folder, { mode: PRIVATE_FOLDER }).catch(() => {})
  closeToOthers(folder)
}
