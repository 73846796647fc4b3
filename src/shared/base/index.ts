export { settledWithin, timeLimit, withDeadline } from './deadline.ts'
export { createEvents, type EventSource, type Events, type Unsubscribe } from './events.ts'
export * from './forms.ts'
export { without } from './keyed.ts'
export { clamp, fmtDateTime, fmtDecimal, fmtSize, fmtWhen, plural, twoDigits } from './numbers.ts'
export {
  folderKey,
  isDocPath,
  isNetworkPath,
  LOCAL_FILE_MOST_BYTES,
  LOCAL_FILES,
  LOOPBACK,
  normalizeUrl,
  QUEUE_SERVICE,
  sameFolder,
} from './paths.ts'
export { extensionOf, IMAGE_EXTS, mimeFromExt } from './pictures.ts'
export { plainJson } from './plain-json.ts'
export type * from './result.ts'
export { serialQueue, serialQueues, stoppableQueues } from './serial-queue.ts'
export { sharedRun, sharedRuns } from './shared-run.ts'
export {
  asWritten,
  byNumber,
  cut,
  cutMiddle,
  cutWords,
  foldSpaces,
  inWrittenOrder,
  searchable,
  wellFormedJson,
  words,
} from './texts.ts'
export { isRecord, isText, isTextList, messageOf, objectIn, parsedOrNothing, stackOf } from './unknown.ts'
