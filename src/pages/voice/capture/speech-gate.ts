/** Of the frames that the recorder sends. */
export const FRAME_MS = 20
/** By the user's sensitivity from 1 to 5: the loudness from which sound is speech. Each step is half of the one before. */
const LOUDEST_THRESHOLD = 0.04
/** A click of the key that starts the dictation is shorter. */
const ONSET_FRAMES = 60 / FRAME_MS
/** A word begins softly, before it is loud enough to be noticed. */
const LEAD_FRAMES = 400 / FRAME_MS
/** A shorter pause belongs to the sentence. */
const PAUSE_FRAMES = 700 / FRAME_MS

export const loudnessOf = (frame: Float32Array): number =>
  Math.sqrt(frame.reduce((sum, sample) => sum + sample * sample, 0) / frame.length)

interface GateListener {
  /** Speech, with what lies right before and after it. */
  onSpeech(frame: Float32Array): void
  /** The speaker has paused. */
  onPause(): void
}

/** Lets only speech pass. */
export function createSpeechGate(sensitivity: number, { onSpeech, onPause }: GateListener) {
  const threshold = LOUDEST_THRESHOLD / 2 ** (sensitivity - 1)
  let speaking = false
  /** Loud frames in a row before speech, quiet ones within it. */
  let run = 0
  let lead: Float32Array[] = []

  return (frame: Float32Array): void => {
    const loud = loudnessOf(frame) >= threshold
    if (speaking) {
      onSpeech(frame)
      run = loud ? 0 : run + 1
      if (run < PAUSE_FRAMES) return
      onPause()
    } else {
      lead = [...lead.slice(1 - LEAD_FRAMES), frame]
      run = loud ? run + 1 : 0
      if (run < ONSET_FRAMES) return
      for (const early of lead) onSpeech(early)
      lead = []
    }
    speaking = !speaking
    run = 0
  }
}
