import { ColumnGrip } from '#pages/model/layout'
import { useSettingsStore } from '#pages/model/settings'

const savedWidth = (): number => useSettingsStore.getState().settings.sidebarWidth

/** The handle at the sidebar's edge. */
export const SidebarResizer = () => (
  <ColumnGrip
    label="Ширина панели"
    hint="Потяните, чтобы изменить ширину панели"
    edge="left"
    width={useSettingsStore(({ settings }) => settings.sidebarWidth)}
    least={56}
    most={600}
    onMove={(width, grip) => grip.closest<HTMLElement>('.page-frame')?.style.setProperty('--sidebar-w', `${width}px`)}
    onChange={(sidebarWidth) => {
      if (sidebarWidth !== savedWidth()) useSettingsStore.getState().update({ sidebarWidth })
    }}
  />
)
