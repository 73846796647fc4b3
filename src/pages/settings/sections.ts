import type { ComponentType } from 'react'
import { NAV, type SettingsSection } from '#pages/workspaces/chrome'

/** What the settings screen gives to each page. */
export interface SettingsPageProps {
  /** Closes the screen once everything is saved. */
  onClose(): void
  onSection(section: string): void
}

type SettingsPage = ComponentType<SettingsPageProps>

const pages = new Map<string, SettingsPage>()

/** Gives a section of the list its page; a section without one isn't shown. */
export function addSettingsPage(section: string, Page: SettingsPage): void {
  pages.set(section, Page)
}

export const hasSettingsPage = (section: string): boolean => pages.has(section)

export interface ShownSection extends SettingsSection {
  Page: SettingsPage
}

/** The section with this id, or the first one that has a page. */
export function sectionToShow(id: string): ShownSection | undefined {
  const offered = NAV.filter((section) => hasSettingsPage(section.id))
  const section = offered.find((one) => one.id === id) ?? offered[0]
  const Page = section && pages.get(section.id)
  return Page && { ...section, Page }
}
