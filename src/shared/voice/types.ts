/** Which of a page's two kinds of speech it is: text for somebody else, or a command for the own agent. */
export type SpeechPurpose = 'dictation' | 'command'

export type Recognition = 'local' | 'cloud'

export interface SttStartOptions {
  purpose?: SpeechPurpose
  lang?: 'ru' | 'auto'
  /** The workspace whose vocabulary counts beside the general one. */
  workspaceId?: string
  /** Names that may be spoken: the project's, those of its sites. */
  contextTerms?: readonly string[]
  /** Instead of the user's setting. */
  recognition?: Recognition
}

export type SttStartReply = { sessionId: string; provider: string } | { error: string; code?: string }

/**
 * - `listening`: what is heard goes to the recogniser that the user chose.
 * - `reconnecting`: that one failed; what is heard meanwhile is kept for the next.
 * - `degraded`: another recogniser took over.
 */
export type SttState = 'listening' | 'reconnecting' | 'degraded'

interface SttEvent {
  sessionId: string
}

/** What the present utterance says so far; it may still change. */
export interface SttPartial extends SttEvent {
  text: string
}

/** A whole utterance, in its last form. */
export interface SttFinal extends SttEvent {
  text: string
  /** What the recogniser wrote, where the user's vocabulary changed it. */
  rawText?: string
}

export interface SttStateEvent extends SttEvent {
  state: SttState
  provider: string
  /** An utterance has ended whose text is still to come. */
  recognising: boolean
}

/** The session has ended by itself. */
export interface SttFailure extends SttEvent {
  message: string
  code?: string
}

export interface SttStopResult {
  /** Speech that was heard. */
  seconds: number
  /** Length of the recognised texts. */
  chars: number
  /** Utterances with a text. */
  finals: number
}

export interface SttSessionView {
  id: string
  purpose: SpeechPurpose
  /** "whisper" for the local recogniser. */
  provider: string
  state: SttState
}

export interface SttStatus {
  sessions: SttSessionView[]
  /** Pieces of sound that came for sessions that had ended. */
  staleFrames: number
}

export const WHISPER_MODELS = ['tiny', 'base', 'small'] as const
export type WhisperModel = (typeof WHISPER_MODELS)[number]

export interface WhisperStatus {
  /** This application can download the program and its models here. */
  supported: boolean
  downloading: boolean
  /** The program is there. */
  runtimeReady: boolean
  /** `url`: where the model is kept. */
  models: { id: WhisperModel; url: string; bytes: number; ready: boolean }[]
  /** Where the models lie. */
  folder: string
  error?: string
}

export interface WhisperProgress {
  phase: 'runtime' | 'model' | 'verify'
  /** Bytes. */
  received: number
  total: number
}

/** Synthesised speech. */
export interface TtsAudio {
  /** A WAV file as a data address. */
  dataUrl: string
  bytes: number
  seconds: number
  voice: string
  model: string
}

/** The archive of the speech model that early versions used. */
export interface OldVoiceModel {
  installed: boolean
  bytes: number
}
