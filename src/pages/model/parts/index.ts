export { joinParts, PageContext, usePage } from './join.ts'
export type { ActionId, DrawerPanel, Layer, Page, PagePart, PaneBodyProps, SettingsPageProps } from './page.ts'
