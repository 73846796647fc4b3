import { type RefObject, useEffect, useEffectEvent, useRef, useState } from 'react'
import { withDeadline } from '#shared/base'
import type { BrowserPreview, BrowserTabView } from '#shared/browser'
import { createStills } from './stills.ts'

/** What lies over the page waits no longer than this for the picture. */
const HIDE_MS = 150
/** A page that loads changes its title and its address in a row. */
const SETTLE_MS = 150
const RENEW_MS = 3000

/** The main canvas shows a pane whose workspace is open too, out of sight: that one must not hide the other's page. */
const showing = new Set<{ paneId: string }>()
const sendVisible = (paneId: string) =>
  yelto.browserSetVisible(
    paneId,
    [...showing].some((view) => view.paneId === paneId),
  )

interface Sight {
  /** The main process counts a page as shown in the window that has just got it, until that says otherwise. */
  owned: boolean
  /** The window shows the pane, and the pane its page. */
  inSight: boolean
  /** A menu, a dialog or a floating area lies over it. */
  overlaid: boolean
  coveredByPane: boolean
}

/** Shows and hides the live page. Answers the still picture that stands for it while something lies over the hole. */
export function useView(
  paneId: string,
  tab: BrowserTabView | undefined,
  hole: RefObject<HTMLElement | null>,
  { owned, inSight, overlaid, coveredByPane }: Sight,
) {
  const [preview, setPreview] = useState<BrowserPreview>()
  const stills = useRef<ReturnType<typeof createStills>>(undefined)
  const frozen = inSight && (overlaid || coveredByPane)
  const live = frozen && !overlaid

  // biome-ignore lint/correctness/useExhaustiveDependencies: a window that has just got the page says whether it shows it
  useEffect(() => {
    if (frozen) {
      const taken = createStills(paneId, setPreview)
      stills.current = taken
      void withDeadline(taken.snapshot(), HIDE_MS, () => {}).then(() => stills.current === taken && sendVisible(paneId))
      return () => {
        taken.end()
        stills.current = undefined
        setPreview(undefined)
      }
    }
    const view = { paneId }
    if (inSight) showing.add(view)
    sendVisible(paneId)
    return () => void showing.delete(view)
  }, [paneId, owned, inSight, frozen])
  useEffect(() => () => sendVisible(paneId), [paneId])

  const renew = useEffectEvent(() => document.hidden || stills.current?.snapshot())
  const pageKey = [tab?.id, tab?.url, tab?.title, tab?.loading, tab?.zoom].join('|')
  // biome-ignore lint/correctness/useExhaustiveDependencies: each change of the page asks for a new picture
  useEffect(() => {
    if (!stills.current) return
    const timer = setTimeout(() => renew(), SETTLE_MS)
    return () => clearTimeout(timer)
  }, [pageKey])
  useEffect(() => {
    if (!frozen || !hole.current) return
    let timer: ReturnType<typeof setTimeout> | undefined
    let told = false
    const sizes = new ResizeObserver(() => {
      clearTimeout(timer)
      // The observer first reports the size that the first picture has.
      if (told) timer = setTimeout(() => renew(), SETTLE_MS)
      told = true
    })
    sizes.observe(hole.current)
    return () => {
      sizes.disconnect()
      clearTimeout(timer)
    }
  }, [frozen, hole])
  useEffect(() => {
    if (!live) return
    const timer = setInterval(() => renew(), RENEW_MS)
    return () => clearInterval(timer)
  }, [live])

  return preview && preview.tabId === tab?.id && preview.url === tab.url ? preview.image : undefined
}
