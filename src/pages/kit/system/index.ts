export { reportCrash } from './crash-report.ts'
export { defaultShotHotkey, inFileManagerLabel, isMacPlatform, modLabel, platformId } from './platform.ts'
export { record } from './statistics.ts'
export { getPopoutWorkspaceId, getShotDisplayId, isNotifyWindow, isPopoutWindow, isShotWindow } from './window-kind.ts'
