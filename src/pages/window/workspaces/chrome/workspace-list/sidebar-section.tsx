import type { ReactNode } from 'react'
import { Badge, FIRST_CLICK_ONLY, IconButton } from '#pages/kit/ui'

interface Props {
  title: ReactNode
  count?: number
  addTitle: string
  onAdd(): void
  addDisabled?: boolean
}

/** The heading of a list in the sidebar, with the button that adds to it. */
export const SidebarSection = ({ title, count = 0, addTitle, onAdd, addDisabled }: Props) => (
  <header className="sidebar-section">
    <h2>{title}</h2>
    {count > 0 && <Badge>{count}</Badge>}
    <IconButton icon="plus" size={14} label={addTitle} disabled={addDisabled} onClick={onAdd} {...FIRST_CLICK_ONLY} />
  </header>
)
