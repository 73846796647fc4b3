export { type FilePlace, holds, homeOf, openInFiles } from './open.ts'
export { type ShownFile, shareShownFiles, showFile, useShownFiles } from './shown.ts'
export { watchFolder } from './watch.ts'
