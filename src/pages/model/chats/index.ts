export { changeChat, leaveToNextList, useChatMetas } from './metas.ts'
export { initChatEvents, useChatSessions, useChatStatus, useChatView } from './sessions.ts'
export { gotoThread, initThreads, threadTitle, useActiveThread, useThreads } from './threads.ts'
export { takeReturnedFiles } from './unsent.ts'
