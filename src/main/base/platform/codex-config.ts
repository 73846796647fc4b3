import { readFileSync } from 'node:fs'
import { join } from 'node:path'
import { parse } from 'smol-toml'
import { objectOrEmpty, parsedOrNothing } from '#shared/base'
import { codexHome } from './data-roots.ts'

/** As the user has set Codex up: nothing where he has no such file, or a damaged one, of which Codex itself tells him. */
export function codexConfig(home = codexHome()): Record<string, unknown> {
  try {
    return parse(readFileSync(join(home, 'config.toml'), 'utf8'))
  } catch {
    return {}
  }
}

/**
 * The user's own profile of permissions, which may keep files from Codex, like those with secrets, as settings. Codex goes without
 * it where it is told a sandbox, and in some conversations from before. Who may only read has it without any right to write, but
 * by the same name: Codex notes that, and could not go on elsewhere with one that is only ours.
 */
export function ownPermissions(home?: string, readOnly = false): Record<string, unknown> | undefined {
  const { default_permissions: chosen, permissions } = codexConfig(home)
  if (typeof chosen !== 'string' || chosen.startsWith(':')) return undefined
  if (!readOnly) return { default_permissions: chosen }
  const profiles = Object.entries(objectOrEmpty(permissions))
  if (!profiles.some(([name]) => name === chosen)) return undefined
  const reading = profiles.map(([name, profile]) => {
    const { extends: base, filesystem } = objectOrEmpty(profile)
    const access = JSON.stringify(objectOrEmpty(filesystem)).replaceAll(':"write"', ':"read"')
    const isBuiltIn = typeof base === 'string' && base.startsWith(':')
    const rights = { filesystem: parsedOrNothing(access), network: { enabled: false } }
    return [name, { ...rights, ...(isBuiltIn && { extends: ':read-only' }) }]
  })
  return { default_permissions: chosen, permissions: Object.fromEntries(reading) }
}
