export { MainView } from './main-view.tsx'
export { type RootView, startPage } from './start.tsx'
export {
  getPopoutWorkspaceId,
  getShotDisplayId,
  isNotifyWindow,
  isPopoutWindow,
  isShotWindow,
} from './window-kind.ts'
