import { installControlBridge } from '#pages/app/control'
import { type RootView, startPage } from '#pages/app/entry'
import { MainApp } from '#pages/app/root'
import { isNotifyWindow } from '#pages/kit/system'
import { NotifyOverlay } from '#pages/notices'

/** What each kind of window shows; the first row that fits decides. */
const rootViews: RootView[] = [
  { fits: isNotifyWindow, View: NotifyOverlay },
  { fits: () => true, View: MainApp },
]

startPage(rootViews, installControlBridge)
