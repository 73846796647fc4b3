import { knows } from '#pages/kit/system'
import { useSettingsStore } from '#pages/model/settings'
import { messageOf } from '#shared/base'
import type { SttStartOptions } from '#shared/voice'
import { openMicrophone } from './capture/microphone.ts'
import { createSpeechGate, FRAME_MS, loudnessOf } from './capture/speech-gate.ts'
import { bargeIn } from './speech/say.ts'

const OLD_APPLICATION = 'Обновите приложение установщиком: голосовой ввод требует новой версии.'
const LARGEST_SAMPLE = 0x7fff
/** The level is shown twelve times a second. */
const FRAMES_A_LEVEL = 4
/** A microphone that was forgotten must not hear the user's next conversation. */
const LONGEST_SILENCE_MS = 60_000

export interface DictationFailure {
  message: string
  code?: string
}

export interface DictationListener {
  /** The microphone and the recogniser are both there. */
  onLive?(provider: string): void
  onLevel?(loudness: number): void
  onPartial(text: string): void
  onFinal(text: string): void
  /** An utterance has ended whose text is still to come. */
  onRecognising?(recognising: boolean): void
  /** The microphone was released, by whomever: what is said now is lost. The last texts are still to come. */
  onReleased(): void
  /** Once, after the last text. */
  onEnd(failure?: DictationFailure): void
}

export interface Dictation {
  /** Releases the microphone at once; the text of what was said still comes. */
  stop(): void
  /** What was said is thrown away. */
  cancel(): void
  /** The microphone hears somebody in the middle of a sentence, or did so less than `breathMs` ago. */
  isSpeaking(breathMs?: number): boolean
}

const toSamples = (frame: Float32Array): Uint8Array => {
  const samples = Int16Array.from(frame, (sample) => Math.max(-1, Math.min(1, sample)) * LARGEST_SAMPLE)
  return new Uint8Array(samples.buffer)
}

/** There is one microphone: a new dictation stops the one before, also that of another window. */
let current: Dictation | undefined
/** Until a session has given all its text, the next one would cut it off. */
let lastSession: Promise<unknown> = Promise.resolve()

/** Listens from this moment on, also while the recogniser still opens. */
export function startDictation(options: SttStartOptions, listener: DictationListener): Dictation {
  current?.stop()
  bargeIn()
  const { settings } = useSettingsStore.getState()
  const { voiceDeviceId: deviceId, voiceVadLevel, voiceRecognition } = settings
  const microphone = new AbortController()
  let sessionId = ''
  let provider = ''
  /** What was heard before the session was there; null stands for a pause. */
  let early: (Uint8Array | null)[] = []
  let speaking = false
  let frames = 0
  let silenceMs = 0
  let cancelled = false
  let failure: DictationFailure | undefined

  function send(heard: Uint8Array | null) {
    if (!sessionId) early.push(heard)
    else if (heard) yelto.sttAudio(sessionId, heard)
    else yelto.sttVad(sessionId, false)
  }

  const windows = new BroadcastChannel('dictation')
  windows.onmessage = () => stop()
  windows.postMessage('begins')

  const counts = (event: { sessionId: string }) => event.sessionId === sessionId && !cancelled
  const subscriptions = [
    yelto.onSttPartial((event) => counts(event) && listener.onPartial(event.text)),
    yelto.onSttFinal((event) => counts(event) && listener.onFinal(event.text)),
    yelto.onSttState((event) => counts(event) && listener.onRecognising?.(event.recognising)),
    yelto.onSttError((event) => counts(event) && fail(event)),
    // What is said must not go on to where the user no longer wants it, nor the old microphone pass for the new one.
    useSettingsStore.subscribe(({ settings: now }) => {
      if (now.voiceRecognition !== voiceRecognition || (now.voiceDeviceId || '') !== (deviceId || '')) stop()
    }),
  ]

  async function open() {
    if (!knows('sttStart')) throw new Error(OLD_APPLICATION)
    await lastSession
    // The main process learns of a change only a moment later, and not at all when it can't be saved.
    const reply = await yelto.sttStart({ recognition: voiceRecognition, ...options })
    if ('error' in reply) return fail({ message: reply.error, code: reply.code })
    sessionId = reply.sessionId
    provider = reply.provider
    for (const heard of early) send(heard)
    early = []
    if (frames > 0 && !microphone.signal.aborted) listener.onLive?.(provider)
  }
  const opening = open().catch((error) => fail({ message: messageOf(error) }))

  const gate = createSpeechGate(voiceVadLevel, {
    onSpeech(frame) {
      // A reply that began meanwhile.
      if (!speaking) bargeIn()
      speaking = true
      send(toSamples(frame))
    },
    onPause() {
      speaking = false
      send(null)
    },
  })
  const onFrame = (frame: Float32Array) => {
    if (frames === 0 && sessionId) listener.onLive?.(provider)
    if (frames++ % FRAMES_A_LEVEL === 0) listener.onLevel?.(loudnessOf(frame))
    gate(frame)
    silenceMs = speaking ? 0 : silenceMs + FRAME_MS
    if (silenceMs >= LONGEST_SILENCE_MS) stop()
  }
  const onLost = () => fail({ message: 'Микрофон отключился. Подключите его и продолжите.' })
  openMicrophone({ deviceId, onFrame, onLost }, microphone.signal).catch((error) => {
    // No failure when the microphone was released while it was being opened.
    if (!microphone.signal.aborted) fail({ message: messageOf(error) })
  })

  function fail(reason: DictationFailure) {
    failure ??= reason
    stop()
  }

  function stop() {
    if (microphone.signal.aborted) return
    microphone.abort()
    windows.close()
    if (current === dictation) current = undefined
    if (!cancelled) listener.onReleased()
    lastSession = opening
      .then(() => (sessionId ? yelto.sttStop(sessionId, cancelled) : undefined))
      .catch(() => {}) // the main process has gone
      .then(() => {
        for (const unsubscribe of subscriptions) unsubscribe?.()
        if (!cancelled) listener.onEnd(failure)
      })
  }

  const dictation: Dictation = {
    stop,
    cancel() {
      cancelled = true
      // The microphone is released already, and the last words are being recognised.
      if (sessionId && microphone.signal.aborted) yelto.sttStop(sessionId, true).catch(() => {})
      stop()
      // The next session may cut this one off.
      lastSession = Promise.resolve()
    },
    isSpeaking: (breathMs = 0) => speaking || silenceMs < breathMs,
  }
  current = dictation
  return dictation
}
