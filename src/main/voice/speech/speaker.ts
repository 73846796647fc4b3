import { messageOf } from '#shared/base'
import type { TtsAudio } from '#shared/voice'
import { type Speak, SpeechError } from './gemini.ts'

/** What the agent did four lines ago is no news any more. */
const MOST_WAITING = 4
const QUOTA_PAUSE_MS = 60_000

export type Priority = 'normal' | 'high'

export interface SpeakerDeps {
  key(): string
  voice(): string
  model(): string
  speak: Speak
  /** Null: whatever is being said ends. */
  emit(audio: TtsAudio | null): void
  onError(code: string, message: string): void
}

/** Ends earlier when it is stopped. */
const lasting = (seconds: number, signal: AbortSignal) =>
  new Promise<void>((resolve) => {
    const timer = setTimeout(resolve, seconds * 1000)
    signal.addEventListener('abort', () => {
      clearTimeout(timer)
      resolve()
    })
  })

interface Waiting {
  text: string
  priority: Priority
}

/** Says lines one after another. */
export function createSpeaker({ key, voice, model, speak, emit, onError }: SpeakerDeps) {
  let waiting: Waiting[] = []
  let last = ''
  let quotaPauseEnds = 0
  /** Set while lines are being said. */
  let talking: AbortController | undefined

  const isEnabled = () => key() !== ''

  async function talk({ signal }: AbortController) {
    for (let line = waiting.shift(); line; line = waiting.shift()) {
      try {
        const audio = await speak({ text: line.text, voice: voice(), model: model() }, key(), signal)
        if (signal.aborted) return
        emit(audio)
        // The next line would cut this one short.
        await lasting(audio.seconds, signal)
      } catch (error) {
        if (signal.aborted) return
        const code = error instanceof SpeechError ? error.code : 'service'
        if (code === 'quota') quotaPauseEnds = performance.now() + QUOTA_PAUSE_MS
        onError(code, messageOf(error))
      }
      if (signal.aborted) return
    }
    talking = undefined
  }

  return {
    get enabled() {
      return isEnabled()
    },

    say(given: string, priority: Priority): void {
      const text = given.trim()
      if (!isEnabled() || !text || text === last) return
      if (priority === 'normal' && performance.now() < quotaPauseEnds) return
      last = text
      waiting.push({ text, priority })
      const newest = waiting.slice(-MOST_WAITING)
      waiting = waiting.filter((line) => line.priority === 'high' || newest.includes(line))
      if (talking) return
      talking = new AbortController()
      void talk(talking)
    },

    stop(): void {
      waiting = []
      last = ''
      talking?.abort()
      talking = undefined
      emit(null)
    },
  }
}
