export { type RootView, startPage } from './start.tsx'
export {
  getPopoutWorkspaceId,
  getShotDisplayId,
  isNotifyWindow,
  isPopoutWindow,
  isShotWindow,
} from './window-kind.ts'
