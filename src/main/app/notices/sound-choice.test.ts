import { expect, test } from 'vitest'
import { ownSound, resolveSound } from './sound-choice.ts'

test.each<[pane: string | undefined, workspace: string | undefined, on: boolean, played: string | undefined]>([
  [undefined, undefined, true, 'ding'],
  [undefined, undefined, false, undefined],
  ['bell', 'pop', false, 'bell'],
  [undefined, 'pop', false, 'pop'],
  ['off', 'pop', true, undefined],
  ['bell', 'off', true, 'bell'],
  [undefined, 'off', true, undefined],
])('pane %s, workspace %s, general sound %s: plays %s', (pane, workspace, soundOnFinish, played) => {
  const own = ownSound({ sound: pane }, { sound: workspace })
  expect(resolveSound(own, { soundOnFinish, soundId: 'ding' })).toBe(played)
})
