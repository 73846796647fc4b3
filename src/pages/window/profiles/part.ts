import type { PagePart } from '#pages/model/parts'
import { ProfilesHost } from './profiles-host.tsx'

export const profilesPart: PagePart = {
  layers: { profiles: { View: ProfilesHost, early: true } },
}
