import { MainView, type RootView, startPage } from '#pages/shell/entry'

/** What each kind of window shows; the first row that fits decides. */
const rootViews: RootView[] = [{ fits: () => true, View: MainView }]

startPage(rootViews)
