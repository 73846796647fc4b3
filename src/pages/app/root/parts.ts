import { achievementsPart } from '#pages/achievements/part'
import { browserPart } from '#pages/browser/part'
import { chatsPart } from '#pages/chats/part'
import { conversationsPart } from '#pages/conversations/part'
import { dashboardPart } from '#pages/dashboard/part'
import { filesPart } from '#pages/files/part'
import { gitPart } from '#pages/git/part'
import { harnessPart } from '#pages/harness/part'
import { mediaPart } from '#pages/media/part'
import type { PagePart } from '#pages/model/parts'
import { networkPart } from '#pages/network/part'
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
  networkPart,
  conversationsPart,
  harnessPart,
  mediaPart,
  filesPart,
  gitPart,
  achievementsPart,
  workspacesPart,
  chatsPart,
  dashboardPart,
  palettePart,
  settingsPart,
  browserPart,
]
