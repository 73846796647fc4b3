import { mkdir, readFile, rm } from 'node:fs/promises'
import { join } from 'node:path'
import { text } from '#shared/base'
import type { InstallScope, SkillAgent, SkillResult, SkillSaved } from '#shared/library/items'
import { replaceText, userMessage } from '#shared/platform'
import { programsWith } from '#shared/programs/harness'
import { INSTALL_MARKER, readMarkerItemId } from '../marker.ts'
import { removeSkillReach } from '../reach/rules.ts'
import { isSkillName, removeSkillVisibility, SKILL_FILE } from '../visibility/switches.ts'
import {
  FOREIGN_COPY,
  keepDifferingCopy,
  lookAtCodexCopy,
  removeCodexCopy,
  syncToCodex,
  withdrawFromCodex,
} from './codex-copy.ts'
import { foldersOf, type SkillFolders } from './places.ts'
import { type ChangeSkill, failure, foldersIn, hasText, nameIn, type Request } from './requests.ts'
import { buildSkillMd, patchSkillMd, type SkillContent } from './skill-file.ts'

export interface EditingDeps {
  change: ChangeSkill
  /** A skill that the library had installed in these folders is deleted, or the user's own from now on. */
  removedLibrarySkill(itemId: string, scope: InstallScope, folders: string[]): Promise<void>
}

const NO_FOLDER = 'Не удалось определить папку скилла.'
const NO_PROJECT = 'Выберите воркспейс с папкой проекта.'

const writeText = (dir: string, content: string) => replaceText(join(dir, SKILL_FILE), content, { foreign: true })

const contentIn = ({ description, instructions }: Request, { target }: SkillFolders): SkillContent => ({
  slug: target.slug,
  description: text(description),
  instructions: text(instructions),
})

const changed = ({ target }: SkillFolders, warning?: string) =>
  ({ ok: true, slug: target.slug, ...(warning && { warning }) }) as const

const saved = (folders: SkillFolders, warning?: string): SkillSaved => ({
  ...changed(folders, warning),
  dir: folders.dir,
})

/** Writes, copies and deletes the user's own skills. */
export function createEditing({ change, removedLibrarySkill }: EditingDeps) {
  /** The library deletes what it has installed; it must not take the user's own text for that. */
  async function disown({ dir, codexDir, target }: SkillFolders, folders = [dir]): Promise<void> {
    const itemId = (await readMarkerItemId(dir)) ?? (await readMarkerItemId(codexDir))
    if (!itemId) return
    await rm(join(dir, INSTALL_MARKER), { force: true })
    await removedLibrarySkill(itemId, target.scope, folders)
  }

  return {
    async createSkill(request: Request): Promise<SkillSaved> {
      const folders = foldersIn(request, NO_PROJECT)
      if ('error' in folders) return folders
      const content = contentIn(request, folders)
      if (!content.description.trim()) {
        return failure('Опишите, когда применять скилл, — по описанию агент его и выбирает.')
      }
      return change(folders, async () => {
        if (hasText(folders.dir)) {
          return failure(`Скилл «${content.slug}» здесь уже есть — откройте его и отредактируйте.`, 'exists')
        }
        try {
          await disown(folders)
          await mkdir(folders.dir, { recursive: true })
          await writeText(folders.dir, buildSkillMd(content))
        } catch (error) {
          return failure(`Не удалось создать скилл: ${userMessage(error)}`)
        }
        if (request.alsoCodex !== true) return saved(folders)
        const taken = (await lookAtCodexCopy(folders)).kind === 'foreign'
        return saved(folders, taken ? FOREIGN_COPY : await syncToCodex(folders))
      })
    },

    async updateSkill(request: Request): Promise<SkillSaved> {
      const folders = foldersIn(request, NO_PROJECT)
      if ('error' in folders) return folders
      const alsoCodex = request.alsoCodex === true
      return change(folders, async () => {
        if (!hasText(folders.dir)) return failure('Скилл не найден — возможно, папку удалили снаружи.', 'missing')
        // Looked at before the edit, after which every copy differs.
        const copy = await lookAtCodexCopy(folders)
        let kept: string | undefined
        try {
          if (alsoCodex) kept = await keepDifferingCopy(folders)
          const present = await readFile(join(folders.dir, SKILL_FILE), 'utf8')
          await writeText(folders.dir, patchSkillMd(present, contentIn(request, folders)))
          await disown(folders)
        } catch (error) {
          return failure(`Не удалось сохранить скилл: ${userMessage(error)}`)
        }
        return saved(
          folders,
          alsoCodex ? ((await syncToCodex(folders)) ?? kept) : await withdrawFromCodex(folders, copy),
        )
      })
    },

    async syncMySkillToCodex(request: Request): Promise<SkillResult> {
      const folders = foldersIn(request, NO_FOLDER)
      if ('error' in folders) return folders
      return change(folders, async () => {
        const warning = await keepDifferingCopy(folders)
        const error = await syncToCodex(folders)
        return error ? failure(error) : changed(folders, warning)
      })
    },

    /** Deletes also a skill whose name no own skill could have. */
    async deleteSkill(slug: string, scope: string, root?: string, workspaceId?: string): Promise<SkillResult> {
      const name = nameIn({ slug, scope, root })
      if (!isSkillName(name.slug)) return failure('Неизвестный скилл.', 'bad-slug')
      const folders = foldersOf(name)
      if (!folders) return failure(NO_FOLDER)
      return change(folders, async () => {
        try {
          const copy = await lookAtCodexCopy(folders)
          const ours = copy.kind !== 'foreign'
          const agents: SkillAgent[] = ours ? programsWith('skillsReach') : ['claude']
          const cleared = await removeSkillVisibility(folders.target, agents)
          if (!cleared.ok) return failure(cleared.error)
          await disown(folders, ours ? [folders.dir, folders.codexDir] : [folders.dir])
          // First: without the skill itself nothing would list what is left of it.
          if (ours) await removeCodexCopy(folders, copy)
          await rm(folders.dir, { recursive: true, force: true })
          removeSkillReach(name.slug, name.scope, workspaceId)
          return changed(
            folders,
            ours ? undefined : `Скилл Codex с тем же именем и другим текстом остался: ${folders.codexDir}`,
          )
        } catch (error) {
          return failure(`Не удалось удалить скилл: ${userMessage(error)}`)
        }
      })
    },
  }
}
