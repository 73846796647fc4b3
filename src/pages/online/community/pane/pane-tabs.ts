import { commonTable } from '#pages/kit/system'
import type { DockTab } from '#pages/model/community'

/** By pane: what it shows, in whichever window. */
export const paneTabs = commonTable<DockTab>('community-tabs')
