import { ownAgentPart } from '#pages/assistant/part'
import { browserPart } from '#pages/browser/part'
import { extensionsPart } from '#pages/library/extensions/part'
import { libraryPart } from '#pages/library/items/part'
import type { PagePart } from '#pages/model/parts'
import { accountPart } from '#pages/online/account/part'
import { achievementsPart } from '#pages/online/achievements/part'
import { communityPart } from '#pages/online/community/part'
import { gamesPart } from '#pages/online/games/part'
import { hostingPart } from '#pages/online/hosting/part'
import { routerPart } from '#pages/online/router/part'
import { phonePart } from '#pages/phone/part'
import { conversationsPart } from '#pages/programs/conversations/part'
import { harnessPart } from '#pages/programs/harness/part'
import { limitsPart } from '#pages/programs/limits/part'
import { networkPart } from '#pages/programs/network/part'
import { noticesPart } from '#pages/programs/notices/part'
import { terminalPart } from '#pages/programs/terminal/part'
import { filesPart } from '#pages/project/files/part'
import { gitPart } from '#pages/project/git/part'
import { mediaPart } from '#pages/project/media/part'
import { chatsPart } from '#pages/team/chats/part'
import { dashboardPart } from '#pages/team/dashboard/part'
import { tasksPart } from '#pages/team/tasks/part'
import { agentsPart } from '#pages/team/teammates/part'
import { voicePart } from '#pages/voice/part'
import { palettePart } from '#pages/window/palette/part'
import { profilesPart } from '#pages/window/profiles/part'
import { settingsPart } from '#pages/window/settings/part'
import { workspacesPart } from '#pages/window/workspaces/part'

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
  tasksPart,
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
