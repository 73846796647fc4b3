import { memo } from 'react'
import { YIELDS_KEYBOARD } from '#pages/kit/keyboard'
import { useChromeStore, useSettingsOpen } from '#pages/model/modes'
import { usePage } from '#pages/model/parts'
import { SidebarFooter } from './sidebar-footer.tsx'
import './sidebar.css'

/** The column at the left of the main window. */
export const Sidebar = memo(function Sidebar() {
  const mode = useChromeStore((chrome) => chrome.mode)
  const settingsOpen = useSettingsOpen(({ open }) => open)
  const place = settingsOpen ? 'settings' : mode
  const sections = Object.entries(usePage().sidebarSections)
    .filter(([, { shownIn }]) => shownIn.includes(place))
    .sort(([, a], [, b]) => a.order - b.order)
  return (
    <aside className="sidebar" data-mode={place} data-tips="beside" {...(!settingsOpen && YIELDS_KEYBOARD)}>
      {sections.map(([id, { View }]) => (
        <View key={id} />
      ))}
      <SidebarFooter />
    </aside>
  )
})
