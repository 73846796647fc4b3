import { yeltoPath } from '#main/base/platform'
import { lazy, type Subsystem } from '#main/base/subsystem'
import type { PickRecord } from '#shared/browser'
import { DesignReviewService } from './service.ts'

export interface DesignNotesDeps {
  picksOf(paneId: string): Promise<readonly PickRecord[]>
  /** A PNG of the tab, which must show this address. */
  screenshotOf(paneId: string, tabId: string, url: string): Promise<Uint8Array>
}

/** Notes on the look of the project's own pages, with pictures of before and after. */
export function createDesignNotes({ picksOf, screenshotOf }: DesignNotesDeps) {
  const notes = lazy(() => new DesignReviewService(yeltoPath('design-reviews')))
  return {
    requests: {
      'design:list': (root) => notes().list(root),
      async 'design:capture'({ paneId, tabId, pickId, root, id, text }) {
        const pick = (await picksOf(paneId)).find((picked) => picked.id === pickId)
        if (!pick) throw new Error('Сначала укажите элемент в браузере')
        return notes().capture(root, id, text, pick, (url) => screenshotOf(paneId, tabId, url))
      },
      'design:compare': (root, id, paneId, tabId) =>
        notes().compare(root, id, (url) => screenshotOf(paneId, tabId, url)),
      'design:resolve': (root, id, resolved) => notes().resolve(root, id, resolved),
      'design:remove': (root, ids) => notes().remove(root, ids),
      'design:image': (root, id, after) => notes().image(root, id, after),
      'design:feedback': (root, ids, reviewedStale) => notes().feedback(root, ids, reviewedStale),
    },
  } satisfies Subsystem
}
