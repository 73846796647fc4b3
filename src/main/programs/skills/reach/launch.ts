// What the launch of a pane tells its agent program of skills. The launch waits for it, so everything is synchronous.

import { existsSync, mkdirSync, readdirSync, readFileSync, realpathSync, rmSync, statSync, symlinkSync } from 'node:fs'
import { isAbsolute, join, relative, resolve, sep } from 'node:path'
import { agentsHome, codexConfig, codexHome, isDefaultProfile } from '#main/base/platform'
import { objectOrEmpty, onlyObjects } from '#shared/base'
import { pathKey } from '#shared/platform'
import type { HarnessId } from '#shared/programs/harness'
import { claudeOverrides } from '../visibility/claude-overrides.ts'
import { resolveSkillVisibilityPaths, SKILL_FILE } from '../visibility/switches.ts'
import { offSlugsForPane } from './rules.ts'

export interface ReachContext {
  /** Nothing for a chat. */
  paneId?: string
  workspaceId?: string
  cwd: string
  /** The project's own folder when `cwd` is a copy of it: switches are stored for the project. */
  mainFolder?: string
}

/** Codex notes a skill by its file or by its name. */
type Entry = ({ path: string } | { name: string }) & { enabled: boolean }

function readText(path: string): string {
  try {
    // A stranger's project may have a pipe in its place, which would hold up the whole application.
    return statSync(path).isFile() ? readFileSync(path, 'utf8') : ''
  } catch {
    return ''
  }
}

function projectOverrides(mainFolder: string): Record<string, unknown> {
  try {
    const { claudeSettings } = resolveSkillVisibilityPaths({ slug: '', scope: 'project', root: mainFolder })
    return claudeOverrides(readText(claudeSettings))
  } catch {
    return {} // the program itself tells the user that his file is damaged
  }
}

/** `skillOverrides` for the pane's own settings of Claude Code, which count before the user's and the project's. */
export function claudeSkillOverrides(context: ReachContext): Record<string, unknown> {
  return {
    ...(context.mainFolder && projectOverrides(context.mainFolder)),
    ...Object.fromEntries(offSlugsForPane(context).map((slug) => [slug, 'off'])),
  }
}

/** The files of a skill that Codex may load. */
const codexSkillFiles = (slug: string, cwd: string, store: string): string[] =>
  [join(agentsHome(), 'skills'), join(store, 'skills'), join(resolve(cwd), '.agents', 'skills')]
    .map((folder) => join(folder, slug, SKILL_FILE))
    .filter((file) => existsSync(file))

function userEntries(codexStore: string): Entry[] {
  const { config } = objectOrEmpty(codexConfig(codexStore).skills)
  return onlyObjects(config).flatMap(({ path, name, enabled: stored }): Entry[] => {
    const enabled = stored !== false
    if (typeof path === 'string') return [{ path: resolve(path), enabled }]
    return typeof name === 'string' ? [{ name, enabled }] : []
  })
}

const realPathOf = (path: string): string => {
  try {
    return realpathSync(path)
  } catch {
    return path
  }
}

type Place = Pick<ReachContext, 'cwd' | 'mainFolder'>

/** Where the copy has the skill that the entry names in the project. */
function inCopy(entry: Entry, { cwd, mainFolder }: Place): Entry[] {
  const way = mainFolder && 'path' in entry && relative(realPathOf(mainFolder), realPathOf(entry.path))
  return way && way.split(sep)[0] !== '..' && !isAbsolute(way) ? [{ ...entry, path: join(cwd, way) }] : []
}

/** The user's switches that Codex doesn't find itself: a copy has other paths, and an account's home another configuration. */
function unseenEntries(place: Place, codexStore: string): Entry[] {
  const switches = userEntries(codexHome())
  const isOwnHome = pathKey(codexStore) === pathKey(codexHome())
  return [...switches.flatMap((entry) => inCopy(entry, place)), ...(isOwnHome ? [] : switches)]
}

/** Codex looks for the user's skills in his home folder, where only the default profile has its own, and in its store. */
function linkProfileSkills(codexStore: string): void {
  const [own, seen] = [agentsHome(), codexStore].map((home) => join(home, 'skills')) as [string, string]
  if (isDefaultProfile() || !existsSync(own)) return
  try {
    mkdirSync(seen, { recursive: true })
    for (const name of readdirSync(own)) {
      const link = join(seen, name)
      if (!existsSync(join(own, name, SKILL_FILE)) || existsSync(link)) continue
      // The profile's folder may have been moved: a link is left then that leads nowhere.
      rmSync(link, { force: true })
      symlinkSync(join(own, name), link, 'junction')
    }
  } catch (error) {
    console.error('[skills] Codex не увидит скиллы профиля:', error)
  }
}

/** What Codex has to be told at its start. It may take that for the user's whole list, so that is carried along. */
function codexEntries(context: ReachContext, codexStore: string): Entry[] {
  linkProfileSkills(codexStore)
  const off = offSlugsForPane(context).flatMap((slug) => codexSkillFiles(slug, context.cwd, codexStore))
  const unseen = unseenEntries(context, codexStore)
  if (off.length + unseen.length === 0) return []
  const entries = new Map<string, Entry>()
  for (const entry of [...off.map((path) => ({ path, enabled: false })), ...unseen, ...userEntries(codexStore)]) {
    const key = 'path' in entry ? pathKey(entry.path) : `name ${entry.name}`
    if (!entries.has(key)) entries.set(key, entry)
  }
  return [...entries.values()]
}

/** What the program of a chat or a task has to be told. */
export const switchesFor = (context: ReachContext, codexStore: string) => ({
  claude: claudeSkillOverrides(context),
  codex: codexEntries(context, codexStore),
})

/**
 * By program, the skills that one keeps hidden as long as it runs. Claude Code follows the user's own switches meanwhile, Codex
 * none at all.
 */
export const hiddenUntilItEnds: Partial<Record<HarnessId, (context: ReachContext, codexStore: string) => string>> = {
  claude: (context) => JSON.stringify(claudeSkillOverrides(context)),
  codex(context, codexStore) {
    const told = codexEntries(context, codexStore)
    const entries = told.length > 0 ? told : userEntries(codexStore)
    const hidden = entries.filter(({ enabled }) => !enabled)
    return JSON.stringify(hidden.map((entry) => selectorOf(entry)[1]).sort())
  },
}

const selectorOf = (entry: Entry) =>
  'path' in entry ? (['path', entry.path] as const) : (['name', entry.name] as const)

/** As TOML. A launch passes no single quote inside a value, so none stands in a path in double quotes. */
function listed(entries: readonly Entry[]): string {
  const plain = entries.every((entry) => !selectorOf(entry)[1].includes("'"))
  const toml = (value: string) => (plain ? `'${value}'` : JSON.stringify(value).replaceAll("'", '\\u0027'))
  const written = entries.map((entry) => {
    const [name, value] = selectorOf(entry)
    return `{${name}=${toml(value)},enabled=${entry.enabled}}`
  })
  return written.join(',')
}

/** An override for the launch of Codex in a pane. */
export function codexSkillsOverride(context: ReachContext, codexStore: string): string | undefined {
  const entries = codexEntries(context, codexStore)
  return entries.length > 0 ? `skills.config=[${listed(entries)}]` : undefined
}
