// A pane's page lies over the hole that the owner's page has reported, and is seen while owner and hole are.

import type { DesktopWindow, WebView } from '#desktop'
import { agentActive, type BrowserPaneRecord, isShown, keepsHumanWaiting } from './records.ts'
import { clampRect, sameRect } from './rect.ts'

/** A page that no window shows is driven at a size of its own. */
const refreshViewports = ({ tabs }: BrowserPaneRecord) => {
  for (const { driver } of tabs) driver?.refreshViewport()
}

export function applyVisible(pane: BrowserPaneRecord): void {
  pane.attached?.surface.setVisible(isShown(pane))
  if (isShown(pane)) pane.onShown?.()
  for (const tab of pane.tabs) if (keepsHumanWaiting({ pane, tab })) tab.onSeen?.()
}

export function applyBounds(pane: BrowserPaneRecord): void {
  const { rect, attached, owner } = pane
  if (!rect || !attached || !owner) return
  const bounds = clampRect(rect, owner.contentSize(), owner.page.zoom())
  if (sameRect(pane.appliedRect, bounds)) return
  pane.appliedRect = bounds
  attached.surface.setBounds(bounds)
  refreshViewports(pane)
}

export function detachViewFromWindow(pane: BrowserPaneRecord): void {
  pane.attached?.surface.unmount()
  // With its old size the view would appear at its old place when it comes back.
  pane.attached?.surface.setBounds({ x: 0, y: 0, width: 0, height: 0 })
  Object.assign(pane, { attached: undefined, appliedRect: undefined })
  refreshViewports(pane)
}

/** In place of the view that the pane showed before. */
export function attachViewToWindow(pane: BrowserPaneRecord, view: WebView, owner: DesktopWindow): void {
  if (view !== pane.attached) {
    const left = pane.tabs.find((tab) => tab.view === pane.attached)
    if (left && agentActive(left) && left.agent && left.view?.isAudible()) left.view.setMuted(true)
    detachViewFromWindow(pane)
    pane.attached = view
    view.surface.mount(owner)
    view.setMuted(false)
  }
  applyVisible(pane)
  applyBounds(pane)
}

/** A page never takes the keyboard in a window that the human is not using. */
export function focusPage(pane: BrowserPaneRecord, from = pane.owner): void {
  if (from === pane.owner && from?.isFocused()) pane.attached?.surface.focus()
}
