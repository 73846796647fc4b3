// Whether an agent program may see a skill stands only in that program's own configuration. Nothing is kept here.

import { existsSync } from 'node:fs'
import { readdir, rename, stat } from 'node:fs/promises'
import { dirname, join, resolve } from 'node:path'
import { agentsHome, claudeHome, codexHome, readOptional, reviseForeignText } from '#main/base/platform'
import type { InstallScope, SkillAgent, VisibilityReply } from '#shared/library/items'
import { userMessage } from '#shared/platform'
import { programCan, programsWith } from '#shared/programs/harness'
import { claudeOverrides, setClaudeEnabled } from './claude-overrides.ts'
import { codexSwitches, removeCodexOverride, setCodexEnabled } from './codex-config.ts'

export const SKILL_FILE = 'SKILL.md'
/** An older layout switched a skill off by renaming its file to this. */
export const DISABLED_FILE = 'SKILL.md.disabled'

/** A folder with a skill, known by its name. */
export interface SkillVisibilityTarget {
  slug: string
  scope: InstallScope
  /** The project's folder. */
  root?: string
}

/** The name of a skill's folder, as far as switches and rules go; the user's own skills have a stricter rule. */
export const isSkillName = (slug: string): boolean => /^[a-z0-9-]{2,48}$/.test(slug)

function validateTarget({ slug, scope, root }: SkillVisibilityTarget): string | undefined {
  if (!isSkillName(slug)) return 'Неизвестный скилл.'
  if (scope !== 'user' && scope !== 'project') return 'Неизвестная область скилла.'
  return scope === 'project' && !root?.trim() ? 'Не указан корень проекта.' : undefined
}

export function resolveSkillVisibilityPaths({ slug, scope, root = '' }: SkillVisibilityTarget) {
  const project = scope === 'project' ? resolve(root) : undefined
  const claude = project ? join(project, '.claude') : claudeHome()
  const agents = project ? join(project, '.agents') : agentsHome()
  return {
    claudeSettings: join(claude, project ? 'settings.local.json' : 'settings.json'),
    codexConfig: join(codexHome(), 'config.toml'),
    claudeSkillFile: join(claude, 'skills', slug, SKILL_FILE),
    codexSkillFile: join(agents, 'skills', slug, SKILL_FILE),
  }
}

type Paths = ReturnType<typeof resolveSkillVisibilityPaths>

const failed = (error: string): VisibilityReply => ({ ok: false, error })

/** Both files are read once for all skills of a level. */
async function readSwitches({ claudeSettings, codexConfig }: Paths) {
  const [claude = '', codex = ''] = await Promise.all([readOptional(claudeSettings), readOptional(codexConfig)])
  const [overrides, codexSees] = [claudeOverrides(claude), codexSwitches(codex)]
  return (slug: string, { codexSkillFile }: Paths): VisibilityReply => ({
    ok: true,
    state: { claude: overrides[slug] !== 'off', codex: codexSees(codexSkillFile) },
  })
}

/** Does something for a sound target, then answers its state. */
async function reply(
  target: SkillVisibilityTarget,
  failure: string,
  change: (paths: Paths) => unknown = () => {},
): Promise<VisibilityReply> {
  const fault = validateTarget(target)
  if (fault) return failed(fault)
  try {
    const paths = resolveSkillVisibilityPaths(target)
    await change(paths)
    return (await readSwitches(paths))(target.slug, paths)
  } catch (error) {
    return failed(`${failure}: ${userMessage(error)}`)
  }
}

export const readSkillVisibility = (target: SkillVisibilityTarget): Promise<VisibilityReply> =>
  reply(target, 'Не удалось прочитать настройки скилла')

/** The skills of one level by their slugs. */
export async function readSkillVisibilities(
  targets: readonly SkillVisibilityTarget[],
): Promise<Map<string, VisibilityReply>> {
  const first = targets.find((target) => !validateTarget(target))
  const level = first && resolveSkillVisibilityPaths(first)
  const read = await (level ? readSwitches(level) : undefined)?.catch(userMessage)
  const replyFor = (target: SkillVisibilityTarget): VisibilityReply => {
    const fault = validateTarget(target)
    if (fault) return failed(fault)
    const paths = resolveSkillVisibilityPaths(target)
    if (paths.claudeSettings !== level?.claudeSettings) return failed('Пакет содержит скиллы из разных scope.')
    if (typeof read !== 'function') return failed(read ?? '')
    try {
      return read(target.slug, paths)
    } catch (error) {
      return failed(userMessage(error))
    }
  }
  return new Map(targets.map((target) => [target.slug, replyFor(target)]))
}

export async function setSkillVisibility(
  target: SkillVisibilityTarget,
  agent: SkillAgent,
  enabled: boolean,
): Promise<VisibilityReply> {
  if (!validateTarget(target) && !programCan(agent, 'skillsReach')) return failed('Неизвестный агент.')
  return reply(target, 'Не удалось изменить видимость скилла', ({ claudeSettings, codexConfig, codexSkillFile }) =>
    agent === 'claude'
      ? reviseForeignText(claudeSettings, (text) => setClaudeEnabled(text, target.slug, enabled))
      : reviseForeignText(codexConfig, (text) => setCodexEnabled(text, codexSkillFile, enabled)),
  )
}

/** Forgets what the agent programs were told of the skill; it is on again for whoever finds it. */
export const removeSkillVisibility = (
  target: SkillVisibilityTarget,
  agents: readonly SkillAgent[] = programsWith('skillsReach'),
): Promise<VisibilityReply> =>
  reply(target, 'Не удалось очистить настройки скилла', async ({ claudeSettings, codexConfig, codexSkillFile }) => {
    if (agents.includes('claude')) {
      await reviseForeignText(claudeSettings, (text) => setClaudeEnabled(text, target.slug, undefined))
    }
    if (agents.includes('codex')) {
      await reviseForeignText(codexConfig, (text) => removeCodexOverride(text, codexSkillFile))
    }
  })

/** Turns the renamed file of the older layout into a switch. */
export const migrateLegacyDisabledSkill = (target: SkillVisibilityTarget): Promise<VisibilityReply> =>
  reply(target, 'Не удалось перенести старое состояние скилла', async ({ claudeSkillFile, codexSkillFile }) => {
    for (const [agent, file] of [['claude', claudeSkillFile] as const, ['codex', codexSkillFile] as const]) {
      const marker = join(dirname(file), DISABLED_FILE)
      if (!existsSync(marker)) continue
      const switched = await setSkillVisibility(target, agent, false)
      if (!switched.ok) throw new Error(switched.error)
      if (existsSync(file)) throw new Error('Одновременно существуют SKILL.md и SKILL.md.disabled.')
      await rename(marker, file)
    }
  })

/** The folders in a folder of skills, also those that are links. */
export async function skillDirNames(folder: string): Promise<string[]> {
  const entries = await readdir(folder, { withFileTypes: true }).catch(() => [])
  const names = await Promise.all(
    entries.map(async (entry) => {
      const isFolder = entry.isSymbolicLink()
        ? await stat(join(folder, entry.name)).then(
            (target) => target.isDirectory(),
            () => false,
          )
        : entry.isDirectory()
      return isFolder ? [entry.name] : []
    }),
  )
  return names.flat()
}
