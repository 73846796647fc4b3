export { LOBBY_CHAT, validNick } from './names.ts'
export { CommunityError, hasCommunity, rt } from './request.ts'
