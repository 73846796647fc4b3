import type { VoiceTerm } from '#shared/programs/settings'
import { BYTES_PER_SAMPLE } from './wav.ts'

/** All speech is heard as single 16-bit samples at this rate. */
export const SAMPLE_RATE = 16_000
export const BYTES_PER_SECOND = SAMPLE_RATE * BYTES_PER_SAMPLE

export interface SpeechOptions {
  /** "auto" for speech that mixes languages. */
  language: 'ru' | 'auto'
  vocabulary: readonly VoiceTerm[]
  /** Names that the recogniser should expect. */
  hints: readonly string[]
  /** Set punctuation, and write numbers as digits. */
  smartFormat: boolean
}

export interface RecogniserEvents {
  /** What the utterance that goes on says so far. */
  partial(text: string): void
  /** The text of the oldest ended utterance that had none yet; empty when nothing was said. */
  final(text: string): void
  /** Nothing more comes from this recogniser. */
  failed(error: Error): void
}

/** Turns speech into text, utterance by utterance. */
export interface Recogniser {
  /** Of the service or program behind it. */
  readonly provider: string
  audio(piece: Uint8Array): void
  /** The speaker pauses: `final` follows for what was said. */
  endUtterance(): void
  close(): void
}

/** Rejects when the recogniser can't be had. */
export type OpenRecogniser = (options: SpeechOptions, events: RecogniserEvents) => Promise<Recogniser>
