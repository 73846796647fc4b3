import { useEffect, useRef, useState } from 'react'
import { record } from '#pages/kit/system'
import { voiceContext } from './context.ts'
import { type Dictation, type DictationFailure, startDictation } from './dictation.ts'
import type { VoiceState } from './voice-activity.tsx'

export interface VoiceInputOptions {
  /** The folder of the project that is spoken of. */
  root: string | undefined
  /** Names the place for the statistics. */
  from: string
  onPartial(text: string): void
  onFinal(text: string): void
  /** After the last final text, unless something of what was said may be missing. */
  onSaid?(): void
  onError(failure: DictationFailure): void
}

const OFF = { state: 'off' as VoiceState, processing: false, level: 0, provider: '' }

/**
 * Dictation into a field. It ends by itself once all that was said has its text, and with the view: what was said until
 * then still comes.
 */
export function useVoiceInput(options: VoiceInputOptions) {
  const [voice, setVoice] = useState(OFF)
  const dictation = useRef<Dictation>(undefined)
  /** The callbacks of the present render. */
  const latest = useRef(options)
  useEffect(() => {
    latest.current = options
  })
  useEffect(() => () => dictation.current?.stop(), [])

  const change = (part: Partial<typeof OFF>) => setVoice((old) => ({ ...old, ...part }))

  function toggle() {
    if (voice.state !== 'off') return dictation.current?.stop()
    const { root, from } = latest.current
    setVoice({ ...OFF, state: 'connecting' })
    let hasText = false
    const present: Dictation = startDictation(
      { purpose: 'dictation', ...voiceContext(root) },
      {
        onLive: (provider) => change({ state: 'listening', provider }),
        onLevel: (level) => change({ level }),
        onPartial: (text) => latest.current.onPartial(text),
        onFinal(text) {
          hasText = true
          latest.current.onFinal(text)
        },
        onRecognising(recognising) {
          if (dictation.current === present) change({ processing: recognising })
          // A slow recogniser is still at the first sentence while the user says the next one.
          if (hasText && !recognising && !present.isSpeaking()) present.stop()
        },
        onReleased: () => dictation.current === present && change({ state: 'off', processing: true }),
        onEnd(failure) {
          if (dictation.current === present) setVoice(OFF)
          if (failure) latest.current.onError(failure)
          else if (hasText) latest.current.onSaid?.()
        },
      },
    )
    dictation.current = present
    record('voice_command_started', { from })
  }

  return {
    ...voice,
    listening: voice.state === 'listening',
    connecting: voice.state === 'connecting',
    toggle,
  }
}
