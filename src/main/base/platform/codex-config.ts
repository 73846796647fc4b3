import { existsSync, readFileSync } from 'node:fs'
import { dirname, join } from 'node:path'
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

/** What a trusted project sets: Codex goes by its folders from the top of the checkout down to the given one, the last first. */
export function projectCodexConfig(folder: string): Record<string, unknown> {
  const folders = [folder]
  let top = folder
  while (!existsSync(join(top, '.git')) && dirname(top) !== top) {
    top = dirname(top)
    folders.unshift(top)
  }
  const places = existsSync(join(top, '.git')) ? folders : [folder]
  const configs = places.map((place) => codexConfig(join(place, '.codex')))
  return Object.assign({}, ...configs, {
    permissions: Object.assign({}, ...configs.map(({ permissions }) => objectOrEmpty(permissions))),
  })
}

interface PermissionsPlace {
  home?: string
  /** A trusted project: its profile comes before the user's, as Codex itself has it. */
  project?: string
  readOnly?: boolean
}

/**
 * The user's own profile of permissions, which may keep files from Codex, like those with secrets, as settings. Codex goes without
 * it where it is told a sandbox, and in some conversations from before. Who may only read has it without any right to write, but
 * by the same name: Codex notes that, and could not go on elsewhere with one that is only ours.
 */
export function ownPermissions({ home, project, readOnly }: PermissionsPlace): Record<string, unknown> | undefined {
  const his = codexConfig(home)
  const its = project ? projectCodexConfig(project) : {}
  const ofUser = objectOrEmpty(his.permissions)
  const ofProject = objectOrEmpty(its.permissions)
  const { default_permissions: first } = its
  // A team's project may name one that each member makes for himself: Codex would not start for who hasn't.
  const isThere =
    typeof first === 'string' && (first.startsWith(':') || Object.hasOwn({ ...ofUser, ...ofProject }, first))
  const chosen = isThere ? first : his.default_permissions
  if (typeof chosen !== 'string' || chosen.startsWith(':')) return undefined
  // Codex would not start with the name of one that it doesn't know: it may yet have to ask whether the project is trusted.
  const isUnknown = !Object.hasOwn(ofUser, chosen) && Object.hasOwn(ofProject, chosen)
  if (!readOnly) return { default_permissions: chosen, ...(isUnknown && { permissions: ofProject }) }
  const profiles = Object.entries({ ...ofUser, ...ofProject })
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
