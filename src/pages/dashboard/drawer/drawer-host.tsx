import { lazyView } from '#pages/kit/ui'
import { useChromeStore, useSettingsOpen } from '#pages/model/modes'
import { usePage } from '#pages/model/parts'

const SideDrawer = lazyView(async () => (await import('./side-drawer.tsx')).SideDrawer)

export function DrawerHost() {
  const tab = useChromeStore(({ drawer }) => drawer)
  const { drawerTabs } = usePage()
  const panel = tab && drawerTabs[tab]
  // It would cover the settings. Only hidden, since it may hold a note that is being written.
  const hidden = useSettingsOpen(({ open }) => open)
  return panel && <SideDrawer tab={tab} panel={panel} hidden={hidden} />
}
