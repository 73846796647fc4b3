import type { ComponentType } from 'react'
import { TEXT_FIELDS } from '#pages/kit/keyboard'
import { completeBridge, isNotifyWindow, isPopoutWindow, isShotWindow, reportCrash } from '#pages/kit/system'
import { lastTheme, wearTheme } from '#pages/kit/themes'
import './page.css'

interface Loaded {
  View: ComponentType
  installControlBridge?(): void
}

interface WindowKind {
  /** Whether this window is of the kind. */
  fits(): boolean
  load(): Promise<Loaded>
}

/** The browser puts no text into these, and would open an address that is dropped on them. */
const CLOSED_FIELDS = ':disabled, [readonly], [type="time"]'

/**
 * A text that is dropped on a field is for the field, and the browser puts it there. What may only be moved, as a
 * workspace's row within its list, has an id for its text.
 */
const isForField = ({ target, dataTransfer }: DragEvent): boolean =>
  target instanceof Element &&
  target.matches(TEXT_FIELDS) &&
  !target.matches(CLOSED_FIELDS) &&
  !dataTransfer?.types.includes('Files') &&
  dataTransfer?.effectAllowed !== 'move'

/** What is dropped beside every view that takes it must not replace the page. */
function ignoreStrayDrops() {
  for (const type of ['dragover', 'drop'] as const) {
    addEventListener(type, (event) => {
      if (!isForField(event)) event.preventDefault()
    })
  }
}

/** A window whose script didn't load says so and offers a reload, like one that fails while rendering. */
const failedKind = (error: unknown): Loaded => ({
  View() {
    throw error
  },
})

/** Loads and shows the first kind that fits the window. Never rejects: a failure goes to the crash log. */
export async function startPage(kinds: readonly WindowKind[]): Promise<void> {
  addEventListener('error', ({ error, message }) => reportCrash('error', error?.stack ? error : message))
  addEventListener('unhandledrejection', ({ reason }) => reportCrash('unhandledrejection', reason))
  ignoreStrayDrops()
  completeBridge()
  // Before the first render: only the cards of a notice window may show, never its background.
  document.documentElement.classList.toggle('notify-window', isNotifyWindow())
  try {
    // At once: the window appears when this page has loaded, which is before the settings have.
    if (!isNotifyWindow() && !isShotWindow()) wearTheme(lastTheme())
    const kind = kinds.find(({ fits }) => fits())
    if (!kind) throw new Error('The page has no view for this window')
    // React is imported here, not above, so that it loads beside the window's script and not before it.
    const [{ View, installControlBridge }, { draw }] = await Promise.all([
      kind.load().catch(failedKind),
      import('./draw.tsx'),
    ])
    try {
      // One window answers for the workspaces; two answers to one command would undo each other.
      if (!isPopoutWindow() && !isNotifyWindow() && !isShotWindow()) installControlBridge?.()
    } catch (error) {
      reportCrash('control-bridge', error)
    }
    draw(View)
  } catch (error) {
    reportCrash('render', error)
  }
}
