import { readFileSync } from 'node:fs'
import { homedir } from 'node:os'
import { dirname, join } from 'node:path'
import { isRecord, parsedOrNothing, plainJson } from '#shared/base'
import { type Env, opencodeSettings } from './command.ts'

type JsonObject = Record<string, unknown>

/** OpenCode's JSON may hold comments and last commas. Nothing for a text that is no object even without them. */
export function readOpencodeConfig(text = ''): JsonObject | undefined {
  const config = parsedOrNothing(plainJson(text).trim() || '{}')
  return isRecord(config) ? config : undefined
}

/**
 * Reads a configuration. Files that it names by a path beside itself are found from everywhere. With `env`, variables are in their
 * places: OpenCode puts them in before it reads, also where no text stands.
 */
export function readOpencodeFile(path: string, env?: Env): JsonObject | undefined {
  try {
    const written = readFileSync(path, 'utf8')
    const text = env ? written.replace(/\{env:([^}]+)\}/g, (_all, name) => env[name] ?? '') : written
    return readOpencodeConfig(
      text.replace(/\{file:(\.[^"}]+)\}/g, (_all, file) => `{file:${join(dirname(path), file).replaceAll('\\', '/')}}`),
    )
  } catch {
    return undefined // most users have no such file
  }
}

const configsIn = (folder: string) => ['opencode.json', 'opencode.jsonc'].map((name) => join(folder, name))

/**
 * Where OpenCode reads its configuration: the user's, and that of a project, whose folders come from the outermost on. What
 * stands in a later file counts more. `legacy`: before version 2.
 */
export function opencodeConfigs(env: Env, legacy: boolean, folders: readonly string[] = []): string[] {
  const settings = opencodeSettings(env)
  const users = [...configsIn(settings), env.OPENCODE_CONFIG ?? ''].filter(Boolean)
  if (!legacy) return [...users, ...folders.flatMap(configsIn)]
  const hidden = [...folders].reverse().concat(homedir())
  return [
    join(settings, 'config.json'),
    ...users,
    ...folders.flatMap(configsIn),
    ...hidden.flatMap((folder) => configsIn(join(folder, '.opencode'))),
  ]
}
