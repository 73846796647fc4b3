export { type FilePlace, holds, homeOf, openInFiles, projectOf } from './open.ts'
export { type ShownFile, shareShownFiles, showFile, useShownFiles } from './shown.ts'
export { watchFolder, watchOutside } from './watch.ts'
