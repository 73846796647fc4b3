export { type ChatService, createChatService, type ExecutorChats } from './subsystem.ts'
