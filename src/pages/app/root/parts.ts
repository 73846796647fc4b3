import { communityPart } from '#pages/community/part'
import { harnessPart } from '#pages/harness/part'
import type { PagePart } from '#pages/model/parts'
import { noticesPart } from '#pages/notices/part'
import { palettePart } from '#pages/palette/part'
import { profilesPart } from '#pages/profiles/part'
import { settingsPart } from '#pages/settings/part'
import { terminalPart } from '#pages/terminal/part'
import { workspacesPart } from '#pages/workspaces/part'

/** The features of the page, lowest first. Their layers are drawn in this order. */
export const PARTS: readonly PagePart[] = [
  terminalPart,
  profilesPart,
  noticesPart,
  harnessPart,
  workspacesPart,
  palettePart,
  settingsPart,
  communityPart,
]
