import { existsSync } from 'node:fs'
import { join } from 'node:path'
import { readMarkerItemId, readSkillVisibilities, skillDirNames, skillRoots } from '#main/programs/skills'
import type { InstallScope, SkillAgentState } from '#shared/library/items'
import { programsWith } from '#shared/programs/harness'

/** The skills of one level: the user's, or a project's. */
export interface LevelSkills {
  states: Map<string, SkillAgentState>
  /** Why a skill's switches could not be read. */
  errors: Map<string, string>
  /** By names in lower case, for each copy the item that it was installed for; nothing for one without a marker. */
  owners: Map<string, (string | undefined)[]>
}

const none = (): LevelSkills => ({ states: new Map(), errors: new Map(), owners: new Map() })

export async function readLevel(scope: InstallScope, root?: string): Promise<LevelSkills> {
  const level = none()
  if (scope === 'project' && !root) return level
  const folders = skillRoots(root)
  const names = await Promise.all(Object.values(folders).map(skillDirNames))
  for (const name of new Set(names.flat())) {
    const copies = Object.values(folders).map((folder) => join(folder, name))
    const [claude = false, codex = false] = copies.map((copy) => existsSync(join(copy, 'SKILL.md')))
    if (!claude && !codex) continue
    level.states.set(name, {
      claude: { installed: claude, enabled: true },
      codex: { installed: codex, enabled: true },
    })
    const installed = copies.filter((_, index) => [claude, codex][index])
    const owners = level.owners.get(name.toLowerCase()) ?? []
    level.owners.set(name.toLowerCase(), [...owners, ...(await Promise.all(installed.map(readMarkerItemId)))])
  }

  const targets = [...level.states.keys()].map((slug) => ({ slug, scope, root }))
  for (const [slug, reply] of await readSkillVisibilities(targets)) {
    const state = level.states.get(slug)
    if (!state) continue
    if (reply.ok) for (const agent of programsWith('skillsReach')) state[agent].enabled = reply.state[agent]
    else level.errors.set(slug, reply.error)
  }
  return level
}

const mergeAgent = (nearer: SkillAgentState['claude'], farther: SkillAgentState['claude']) => ({
  installed: nearer.installed || farther.installed,
  enabled: nearer.installed ? nearer.enabled : farther.enabled,
})

/** All skills that agents find in the first of a project's folders, which lies in the others: the user's and the project's. */
export async function readSkills(folders: readonly string[]): Promise<Omit<LevelSkills, 'errors'>> {
  const [user, ...projects] = await Promise.all([
    readLevel('user'),
    ...folders.map((folder) => readLevel('project', folder)),
  ])
  const { states, owners } = user
  for (const project of projects) {
    for (const [slug, state] of project.states) {
      const known = states.get(slug)
      const merged = known && {
        claude: mergeAgent(known.claude, state.claude),
        codex: mergeAgent(known.codex, state.codex),
      }
      states.set(slug, merged ?? state)
    }
    for (const [name, items] of project.owners) owners.set(name, [...(owners.get(name) ?? []), ...items])
  }
  return { states, owners }
}
