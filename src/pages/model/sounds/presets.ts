export interface Tone {
  /** Hertz; `f2` is where a glide ends. */
  f: number
  f2?: number
  /** Seconds from the sound's beginning, and how many of them it lasts. */
  at: number
  dur: number
  type?: OscillatorType
  /** Peak gain. */
  g?: number
}

export interface NoiseBurst {
  at: number
  dur: number
  /** Gain at its beginning. */
  g: number
  /** Hertz above which it is dampened. */
  lp: number
}

export interface SoundPreset {
  id: string
  name: string
  tones: readonly Tone[]
  noise?: NoiseBurst
}

export const BUILTIN_SOUNDS: readonly SoundPreset[] = [
  {
    id: 'ding',
    name: 'Динь',
    tones: [
      { f: 880, at: 0, dur: 0.5 },
      { f: 1760, at: 0, dur: 0.22, g: 0.25 },
    ],
  },
  {
    id: 'bell',
    name: 'Колокольчик',
    tones: [
      { f: 660, at: 0, dur: 1.4 },
      { f: 1320, at: 0, dur: 1, g: 0.4 },
      { f: 1980, at: 0, dur: 0.55, g: 0.14 },
    ],
  },
  {
    id: 'blip2',
    name: 'Двойной бип',
    tones: [
      { f: 1046, at: 0, dur: 0.09, type: 'square', g: 0.45 },
      { f: 1568, at: 0.13, dur: 0.09, type: 'square', g: 0.45 },
    ],
  },
  {
    id: 'marimba',
    name: 'Маримба',
    tones: [
      { f: 523, at: 0, dur: 0.34, type: 'triangle' },
      { f: 784, at: 0.09, dur: 0.34, type: 'triangle', g: 0.8 },
      { f: 1046, at: 0.18, dur: 0.44, type: 'triangle', g: 0.65 },
    ],
  },
  {
    id: 'chord',
    name: 'Аккорд',
    tones: [
      { f: 523, at: 0, dur: 0.9 },
      { f: 659, at: 0.02, dur: 0.9, g: 0.8 },
      { f: 784, at: 0.04, dur: 1, g: 0.7 },
    ],
  },
  { id: 'rise', name: 'Восходящий', tones: [{ f: 440, f2: 1320, at: 0, dur: 0.34 }] },
  {
    id: 'done',
    name: 'Готово (две ноты)',
    tones: [
      { f: 784, at: 0, dur: 0.18, type: 'triangle' },
      { f: 1175, at: 0.14, dur: 0.5, type: 'triangle', g: 0.9 },
    ],
  },
  {
    id: 'knock',
    name: 'Тук',
    tones: [{ f: 180, at: 0, dur: 0.12, g: 0.6 }],
    noise: { at: 0, dur: 0.12, g: 0.8, lp: 1200 },
  },
  { id: 'pop', name: 'Мягкий поп', tones: [{ f: 420, f2: 170, at: 0, dur: 0.13, g: 0.9 }] },
]
