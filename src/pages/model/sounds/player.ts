import { CUSTOM_SOUND, SOUND_OFF } from '#shared/programs/settings'
import { BUILTIN_SOUNDS, type NoiseBurst, type SoundPreset, type Tone } from './presets.ts'

const DEFAULT_VOLUME = 0.6
const DEFAULT_SOUND = 'ding'

/** Time to put all tones on the schedule before the first begins. */
const LEAD_S = 0.01
/** Short enough to sound struck, long enough not to click. */
const ATTACK_S = 0.008
const RELEASE_S = 0.02
/** An exponential ramp never reaches zero. */
const SILENCE = 0.0001
const LOWEST_HZ = 20

let context: AudioContext | undefined
const decoded = new Map<string, AudioBuffer>()

/** The page's one output; undefined on a machine without sound. */
export function audioOutput(): AudioContext | undefined {
  try {
    context ??= new AudioContext()
  } catch {
    return undefined
  }
  // An audio context that can't resume just plays nothing.
  if (context.state === 'suspended') context.resume().catch(() => {})
  return context
}

function masterGain(audio: AudioContext, volume: number): GainNode {
  const gain = audio.createGain()
  gain.gain.value = Math.min(1, Math.max(0, volume))
  gain.connect(audio.destination)
  return gain
}

function playTone(audio: AudioContext, { f, f2, at, dur, type = 'sine', g = 1 }: Tone, t0: number, out: AudioNode) {
  const start = t0 + at
  const end = start + dur
  const oscillator = audio.createOscillator()
  oscillator.type = type
  oscillator.frequency.setValueAtTime(f, start)
  if (f2 !== undefined) oscillator.frequency.exponentialRampToValueAtTime(Math.max(LOWEST_HZ, f2), end)
  const envelope = audio.createGain()
  envelope.gain.setValueAtTime(SILENCE, start)
  envelope.gain.linearRampToValueAtTime(Math.max(SILENCE, g), start + ATTACK_S)
  envelope.gain.exponentialRampToValueAtTime(SILENCE, end)
  oscillator.connect(envelope).connect(out)
  oscillator.start(start)
  oscillator.stop(end + RELEASE_S)
}

function playNoise(audio: AudioContext, { at, dur, g, lp }: NoiseBurst, t0: number, out: AudioNode) {
  const start = t0 + at
  const buffer = audio.createBuffer(1, Math.max(1, Math.floor(audio.sampleRate * dur)), audio.sampleRate)
  const samples = buffer.getChannelData(0)
  for (let i = 0; i < samples.length; i++) samples[i] = Math.random() * 2 - 1
  const source = audio.createBufferSource()
  source.buffer = buffer
  const filter = audio.createBiquadFilter()
  filter.type = 'lowpass'
  filter.frequency.value = lp
  const envelope = audio.createGain()
  envelope.gain.setValueAtTime(g, start)
  envelope.gain.exponentialRampToValueAtTime(SILENCE, start + dur)
  source.connect(filter).connect(envelope).connect(out)
  source.start(start)
}

export function playPreset({ tones, noise }: SoundPreset, volume: number): void {
  const audio = audioOutput()
  if (!audio) return
  const out = masterGain(audio, volume)
  const t0 = audio.currentTime + LEAD_S
  for (const tone of tones) playTone(audio, tone, t0, out)
  if (noise) playNoise(audio, noise, t0, out)
}

export async function playCustom(id: string, volume: number): Promise<void> {
  const audio = audioOutput()
  if (!audio) return
  let sound = decoded.get(id)
  if (!sound) {
    const address = await yelto.soundsData(id)
    // Deleted, or left behind in another profile. A call that nobody hears would be worse than another sound.
    if (!address) return playSound(DEFAULT_SOUND, volume)
    sound = await audio.decodeAudioData(await (await fetch(address)).arrayBuffer())
    decoded.set(id, sound)
  }
  const source = audio.createBufferSource()
  source.buffer = sound
  source.connect(masterGain(audio, volume))
  source.start()
}

/** To be called after the sound's file has been deleted. */
export const forgetCustomSound = (id: string): void => void decoded.delete(id)

/** Plays a sound choice, or nothing where there is nothing to play. */
export function playSound(choice: string | undefined, volume = DEFAULT_VOLUME): void {
  if (!choice || choice === SOUND_OFF) return
  if (choice.startsWith(CUSTOM_SOUND)) {
    // Not every browser knows its format.
    playCustom(choice.slice(CUSTOM_SOUND.length), volume).catch(() => playSound(DEFAULT_SOUND, volume))
    return
  }
  const preset = BUILTIN_SOUNDS.find(({ id }) => id === choice)
  if (preset) playPreset(preset, volume)
}
