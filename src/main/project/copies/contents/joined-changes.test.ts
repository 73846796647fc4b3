import { expect, test } from 'vitest'
import { haveSameValues, joinedChanges, withoutOtherValues } from './joined-changes.ts'

test.each<[path: string, base: string, own: string, other: string, joined: string | undefined]>([
  ['.env', 'A=1\n', 'A=1\nB=2\n', 'A=3\nC=4\n', 'A=3\nB=2\nC=4\n'],
  ['.env', 'A=1\n# прочее\nB=2', '# прочее\nB=2', 'A=1\n# прочее\nB=3', '# прочее\nB=3'],
  ['.env.local', 'A=1\nB=1\n', 'A=1\nB=1\nC=1\n', 'B=1\n', 'B=1\nC=1\n'],
  ['.env', 'A=1\nB=1\nC=1\n', 'A=2\nC=1\n', 'A=3\nB=2\nD=1\n', 'A=2\nD=1\n'],
  ['.env', '', 'KEY=your_key\nB=1\n', 'KEY=sk\nB=""\n', 'KEY=sk\nB=1\n'],
  ['.env', 'KEY=\n', 'KEY=example\n', 'KEY=sk\n', 'KEY=sk\n'],
  ['.env', 'A=1\n', 'A=1\nB=1\n', 'A=1\nKEY="a\nb=\n"\n', 'A=1\nB=1\nKEY="a\nb=\n"\n'],
  ['.env', "A='1\n2'\nB=1", "A='1\n2'\nB=1\nC=1", "A='1\n3' # x\nB=1", "A='1\n3' # x\nB=1\nC=1"],
  // The agent's program has written the file anew.
  ['.env', 'A=1\r\nB=1', 'A=1\nB=1\nC=1\n', 'A=2\r\nB=1', 'A=2\nB=1\nC=1\n'],
  // Of several values for a variable the last one counts.
  ['.env', 'A=1\nB=1\nA=2\n', 'A=1\nB=2\nA=2\n', 'A=1\nB=1\nA=3\n', 'B=2\nA=3\n'],
  ['.env', 'A=1\nB=1\nA=2\n', 'A=1\nB=2\nA=2\n', 'B=1\n', 'B=2\n'],
  ['a.json', '{"l":[1,2],"x":1}', '{"l":[1,2,3],"x":1}', '{"l":[2,4],"x":2}', '{"l":[2,3,4],"x":2}'],
  ['a.json', '', '{"permissions":{"allow":["a"]}}', '{"on":["b"]}', '{"permissions":{"allow":["a"]},"on":["b"]}'],
  ['a.json', '{"x":1}', '{"x":2}', '{"x":3}', undefined],
  ['a.json', '{}', '{"x":2', '{"x":3}', undefined],
  ['CLAUDE.md', 'раз', 'два', 'три', undefined],
])('%s: %j becomes %j and %j', (path, base, own, other, joined) => {
  const text = joinedChanges(path, base, own, other)
  expect(path.endsWith('.json') && text ? JSON.stringify(JSON.parse(text)) : text).toBe(joined)
})

test.each([
  ['a value commented out', '# DB=local\nDB=prod\n', 'DB=prod\nNEW=1\n', '# DB=local\nDB=prod\nNEW=1\n'],
  ['a key of several lines', 'A=1\nKEY="a\nb"\n', 'A=1\nNEW="c\nd"\nKEY="a\n', 'A=1\nKEY="a\nb"\nNEW="c\nd"\n'],
  ['his line ends', 'A=1\r\nB=1', 'B=2\nNEW=1\n', 'A=1\r\nB=1\r\nNEW=1'],
  ['his order', 'B=1\nA=$B\n', 'A=$B\nB=1\nNEW=1\n', 'B=1\nA=$B\nNEW=1\n'],
  ['a value that the agent has set once more', 'PORT=1\n', 'PORT=1\nPORT=2\nNEW=1\n', 'PORT=1\nNEW=1\n'],
  ['all of it, with comments of the agent', 'A="1\n2"\n', '# new\nNEW=1\nA="1\n2"\n', '# new\nNEW=1\nA="1\n2"\n'],
])('of the user’s .env a release keeps %s', (_, main, own, released) => {
  expect(withoutOtherValues('.env', main, own)).toBe(released)
})

test.each([
  ['local_settings.py', 'DB = "shop"\n', 'import os\nDB = "shop"\nKEY = "a"\n', true],
  ['local_settings.py', 'DB = "shop"\n', 'DB = "trial"\nKEY = "a"\n', false],
  ['local_settings.py', 'DB = "shop"\n', 'DB = "shop"\nDB = "trial"\n', false],
  ['local_settings.py', 'DB = {"NAME": "shop"}\n', 'DB = {"NAME": "shop"}\nDB["NAME"] = "trial"\n', false],
  ['local.settings.json', '{\n  "db": "shop"\n}', '{\n  "db": "shop",\n  "key": ["a"]\n}', true],
  ['local.settings.json', '{"db":"shop"}', '{"db":"trial","key":"a"}', false],
  ['local.settings.json', '{"db":"shop"}', '{"key":"a"}', false],
])('%s of the user, %j, takes what an agent has made of it, %j: %s', (path, main, own, isTaken) => {
  expect(withoutOtherValues(path, main, own)).toBe(isTaken ? own : main)
})

test('only other values count as such', () => {
  expect(haveSameValues('.env', '# A=0\nA=1\nB=1', 'B=1\nA=1')).toBe(true)
  expect(haveSameValues('.env', 'A=1\r\nB=1', 'A=1\nB=1\n')).toBe(true)
  expect(haveSameValues('local.settings.json', '{\r\n}', '{\n}')).toBe(true)
  expect(haveSameValues('.env', 'A="1\n2"', 'A="1\n3"')).toBe(false)
  expect(haveSameValues('CLAUDE.md', 'a', 'b')).toBe(false)
})
