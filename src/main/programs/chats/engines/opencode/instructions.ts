import { isAbsolute, join, relative } from 'node:path'
import { foldersOfCheckout, opencodeInstructions } from '#main/base/trust'
import { opencodeConfigs, opencodeSettings, readOpencodeFile } from '#main/programs/sessions'
import { onlyTexts } from '#shared/base'
import type { ChatEngineConfig } from '../../engine.ts'
import { managedHome } from './environment.ts'

/** From everywhere the same: a path in the home folder, a full one, or an address. */
const isWhole = (name: string) => /^(?:~\/|https?:\/\/)/.test(name) || isAbsolute(name)

/**
 * What the user's own OpenCode would tell its model, in the project too if that is trusted. Without the project's settings it
 * looks for other names, which may be patterns, from its own folder on.
 */
export async function instructionsFor({ cwd, env, trusted }: ChatEngineConfig): Promise<string[]> {
  const folders = trusted ? await foldersOfCheckout(cwd) : []
  const configs = opencodeConfigs(env, true, [...folders].reverse())
  const named = configs.flatMap((file) => onlyTexts(readOpencodeFile(file, env)?.instructions))
  const from = join(managedHome(), 'config', 'opencode')
  const found = named.flatMap((name) =>
    isWhole(name) ? name : folders.map((folder) => relative(from, join(folder, name)).replaceAll('\\', '/')),
  )
  return [...(trusted ? await opencodeInstructions(cwd) : []), join(opencodeSettings(env), 'AGENTS.md'), ...found]
}
