import { isPopoutWindow } from '#pages/kit/system'
import { findPane } from '#pages/model/records'
import { useStore } from '#pages/model/workspaces'
import { HARNESS_CAPS } from '#shared/programs/harness'
import type { LimitFallbackOffer } from '#shared/programs/limits'
import { showOffers } from './store.ts'
import { clockTime } from './texts.ts'

function outlook({ mode, choice, waitAt, autoAt, limit: { resetsAt = 0 } }: LimitFallbackOffer): string {
  if (mode !== 'auto') return 'Можно продолжить в другом аккаунте или CLI — откройте панель.'
  const at = resetsAt > Date.now() ? ` в ${clockTime(new Date(resetsAt))}` : ''
  if (choice === 'wait' && waitAt) return `Продолжу сам после сброса${at}.`
  if (choice !== 'wait' && autoAt) return 'Продолжу сам в другом аккаунте или CLI.'
  return 'Нужно ваше решение — откройте панель.'
}

/** Tells a user who does not look at the pane's workspace. One window does. */
function announce(offer: LimitFallbackOffer): void {
  const { workspaces, activeWorkspaceId } = useStore.getState()
  const place = findPane(workspaces, offer.paneId)
  if (!place || isPopoutWindow()) return
  const { pane, workspace } = place
  if (document.hasFocus() && workspace.id === activeWorkspaceId) return
  const { text } = offer.limit
  yelto.notifyShow?.({
    id: `limit:${offer.id}`,
    paneId: pane.id,
    title: pane.title,
    workspace: workspace.name,
    text: `Лимит ${HARNESS_CAPS[offer.from].short}. ${text ? `${text}\n` : ''}${outlook(offer)}`,
    reason: 'waiting',
    sticky: false,
    ts: Date.now(),
  })
}

/** Follows the offers for panes at their limits until the returned function is called. */
export function initLimitFallback(): () => void {
  const seen = new Set<string>()
  let told = false
  const end = yelto.onLimitFallbackChanged?.((offers) => {
    told = true
    for (const offer of offers) {
      // An offer that is still being checked has nothing to say yet.
      if (offer.status === 'checking' || seen.has(offer.id)) continue
      seen.add(offer.id)
      announce(offer)
    }
    showOffers(offers)
  })
  yelto.limitFallbackList?.().then(
    (offers) => {
      if (told) return
      for (const { id } of offers) seen.add(id)
      showOffers(offers)
    },
    () => {}, // the next change brings the list
  )
  return () => {
    told = true
    end?.()
  }
}
