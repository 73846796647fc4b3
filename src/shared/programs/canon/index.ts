export {
  CARRY_LIMITS,
  type CarryLimits,
  cutLongBlocks,
  dropMiddle,
  orphanResultsAsText,
} from './carry-limits.ts'
export { conversationIdFor, messageFingerprint, messageId, newConversationId } from './ids.ts'
export { mergeCanonical } from './merge.ts'
export { blocksText, blocksTextStart, renumber, stripHandoffs, toolCallArguments } from './messages.ts'
export { sealOpenToolCalls } from './seal.ts'
export { DIGEST_MAX_CHARS, renderDigest } from './texts/digest.ts'
export { buildHandshake, type HandshakeOptions } from './texts/handshake.ts'
export { renderTranscriptMd, transcriptPieces } from './texts/transcript.ts'
export { HANDOFF_MARKER, isHandshake } from './texts/wording.ts'
export * from './types.ts'
export { noteUnreadable, unreadableTotal } from './unreadable.ts'
