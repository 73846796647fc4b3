import { existsSync } from 'node:fs'
import { stat } from 'node:fs/promises'
import { join, resolve } from 'node:path'
import { messageOf } from '#shared/base'
import {
  type MySkill,
  parseFrontmatter,
  type SkillReach,
  type SkillRoot,
  type VisibilityReply,
} from '#shared/library/items'
import { EVERYWHERE, reachKey, readReachFile } from '../reach/rules.ts'
import {
  DISABLED_FILE,
  migrateLegacyDisabledSkill,
  readSkillVisibilities,
  readSkillVisibility,
  skillDirNames,
} from '../visibility/switches.ts'
import { extrasDrifted, readSkillText } from './codex-copy.ts'
import { migrateLegacyWorkspaceCodex } from './legacy-codex.ts'
import { foldersBelow, type SkillFolders, skillRoots } from './places.ts'

/** A folder of skills is listed once, whatever the case in which two workspaces name it. */
const folderKey = (path: string): string => resolve(path).toLowerCase()

/** Brings the skill to the present layout. Answers the first failure; the skill is listed all the same. */
async function migrate(
  folders: SkillFolders,
  workspace: SkillRoot | undefined,
  projects: readonly string[],
): Promise<string | undefined> {
  const { dir, codexDir, target } = folders
  let failure: string | undefined
  if ([dir, codexDir].some((folder) => existsSync(join(folder, DISABLED_FILE)))) {
    const moved = await migrateLegacyDisabledSkill(target)
    if (!moved.ok) failure = moved.error
  }
  const skill = workspace && (await readSkillText(dir))
  if (skill) {
    await migrateLegacyWorkspaceCodex(folders, skill.text, projects).catch((error) => (failure ??= messageOf(error)))
  }
  return failure
}

async function readSkill(
  { dir, codexDir, target }: SkillFolders,
  switches: VisibilityReply | undefined,
): Promise<Omit<MySkill, 'origin' | 'reach'> | undefined> {
  const [skill, copy] = await Promise.all([readSkillText(dir), readSkillText(codexDir)])
  if (!skill) return undefined
  const { name, description } = parseFrontmatter(skill.text)
  // Read for all skills at once, a failure lacks the words that say what failed.
  const visibility = switches?.ok ? switches : await readSkillVisibility(target)
  const seen = visibility.ok ? visibility.state : { claude: true, codex: true }
  return {
    slug: target.slug,
    name: name || target.slug,
    description,
    dir,
    claudeInstalled: true,
    claudeEnabled: seen.claude && !skill.disabled,
    codexInstalled: !!copy,
    codexEnabled: seen.codex && !copy?.disabled,
    codexDrifted: !!copy && (copy.text !== skill.text || (await extrasDrifted(dir, codexDir))),
    ...(!visibility.ok && { visibilityError: visibility.error }),
    updatedAt: await stat(skill.file).then(
      ({ mtimeMs }) => mtimeMs,
      () => 0,
    ),
  }
}

/** With the folders of all projects the skills are brought to the present layout first. */
async function scanRoot(
  workspace: SkillRoot | undefined,
  rules: Record<string, SkillReach>,
  projects?: readonly string[],
): Promise<MySkill[]> {
  const origin = workspace ? 'workspace' : 'user'
  const names = await skillDirNames(skillRoots(workspace?.root).claude)
  const skills = names.sort().map((slug) => foldersBelow(workspace?.root, slug))
  const failures = projects ? await Promise.all(skills.map((skill) => migrate(skill, workspace, projects))) : []
  const switches = await readSkillVisibilities(skills.map(({ target }) => target))
  const listed = await Promise.all(
    skills.map(async (skill, at): Promise<MySkill[]> => {
      const entry = await readSkill(skill, switches.get(skill.target.slug))
      if (!entry) return []
      const visibilityError = failures[at] ?? entry.visibilityError
      return [
        {
          ...entry,
          origin,
          ...(workspace && { workspaceId: workspace.id, workspaceName: workspace.name }),
          ...(visibilityError && { visibilityError }),
          reach: rules[reachKey(entry.slug, origin, workspace?.id)] ?? EVERYWHERE,
        },
      ]
    }),
  )
  return listed.flat()
}

/** The user's skills, then those of each workspace's project. `migrates`: brings them to the present layout first. */
export async function listMySkills(workspaces: readonly SkillRoot[], migrates: boolean): Promise<MySkill[]> {
  const rules = readReachFile()
  const userKey = folderKey(skillRoots().claude)
  const projects = new Map<string, SkillRoot>()
  for (const workspace of workspaces.filter(({ root }) => root)) {
    const key = folderKey(skillRoots(workspace.root).claude)
    if (key !== userKey && !projects.has(key)) projects.set(key, workspace)
  }
  const roots = migrates ? [...projects.values()].map(({ root }) => root) : undefined
  const skills = await scanRoot(undefined, rules, roots)
  for (const project of projects.values()) skills.push(...(await scanRoot(project, rules, roots)))
  return skills
}
