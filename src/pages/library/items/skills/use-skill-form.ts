import { useCallback } from 'react'
import { useLoad } from '#pages/kit/ui'
import { useTypedEdits } from '#pages/model/chats'
import type { MySkill, SkillDraft, SkillSource } from '#shared/library/items'
import { firstProject, useProjects } from '../catalog/projects.ts'
import { editsOf, placeOf } from './my-skill.ts'
import { slugFault } from './slug.ts'

interface Texts extends SkillSource {
  slug: string
}

/** Where the skill is to work. */
interface Place extends Pick<SkillDraft, 'alsoCodex' | 'scope'> {
  workspaceId?: string
}

interface Edits extends Texts, Place {
  /** What the file said when they were begun. */
  base: string
}

const contentOf = ({ description, instructions }: SkillSource) => JSON.stringify([description, instructions])

async function readSkill(skill: MySkill): Promise<SkillSource> {
  const source = await yelto.skillsRead(placeOf(skill))
  if (!source) throw new Error('Не удалось прочитать SKILL.md этого скилла.')
  return source
}

/** What the user writes into a new skill, or changes in one of his own. */
export function useSkillForm(edit?: MySkill) {
  const projects = useProjects()
  const source = useLoad(useCallback(async () => edit && readSkill(edit), [edit]))
  /** Lies over what the file says, also after the user was called to an agent meanwhile. */
  const { edits, setEdits, forget } = useTypedEdits<Edits>(editsOf(edit))
  const {
    base = source.value && contentOf(source.value),
    alsoCodex = edit?.codexInstalled ?? false,
    scope = edit?.origin ?? 'user',
    workspaceId = edit ? edit.workspaceId : firstProject(projects),
    ...typed
  } = edits

  const texts: Texts = {
    slug: edit?.slug ?? '',
    description: edit?.description ?? '',
    instructions: '',
    ...source.value,
    ...typed,
  }
  // A skill of an archived workspace can still be changed.
  const root = edit ? placeOf(edit).root : projects.find(({ id }) => id === workspaceId)?.root
  const fault = slugFault(texts.slug)
  const draft: SkillDraft = {
    ...texts,
    description: texts.description.trim(),
    alsoCodex,
    scope,
    root: scope === 'workspace' ? root : undefined,
  }
  // Without the text of a skill, saving would put an empty one in its place.
  const known = !edit || source.value !== undefined
  const placed = scope === 'user' || root !== undefined

  return {
    texts,
    /** An agent may have written there since the form was opened. */
    async hasChangedMeanwhile(): Promise<boolean> {
      const now = edit && (await yelto.skillsRead(placeOf(edit)))
      return !!now && ![base, contentOf(draft)].includes(contentOf(now))
    },
    type: (change: Partial<Texts>) => setEdits((now) => ({ ...now, ...(base && { base }), ...change })),
    place: (change: Partial<Place>) => setEdits((now) => ({ ...now, ...change })),
    forget,
    touched: Object.keys(typed).length > 0,
    fault,
    alsoCodex,
    scope,
    projects,
    workspaceId,
    source,
    draft,
    ready: known && placed && texts.slug !== '' && !fault && draft.description !== '',
  }
}
