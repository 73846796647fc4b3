export { AGENT_LABEL, paneShare, STATUS_LABEL, workCard } from './cards.ts'
export {
  countUnread,
  loadOlderMessages,
  lookAtChat,
  type MessageExtra,
  openChat,
  openDm,
  putChat,
  sendMessage,
} from './chats.ts'
export { DOCK_WIDTHS, type DockTab, useCommunityDock } from './dock.ts'
export { applyFrame, followCommunity } from './follow.ts'
export { gamesV2, putMatch } from './matches.ts'
export { chatTitle, displayName, LOBBY_CHAT, validNick } from './names.ts'
export { ensureProfiles } from './people.ts'
export { hasCommunity, rt } from './request.ts'
export { tellLive } from './rooms.ts'
export { useCommunity } from './state.ts'
export { SwitchOnButton, useIsSwitchedOff } from './switched-off.tsx'
