import { lazyView } from '#pages/kit/ui'
import type { PagePart } from '#pages/model/parts'
import { ExtensionNotices } from './notices.tsx'

export const extensionsPart: PagePart = {
  settingsPages: { extensions: lazyView(async () => (await import('./extensions-settings.tsx')).ExtensionsSettings) },
  layers: { extensionNotices: { View: ExtensionNotices } },
}
