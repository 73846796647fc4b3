import { withDeadline } from '#shared/base'
import type { BrowserPreview } from '#shared/browser'

/** The next picture waits no longer for the one before. */
const PICTURE_LIMIT_MS = 3000

/** Takes still pictures of a pane's page, one at a time. Calls in between make one more of it. */
export function createStills(paneId: string, show: (picture: BrowserPreview) => void) {
  let taking: Promise<void> | undefined
  let again = false
  let ended = false

  async function take() {
    do {
      again = false
      // Without a picture the hole shows the pane's background.
      const asked = Promise.resolve(yelto.browserPreview(paneId)).catch(() => null)
      const shown = asked.then((picture) => picture && !ended && show(picture))
      await withDeadline(shown, PICTURE_LIMIT_MS, () => {})
    } while (again && !ended)
    taking = undefined
  }

  return {
    snapshot(): Promise<void> {
      again = true
      taking ??= take()
      return taking
    },
    end() {
      ended = true
    },
  }
}
