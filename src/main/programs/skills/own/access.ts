import { trimmed } from '#shared/base'
import type { ReachReply, SkillAgent, VisibilityReply } from '#shared/library/items'
import { programCan, programsWith } from '#shared/programs/harness'
import { setSkillReach } from '../reach/rules.ts'
import { readSkillVisibility, setSkillVisibility } from '../visibility/switches.ts'
import { keepDifferingCopy, syncToCodex } from './codex-copy.ts'
import { type ChangeSkill, failure, foldersIn, hasText, nameIn, type Request } from './requests.ts'

const NO_FILE = 'Файл скилла не найден.'

/** Which agent programs see the user's own skills, and in which panes. */
export const createAccess = (change: ChangeSkill) => ({
  async setMySkillVisibility(request: Request): Promise<VisibilityReply> {
    const folders = foldersIn(request, NO_FILE)
    if ('error' in folders) return failure(folders.error)
    const { agent } = request
    if (!programCan(agent, 'skillsReach')) return failure('Неизвестный агент.')
    const enabled = !!request.enabled
    return change(folders, async () => {
      if (!hasText(folders.dir)) return failure(NO_FILE)
      if (agent === 'codex' && !hasText(folders.codexDir)) {
        if (!enabled) return failure('Копия скилла для Codex не установлена.')
        // Off until the copy is whole.
        const hidden = await setSkillVisibility(folders.target, 'codex', false)
        if (!hidden.ok) return hidden
        await keepDifferingCopy(folders)
        const error = await syncToCodex(folders)
        if (error) return failure(error)
      }
      return setSkillVisibility(folders.target, agent, enabled)
    })
  },

  async setMySkillReach(request: Request): Promise<ReachReply> {
    const folders = foldersIn(request, 'Не удалось определить воркспейс скилла.')
    if ('error' in folders) return failure(folders.error)
    const { slug, scope: origin } = nameIn(request)
    const { reach, known } = request
    const reply = setSkillReach({ slug, origin, workspaceId: trimmed(request.workspaceId), reach, known })
    if (!reply.ok || reply.reach.mode === 'everywhere') return reply
    // A limit only takes a skill away from panes, so it must be on for all the others.
    return change(folders, async () => {
      const seen = await readSkillVisibility(folders.target)
      if (!seen.ok) return { ...reply, error: seen.error }
      const wanted: SkillAgent[] = hasText(folders.codexDir) ? programsWith('skillsReach') : ['claude']
      for (const agent of wanted.filter((each) => !seen.state[each])) {
        const switched = await setSkillVisibility(folders.target, agent, true)
        if (!switched.ok) return { ...reply, error: switched.error }
      }
      return reply
    })
  },
})
