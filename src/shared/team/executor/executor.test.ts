import { expect, test } from 'vitest'
import { commandScope } from './commands.ts'
import { Frames, frameOf } from './frames.ts'

test('a letter that is cut in two between chunks comes out whole', () => {
  const bytes = new TextEncoder().encode(frameOf({ text: 'Привет' }))
  const frames = new Frames()
  const pieces = Array.from(bytes, (_byte, at) => bytes.slice(at, at + 1))
  expect(pieces.flatMap((piece) => frames.push(piece))).toEqual([{ text: 'Привет' }])
})

test.each([
  ['32 frames in a chunk', '1\n'.repeat(32), undefined],
  ['33 frames in a chunk', '1\n'.repeat(33), 'frame_limit'],
  ['a line without an end', 'x'.repeat(4_000_001), 'frame_limit'],
])('%s', (_name, text, fault) => {
  const push = () => new Frames().push(new TextEncoder().encode(text))
  if (fault) expect(push).toThrow(fault)
  else expect(push()).toHaveLength(32)
})

test.each([
  ['task.start', 'task:x'],
  ['task.stop', 'control:task:x'],
  ['task.stopPreview', 'control:task:x'],
  ['team.start', 'task:x'],
  ['team.stop', 'control:task:x'],
  ['chat.update', 'chat:x'],
  ['chat.stop', 'control:chat:x'],
])('%s has the scope %s', (kind, scope) => {
  expect(commandScope(kind, 'x')).toBe(scope)
})
