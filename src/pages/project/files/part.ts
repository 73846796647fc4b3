import { lazyView } from '#pages/kit/ui'
import { inCurrent } from '#pages/model/actions'
import { shareShownFiles } from '#pages/model/files'
import { useChromeStore } from '#pages/model/modes'
import type { PagePart } from '#pages/model/parts'
import { shareDrafts } from './common-drafts.ts'
import { places } from './editor/places.ts'
import { guardDrafts } from './guard-drafts.ts'
import { dropUnseen } from './unseen.ts'

export const filesPart: PagePart = {
  paneBodies: { files: lazyView(async () => (await import('./files-pane.tsx')).FilesPane) },
  watchers: {
    drafts: guardDrafts,
    commonDrafts: shareDrafts,
    shownFiles: shareShownFiles,
    unseenFiles: dropUnseen,
    places: places.share,
  },
  actions: { prompts: inCurrent(() => useChromeStore.getState().setPromptsOpen(true)) },
}
