import type { ComponentType } from 'react'
import { createRoot } from 'react-dom/client'
import '#pages/kit/themes'
import { isNotifyWindow, isPopoutWindow, isShotWindow, reportCrash } from '#pages/kit/system'
import { ErrorBoundary } from './error-boundary.tsx'
import './page.css'

export interface RootView {
  /** Whether this window is of the view's kind. */
  fits(): boolean
  View: ComponentType
}

/** A file dropped beside every view that takes files must not replace the page. */
function ignoreStrayDrops() {
  for (const type of ['dragover', 'drop']) addEventListener(type, (event) => event.preventDefault())
}

/** The last step of the page's script: shows the first view that fits the window. */
export function startPage(views: readonly RootView[], installControlBridge: () => void): void {
  addEventListener('error', ({ error, message }) => reportCrash('error', error?.stack ? error : message))
  addEventListener('unhandledrejection', ({ reason }) => reportCrash('unhandledrejection', reason))
  ignoreStrayDrops()
  try {
    // One window answers for the workspaces; two answers to one command would undo each other.
    if (!isPopoutWindow() && !isNotifyWindow() && !isShotWindow()) installControlBridge()
  } catch (error) {
    reportCrash('control-bridge', error)
  }
  // Before the first drawing: only the cards of a notice window may show, never its background.
  document.documentElement.classList.toggle('notify-window', isNotifyWindow())
  try {
    const View = views.find(({ fits }) => fits())?.View
    const place = document.getElementById('root')
    if (!View || !place) throw new Error('The page has no view for this window')
    createRoot(place).render(
      <ErrorBoundary>
        <View />
      </ErrorBoundary>,
    )
  } catch (error) {
    reportCrash('render', error)
  }
}
