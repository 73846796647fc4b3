import type { SystemOpener } from '#desktop'
import type { Subsystem } from '#main/base/subsystem'
import { createEvents } from '#shared/base'
import { createOwnSkills, type OwnSkillsDeps } from './own/own-skills.ts'
import { slashSkills } from './slash-skills.ts'

export interface SkillsDeps extends OwnSkillsDeps {
  opener: Pick<SystemOpener, 'openPath' | 'showInFolder'>
}

interface SkillsEvents {
  created: [slug: string]
}

/** The skills of the user and of his projects, and which agent programs and panes see them. */
export function createSkills({ opener, ...deps }: SkillsDeps) {
  const events = createEvents<SkillsEvents>('skills')
  const skills = createOwnSkills(deps)
  return {
    requests: {
      'skills:list': skills.list,
      async 'skills:create'(request) {
        const reply = await skills.createSkill(request)
        if (reply.ok) events.emit('created', reply.slug)
        return reply
      },
      'skills:update': skills.updateSkill,
      'skills:delete': skills.deleteSkill,
      'skills:read': skills.readSkillSource,
      'skills:setVisibility': skills.setMySkillVisibility,
      'skills:setReach': skills.setMySkillReach,
      'skills:sync': skills.syncMySkillToCodex,
      async 'skills:open'(request) {
        const { file, folder = '' } = skills.openSkillFolder(request) ?? {}
        if (file) opener.showInFolder(file)
        else if (folder) await opener.openPath(folder)
      },
    },
    on: events.on,
    /** The skills that a chat's composer offers as commands. */
    slashSkills: slashSkills(skills.seen),
  } satisfies Subsystem & Record<string, unknown>
}

export type Skills = ReturnType<typeof createSkills>
