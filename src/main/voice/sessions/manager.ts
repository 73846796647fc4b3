import type { AppPage } from '#desktop'
import type { SpeechPurpose, SttStatus, SttStopResult } from '#shared/voice'
import type { SpeechOptions } from '../recogniser.ts'
import { type Recognisers, SpeechSession } from './session.ts'

type Listener = Pick<AppPage, 'send'>

export interface SttDeps {
  /** The recognisers of the cloud, for sessions that bring none of their own. */
  recognisers: Recognisers
  /** The session has ended; `seconds` of speech went to the provider. */
  ended(provider: string, seconds: number): void
}

/** The speech sessions of all pages. A page reaches only its own. */
export class SttSessionManager {
  private readonly sessions = new Map<SpeechSession, Listener>()
  private staleFrames = 0

  constructor(private readonly deps: SttDeps) {}

  /** Ends the page's session of the same purpose. */
  async start(
    page: Listener,
    { purpose, ...options }: SpeechOptions & { purpose: SpeechPurpose },
    recognisers = this.deps.recognisers,
  ): Promise<{ sessionId: string; provider: string }> {
    for (const session of this.of(page)) if (session.purpose === purpose) session.close()
    const session = new SpeechSession(purpose, options, recognisers, {
      partial: (text) => page.send('stt:partial', { sessionId, text }),
      final: (final) => page.send('stt:final', { sessionId, ...final }),
      state: (state) => page.send('stt:state', { sessionId, ...state }),
      failed: ({ message }) => page.send('stt:error', { sessionId, message }),
      closed: (provider, seconds) => {
        this.sessions.delete(session)
        this.deps.ended(provider, seconds)
      },
    })
    const sessionId = session.id
    this.sessions.set(session, page)
    try {
      await session.open()
    } catch (error) {
      session.close()
      throw error
    }
    return { sessionId, provider: session.provider }
  }

  audio(page: Listener, sessionId: string, piece: Uint8Array): void {
    const session = this.find(page, sessionId)
    if (session) session.audio(piece)
    else this.staleFrames++
  }

  vad(page: Listener, sessionId: string, speaking: boolean): void {
    if (!speaking) this.find(page, sessionId)?.endUtterance()
  }

  async stop(page: Listener, sessionId: string, discard = false): Promise<SttStopResult> {
    const session = this.find(page, sessionId)
    // Before the stop, which would still send the last words to the recogniser.
    if (discard) session?.close()
    return session?.stop() ?? { seconds: 0, chars: 0, finals: 0 }
  }

  status(page?: Listener): SttStatus {
    const sessions = page ? this.of(page) : [...this.sessions.keys()]
    return { sessions: sessions.map((session) => session.view()), staleFrames: this.staleFrames }
  }

  disposeTarget(page: Listener): void {
    for (const session of this.of(page)) session.close()
  }

  disposeAll(): void {
    for (const session of [...this.sessions.keys()]) session.close()
  }

  private of(page: Listener): SpeechSession[] {
    return [...this.sessions].flatMap(([session, owner]) => (owner === page ? [session] : []))
  }

  private find(page: Listener, sessionId: string): SpeechSession | undefined {
    return this.of(page).find(({ id }) => id === sessionId)
  }
}
