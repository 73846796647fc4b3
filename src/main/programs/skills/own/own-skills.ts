// The skills that the user writes and manages himself. Nothing is kept here: the folders, the agent programs'
// configuration and the rules of reach are all there is.
import { existsSync } from 'node:fs'
import { join, relative } from 'node:path'
import { readOptional } from '#main/base/platform'
import { onlyObjects, serialQueue, text } from '#shared/base'
import { type MySkill, parseFrontmatter, type SkillRoot, type SkillSource } from '#shared/library/items'
import { onAnsweringDisks, requireDisk } from '#shared/platform'
import { resolveSkillVisibilityPaths, SKILL_FILE } from '../visibility/switches.ts'
import { createAccess } from './access.ts'
import { createEditing, type EditingDeps } from './editing.ts'
import { listMySkills } from './listing.ts'
import { type ChangeSkill, foldersIn, hasText, type Request } from './requests.ts'

export interface OwnSkillsDeps extends Pick<EditingDeps, 'removedLibrarySkill'> {
  /** Runs a change of these paths of a project, and brings it into the copies that agents work in. */
  changeProject<T>(root: string, paths: readonly string[], change: () => Promise<T>): Promise<T>
}

export function createOwnSkills({ changeProject, removedLibrarySkill }: OwnSkillsDeps) {
  /**
   * Nobody waits in it for a disk that doesn't answer, or until something is installed into a project: the skills of all
   * other projects would wait too.
   */
  const turns = serialQueue()
  const change: ChangeSkill = async ({ dir, codexDir, target }, work) => {
    const { scope, root = '' } = target
    if (scope === 'user') return turns.run(work)
    await requireDisk(root)
    const paths = [dir, codexDir, resolveSkillVisibilityPaths(target).claudeSettings]
    return changeProject(
      root,
      paths.map((path) => relative(root, path)),
      () => turns.run(work),
    )
  }
  async function look(workspaces: readonly SkillRoot[], migrates: boolean): Promise<MySkill[]> {
    const answering = await onAnsweringDisks(workspaces)
    // What a project has that can't be read now must not be taken for another one's.
    const areAll = answering.length === workspaces.length
    return turns.run(() => listMySkills(answering, migrates && areAll))
  }

  return {
    ...createEditing({ change, removedLibrarySkill }),
    ...createAccess(change),

    list(workspaces: unknown): Promise<MySkill[]> {
      const roots = onlyObjects(workspaces).map(({ id, name, root }) => ({
        id: text(id),
        name: text(name),
        root: text(root),
      }))
      return look(roots, true)
    },

    /** The same list for who only looks: no file is touched. */
    seen: (workspaces: readonly SkillRoot[]): Promise<MySkill[]> => look(workspaces, false),

    async readSkillSource(request: Request): Promise<SkillSource | null> {
      const folders = foldersIn(request, '')
      if ('error' in folders) return null
      const content = await readOptional(join(folders.dir, SKILL_FILE)).catch(() => undefined)
      if (content === undefined) return null
      const { description, body } = parseFrontmatter(content)
      return { description, instructions: body }
    },

    /** The skill's file to show in its folder, or the folder to open. */
    openSkillFolder(request: Request): { file?: string; folder: string } | undefined {
      const folders = foldersIn(request, '')
      if ('error' in folders || !existsSync(folders.dir)) return undefined
      return { folder: folders.dir, file: hasText(folders.dir) ? join(folders.dir, SKILL_FILE) : undefined }
    },
  }
}
