import { randomUUID } from 'node:crypto'
import {
  createCorrector,
  type SpeechPurpose,
  type SttFinal,
  type SttSessionView,
  type SttState,
  type SttStateEvent,
  type SttStopResult,
} from '#shared/voice'
import { BYTES_PER_SECOND, type OpenRecogniser, type Recogniser, type SpeechOptions } from '../recogniser.ts'

/** Somebody who never pauses, or a noisy room, must not fill the memory; a recogniser has its limits, too. */
const LONGEST_UTTERANCE = 120 * BYTES_PER_SECOND

export interface Recognisers {
  primary: OpenRecogniser
  /** Takes over when the first one fails. */
  fallback?: OpenRecogniser
}

export interface SessionListener {
  partial(text: string): void
  final(final: Omit<SttFinal, 'sessionId'>): void
  state(state: Omit<SttStateEvent, 'sessionId'>): void
  failed(error: Error): void
  /** Once, however it ended. */
  closed(provider: string, seconds: number): void
}

interface Utterance {
  pieces: Uint8Array[]
  bytes: number
  ended: boolean
}

/** What a recogniser writes is typed into programs: no character in it may act as a key. */
const asTyped = (text: string): string =>
  text
    .replace(/[\u0000-\u001f\u007f-\u009f\u2028\u2029]/g, ' ')
    .replace(/\s+/g, ' ')
    .trim()

/** One dictation. It keeps what was heard until that has its text, so that another recogniser can hear it again. */
export class SpeechSession {
  readonly id = randomUUID()
  private recogniser: Recogniser | undefined
  /** Which of the recognisers counts; what comes from an earlier one does not. */
  private attempt = 0
  private state: SttState = 'listening'
  /** Without a text yet, oldest first. Only the last one may still go on. */
  private readonly waiting: Utterance[] = []
  private heard = 0
  private chars = 0
  private finals = 0
  private closed = false
  private stopped: Promise<SttStopResult> | undefined
  private allSaid = () => {}
  private readonly correct: (text: string) => string

  constructor(
    readonly purpose: SpeechPurpose,
    private readonly options: SpeechOptions,
    private readonly recognisers: Recognisers,
    private readonly listener: SessionListener,
  ) {
    this.correct = createCorrector(options.vocabulary)
  }

  get provider(): string {
    return this.recogniser?.provider ?? ''
  }

  view(): SttSessionView {
    const { id, purpose, provider, state } = this
    return { id, purpose, provider, state }
  }

  async open(): Promise<void> {
    const { primary, fallback } = this.recognisers
    try {
      await this.connect(primary)
    } catch (error) {
      if (this.closed || !fallback) throw error
      console.warn('[voice] распознаватель не открылся, беру запасной:', error)
      this.state = 'degraded'
      await this.connect(fallback)
    }
  }

  audio(piece: Uint8Array): void {
    if (this.closed || this.stopped || piece.length === 0) return
    let utterance = this.waiting.at(-1)
    if (!utterance || utterance.ended) {
      utterance = { pieces: [], bytes: 0, ended: false }
      this.waiting.push(utterance)
    }
    utterance.pieces.push(piece)
    utterance.bytes += piece.length
    this.heard += piece.length
    this.recogniser?.audio(piece)
    if (utterance.bytes >= LONGEST_UTTERANCE) this.endUtterance()
  }

  endUtterance(): void {
    const utterance = this.waiting.at(-1)
    if (!utterance || utterance.ended) return
    utterance.ended = true
    this.recogniser?.endUtterance()
    this.tellState()
  }

  /** Waits for the text of all that was heard. */
  stop(): Promise<SttStopResult> {
    this.endUtterance()
    this.stopped ??= new Promise<void>((resolve) => {
      this.allSaid = resolve
      if (this.closed || this.waiting.length === 0) resolve()
    }).then(() => {
      this.close()
      return { seconds: this.heard / BYTES_PER_SECOND, chars: this.chars, finals: this.finals }
    })
    return this.stopped
  }

  close(): void {
    if (this.closed) return
    this.closed = true
    this.recogniser?.close()
    this.waiting.length = 0
    this.allSaid()
    this.listener.closed(this.provider, this.heard / BYTES_PER_SECOND)
  }

  private async connect(open: OpenRecogniser): Promise<void> {
    const attempt = ++this.attempt
    const counts = () => attempt === this.attempt && !this.closed
    const recogniser = await open(this.options, {
      partial: (text) => counts() && this.listener.partial(this.correct(asTyped(text))),
      final: (text) => counts() && this.takeFinal(text),
      failed: (error) => counts() && void this.takeOver(error),
    })
    if (!counts()) {
      recogniser.close()
      throw new Error('Диктовка уже закончена')
    }
    this.recogniser = recogniser
    for (const { pieces, ended } of this.waiting) {
      for (const piece of pieces) recogniser.audio(piece)
      if (ended) recogniser.endUtterance()
    }
  }

  private takeFinal(given: string): void {
    if (!this.waiting.shift()) return
    const rawText = asTyped(given)
    const text = this.correct(rawText)
    if (text) {
      this.finals++
      this.chars += text.length
      this.listener.final({ text, ...(rawText !== text && { rawText }) })
    }
    this.tellState()
    if (this.waiting.length === 0) this.allSaid()
  }

  /** The next recogniser hears again what the failed one left without a text. */
  private async takeOver(error: Error): Promise<void> {
    const { fallback } = this.recognisers
    this.recogniser?.close()
    if (!fallback || this.state === 'degraded') return this.fail(error)
    console.warn('[voice] распознаватель прервался, беру запасной:', error)
    this.recogniser = undefined
    this.state = 'reconnecting'
    this.tellState()
    try {
      await this.connect(fallback)
    } catch (reason) {
      if (!this.closed) this.fail(reason as Error)
      return
    }
    this.state = 'degraded'
    this.tellState()
  }

  private fail(error: Error): void {
    this.listener.failed(error)
    this.close()
  }

  private tellState(): void {
    if (this.closed) return
    const { state, provider } = this
    this.listener.state({ state, provider, recognising: this.waiting[0]?.ended === true })
  }
}
