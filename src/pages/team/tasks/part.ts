import type { PagePart } from '#pages/model/parts'
import { lastDraft } from './form/draft.ts'

export const tasksPart: PagePart = { watchers: { newTask: lastDraft.share } }
