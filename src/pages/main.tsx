import { NotifyOverlay } from '#pages/notices'
import { installControlBridge } from '#pages/shell/control'
import { isNotifyWindow, type RootView, startPage } from '#pages/shell/entry'
import { MainApp } from '#pages/shell/root'

/** What each kind of window shows; the first row that fits decides. */
const rootViews: RootView[] = [
  { fits: isNotifyWindow, View: NotifyOverlay },
  { fits: () => true, View: MainApp },
]

startPage(rootViews, installControlBridge)
