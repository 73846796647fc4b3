export { DOCK_WIDTHS, type DockTab, useCommunityDock } from './dock.ts'
export { chatTitle, displayName, LOBBY_CHAT, validNick } from './names.ts'
export { hasCommunity, rt } from './request.ts'
export {
  countUnread,
  gamesV2,
  type MessageExtra,
  openDm,
  putChat,
  putMatch,
  useCommunity,
} from './store.ts'
