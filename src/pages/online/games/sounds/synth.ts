import { audioOutput } from '#pages/model/sounds'
import { soundOn } from './switch.ts'

export type GameSound = 'move' | 'capture' | 'check' | 'end' | 'offer' | 'low'

interface Strike {
  hz: number
  level: number
  /** Seconds after the first. */
  at?: number
  /** In seconds, for a tone; without it, it is the click of wood on wood. */
  lasts?: number
}

const SOUNDS: Readonly<Record<GameSound, readonly Strike[]>> = {
  move: [{ hz: 1900, level: 0.5 }],
  capture: [
    { hz: 1500, level: 0.6 },
    { hz: 1100, level: 0.55, at: 0.05 },
  ],
  check: [
    { hz: 1900, level: 0.45 },
    { hz: 988, level: 0.08, at: 0.03, lasts: 0.16 },
  ],
  end: [
    { hz: 523, level: 0.07, lasts: 0.32 },
    { hz: 659, level: 0.07, at: 0.09, lasts: 0.32 },
    { hz: 784, level: 0.07, at: 0.18, lasts: 0.32 },
  ],
  offer: [
    { hz: 660, level: 0.06, lasts: 0.12 },
    { hz: 880, level: 0.06, at: 0.11, lasts: 0.16 },
  ],
  low: [{ hz: 1046, level: 0.06, lasts: 0.07 }],
}

/** Time to put everything on the schedule before the first strike. */
const LEAD_S = 0.01
/** An exponential ramp never reaches zero. */
const SILENCE = 0.0001
const NOISE_S = 0.12

let noise: AudioBuffer | undefined

/** Dies away towards its end. */
function makeNoise(audio: AudioContext): AudioBuffer {
  const length = Math.floor(NOISE_S * audio.sampleRate)
  const buffer = audio.createBuffer(1, length, audio.sampleRate)
  const samples = buffer.getChannelData(0)
  for (let i = 0; i < length; i++) samples[i] = (Math.random() * 2 - 1) * (1 - i / length) ** 2
  return buffer
}

/** Swells from silence to its level and back, in the time from `start` to `end`. */
function envelope(audio: AudioContext, level: number, start: number, peak: number, end: number): GainNode {
  const node = audio.createGain()
  node.gain.setValueAtTime(SILENCE, start)
  node.gain.exponentialRampToValueAtTime(level, peak)
  node.gain.exponentialRampToValueAtTime(SILENCE, end)
  node.connect(audio.destination)
  return node
}

function playTone(audio: AudioContext, { hz, level }: Strike, start: number, lasts: number): void {
  const tone = audio.createOscillator()
  tone.frequency.setValueAtTime(hz, start)
  tone.connect(envelope(audio, level, start, start + 0.01, start + lasts))
  tone.start(start)
  tone.stop(start + lasts + 0.02)
}

/** The knock of the piece, and the board that hums under it. */
function playClick(audio: AudioContext, { hz, level }: Strike, start: number): void {
  noise ??= makeNoise(audio)
  const knock = audio.createBufferSource()
  knock.buffer = noise
  const band = audio.createBiquadFilter()
  band.type = 'bandpass'
  band.frequency.value = hz
  band.Q.value = 1.4
  knock.connect(band).connect(envelope(audio, level, start, start + 0.003, start + 0.08))
  knock.start(start)
  knock.stop(start + 0.1)

  const hum = audio.createOscillator()
  hum.frequency.setValueAtTime(hz / 9, start)
  hum.frequency.exponentialRampToValueAtTime(hz / 16, start + 0.06)
  hum.connect(envelope(audio, 0.7 * level, start, start + 0.004, start + 0.07))
  hum.start(start)
  hum.stop(start + 0.08)
}

/** Silent while the user has switched the sounds off, and on a machine without sound. */
export function playSound(kind: GameSound): void {
  const audio = soundOn() ? audioOutput() : undefined
  if (!audio) return
  const first = audio.currentTime + LEAD_S
  for (const strike of SOUNDS[kind]) {
    const start = first + (strike.at ?? 0)
    if (strike.lasts) playTone(audio, strike, start, strike.lasts)
    else playClick(audio, strike, start)
  }
}
