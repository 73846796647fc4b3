import { beforeEach, expect, test, vi } from 'vitest'
import { fakeBridge } from '#bridge/testing'
import { soundName } from './choice.ts'
import type * as Player from './player.ts'

/** Writes down what is put on the schedule. */
class Recorder {
  static log: string[]
  static broken = false
  state = 'running'
  currentTime = 1
  sampleRate = 1000
  destination = { name: 'out' }
  constructor() {
    if (Recorder.broken) throw new Error('no device')
  }
  param = (name: string) => ({
    set value(value: number) {
      Recorder.log.push(`${name} = ${value}`)
    },
    setValueAtTime: (value: number, at: number) => Recorder.log.push(`${name} ${value} at ${at.toFixed(3)}`),
    linearRampToValueAtTime: (value: number, at: number) => Recorder.log.push(`${name} / ${value} at ${at.toFixed(3)}`),
    exponentialRampToValueAtTime: (value: number, at: number) =>
      Recorder.log.push(`${name} ~ ${value} at ${at.toFixed(3)}`),
  })
  node = (name: string, more: object) => ({
    connect: (next: unknown) => next,
    start: (at = 0) => Recorder.log.push(`${name} starts at ${at.toFixed(3)}`),
    stop: (at = 0) => Recorder.log.push(`${name} stops at ${at.toFixed(3)}`),
    ...more,
  })
  createGain = () => this.node('gain', { gain: this.param('gain') })
  createOscillator = () => this.node('tone', { frequency: this.param('Hz') })
  createBufferSource = () => this.node('buffer', {})
  createBiquadFilter = () => this.node('filter', { frequency: this.param('low-pass') })
  createBuffer = (_channels: number, length: number) => {
    Recorder.log.push(`${length} samples`)
    return { getChannelData: () => new Float32Array(length) }
  }
  decodeAudioData = async (bytes: ArrayBuffer) => {
    if (bytes.byteLength === 0) throw new Error('no sound')
    Recorder.log.push(`decoded ${bytes.byteLength} bytes`)
    return {}
  }
}

let player: typeof Player
beforeEach(async () => {
  Recorder.log = []
  Recorder.broken = false
  vi.stubGlobal('AudioContext', Recorder)
  vi.resetModules()
  player = await import('./player.ts')
})

test('a glide is scheduled with its envelope, and a volume above 1 is 1', () => {
  player.playSound('rise', 1.5)
  expect(Recorder.log).toEqual([
    'gain = 1',
    'Hz 440 at 1.010',
    'Hz ~ 1320 at 1.350',
    'gain 0.0001 at 1.010',
    'gain / 1 at 1.018',
    'gain ~ 0.0001 at 1.350',
    'tone starts at 1.010',
    'tone stops at 1.370',
  ])
})

test('a knock has a burst of noise beside its tone', () => {
  player.playSound('knock')
  expect(Recorder.log.slice(-5)).toEqual([
    '120 samples',
    'low-pass = 1200',
    'gain 0.8 at 1.010',
    'gain ~ 0.0001 at 1.130',
    'buffer starts at 1.010',
  ])
})

test('an own sound is read and decoded once, until it is forgotten', async () => {
  const soundsData = vi.fn(async () => 'data:audio/wav;base64,AAAA')
  fakeBridge({ soundsData })
  await player.playCustom('x', 0.5)
  await player.playCustom('x', 0.5)
  expect(soundsData).toHaveBeenCalledOnce()
  expect(Recorder.log).toEqual([
    'decoded 3 bytes',
    'gain = 0.5',
    'buffer starts at 0.000',
    'gain = 0.5',
    'buffer starts at 0.000',
  ])
  player.forgetCustomSound('x')
  await player.playCustom('x', 0.5)
  expect(soundsData).toHaveBeenCalledTimes(2)
})

test.each([null, 'data:text/plain,'])('a call is heard also when its own sound is %j', async (data) => {
  fakeBridge({ soundsData: async () => data })
  player.playSound('custom:x', 0.5)
  await vi.waitFor(() => expect(Recorder.log).toContain('gain = 0.5'))
})

test('silence where there is nothing to play or nothing to play it on', () => {
  for (const choice of [undefined, '', 'off', 'gong']) player.playSound(choice)
  expect(Recorder.log).toEqual([])
  Recorder.broken = true
  expect(() => player.playSound('ding')).not.toThrow()
})

test.each([
  [undefined, 'наследует'],
  ['off', 'без звука'],
  ['custom:a', 'Гонг'],
  ['custom:b', 'свой звук'],
  ['done', 'Готово (две ноты)'],
  ['gong', 'gong'],
])('the choice "%s" is called "%s"', (choice, name) => {
  expect(soundName(choice, [{ id: 'a', name: 'Гонг' }])).toBe(name)
})
