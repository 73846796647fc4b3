import { lazyView } from '#pages/kit/ui'
import type { PagePart } from '#pages/model/parts'
import { AccountHost } from './account-host.tsx'

export const accountPart: PagePart = {
  layers: { account: { View: AccountHost } },
  settingsPages: { account: lazyView(async () => (await import('./account-page.tsx')).AccountPage) },
}
