import { lazyView } from '#pages/kit/ui'
import { useChromeStore } from '#pages/model/modes'
import { usePage } from '#pages/model/parts'

const SideDrawer = lazyView(async () => (await import('./side-drawer.tsx')).SideDrawer)

export function DrawerHost() {
  const tab = useChromeStore(({ drawer }) => drawer)
  const { drawerTabs } = usePage()
  const panel = tab && drawerTabs[tab]
  return panel && <SideDrawer tab={tab} panel={panel} />
}
