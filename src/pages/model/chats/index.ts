export { changeChat, takeBack, useChatMetas } from './metas.ts'
export { dropPreparedFolder } from './prepared-folder.ts'
export {
  type Attachments,
  initChatEvents,
  shareChatInputs,
  useAttachments,
  useChatSessions,
  useChatStatus,
  useChatView,
} from './sessions.ts'
export { gotoThread, initThreads, threadTitle, useActiveThread, useThreads } from './threads.ts'
export {
  answersIn,
  dropSent,
  forgetTyped,
  setTyped,
  shareTyped,
  typedIn,
  useTypedEdits,
  useTypedText,
  withoutSent,
  withReturned,
} from './typed.ts'
