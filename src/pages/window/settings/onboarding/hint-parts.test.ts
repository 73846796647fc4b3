import { expect, test } from 'vitest'
import { hintParts } from './hint-parts.ts'

test.each([
  [
    'Установи А: curl -fsSL https://a.example/i.sh | bash (или npm i -g @a/b)',
    ['curl -fsSL https://a.example/i.sh | bash', 'npm i -g @a/b'],
  ],
  ['Установи Node.js LTS: brew install node или https://nodejs.org', ['brew install node']],
  ['Установи Git: https://git-scm.com/download/win (или winget install Git.Git)', ['winget install Git.Git']],
  ['Найден, но не удалось определить версию.', []],
])('the commands in "%s"', (hint, commands) => {
  const parts = hintParts(hint)
  expect(parts.filter(({ command }) => command).map(({ text }) => text)).toEqual(commands)
  expect(parts.map(({ text }) => text).join('')).toBe(hint)
})
