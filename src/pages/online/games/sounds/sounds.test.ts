// @vitest-environment happy-dom

import { beforeEach, expect, test, vi } from 'vitest'
import { chess, fromFen, type GameState, gameDef } from '#shared/online/games'
import { playSound, setSoundOn } from './index.ts'
import { soundOfMove } from './move-sound.ts'

const played = (game: string, before: GameState, move: string) => {
  const { turn, apply } = gameDef(game)
  return soundOfMove(game, before, apply(before, turn(before)!, move), move)
}

const taking = Array<string>(64).fill('')
Object.assign(taking, { 18: 'w', 27: 'b', 61: 'b' })

test.each<[string, GameState, string, string]>([
  ['chess', chess.init(0), 'e2e4', 'move'],
  ['chess', fromFen('4k3/8/8/3p4/4P3/8/8/4K3 w - - 0 1'), 'e4d5', 'capture'],
  ['chess', fromFen('4k3/4r3/8/8/8/8/4Q3/4K3 w - - 0 1'), 'e2e7', 'check'],
  ['checkers', { board: taking, next: 0, quiet: 0, last: '', result: null } as GameState, 'c3:e5', 'capture'],
  ['checkers', gameDef('checkers').init(0), 'c3-d4', 'move'],
  ['tictactoe', gameDef('tictactoe').init(0), '4', 'move'],
])('%s: %# sounds like its move', (game, before, move, sound) => expect(played(game, before, move)).toBe(sound))

/** Writes down which voices start when. */
const started: string[] = []
class Output {
  state = 'running'
  currentTime = 1
  sampleRate = 1000
  destination = {}
  private param = () => ({ value: 0, setValueAtTime: () => {}, exponentialRampToValueAtTime: () => {} })
  private node = (name: string) => ({
    gain: this.param(),
    frequency: this.param(),
    Q: this.param(),
    connect: (next: unknown) => next,
    start: (at: number) => started.push(`${name} ${at.toFixed(2)}`),
    stop: () => {},
  })
  createGain = () => this.node('gain')
  createBiquadFilter = () => this.node('filter')
  createOscillator = () => this.node('tone')
  createBufferSource = () => this.node('noise')
  createBuffer = (_: number, length: number) => ({ getChannelData: () => new Float32Array(length) })
}

beforeEach(() => {
  localStorage.clear()
  started.length = 0
  vi.stubGlobal('AudioContext', Output)
})

test('a capture is two clicks; the switch silences everything', () => {
  playSound('capture')
  expect(started).toEqual(['noise 1.01', 'tone 1.01', 'noise 1.06', 'tone 1.06'])
  setSoundOn(false)
  playSound('end')
  expect(started).toHaveLength(4)
  setSoundOn(true)
  playSound('end')
  expect(started.slice(4)).toEqual(['tone 1.01', 'tone 1.10', 'tone 1.19'])
})
