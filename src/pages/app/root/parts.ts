import { accountPart } from '#pages/account/part'
import { achievementsPart } from '#pages/achievements/part'
import { agentsPart } from '#pages/agents/part'
import { browserPart } from '#pages/browser/part'
import { chatsPart } from '#pages/chats/part'
import { communityPart } from '#pages/community/part'
import { conversationsPart } from '#pages/conversations/part'
import { dashboardPart } from '#pages/dashboard/part'
import { extensionsPart } from '#pages/extensions/part'
import { filesPart } from '#pages/files/part'
import { gamesPart } from '#pages/games/part'
import { gitPart } from '#pages/git/part'
import { harnessPart } from '#pages/harness/part'
import { hostingPart } from '#pages/hosting/part'
import { libraryPart } from '#pages/library/part'
import { limitsPart } from '#pages/limits/part'
import { mediaPart } from '#pages/media/part'
import type { PagePart } from '#pages/model/parts'
import { networkPart } from '#pages/network/part'
import { noticesPart } from '#pages/notices/part'
import { ownAgentPart } from '#pages/own-agent/part'
import { palettePart } from '#pages/palette/part'
import { phonePart } from '#pages/phone/part'
import { profilesPart } from '#pages/profiles/part'
import { routerPart } from '#pages/router/part'
import { settingsPart } from '#pages/settings/part'
import { terminalPart } from '#pages/terminal/part'
import { voicePart } from '#pages/voice/part'
import { workspacesPart } from '#pages/workspaces/part'

/** The features of the page, lowest first. Their layers are drawn in this order. */
export const PARTS: readonly PagePart[] = [
  limitsPart,
  terminalPart,
  voicePart,
  profilesPart,
  accountPart,
  noticesPart,
  networkPart,
  routerPart,
  conversationsPart,
  harnessPart,
  mediaPart,
  filesPart,
  gitPart,
  achievementsPart,
  workspacesPart,
  chatsPart,
  agentsPart,
  dashboardPart,
  libraryPart,
  extensionsPart,
  palettePart,
  settingsPart,
  browserPart,
  phonePart,
  hostingPart,
  gamesPart,
  communityPart,
  ownAgentPart,
]
