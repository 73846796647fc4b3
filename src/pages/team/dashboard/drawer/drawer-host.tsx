import { useChromeStore, useSettingsOpen } from '#pages/model/modes'
import { usePage } from '#pages/model/parts'
import { SideDrawer } from './side-drawer.tsx'

export function DrawerHost() {
  const tab = useChromeStore(({ drawer }) => drawer)
  const { drawerTabs } = usePage()
  // The drawer would cover the settings. It is only hidden, since it may hold a note that is being written.
  const hidden = useSettingsOpen(({ open }) => open)
  return tab && <SideDrawer tab={tab} panel={drawerTabs[tab]} hidden={hidden} />
}
