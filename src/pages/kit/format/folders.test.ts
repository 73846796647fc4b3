import { expect, test } from 'vitest'
import { baseName } from './folders.ts'

test.each([
  ['C:\\work\\Сайт\\', 'Сайт'],
  ['/home/anna/new idea', 'new idea'],
  ['/home/anna/picture.png/', 'picture.png'],
  ['C:\\', 'C:'],
  ['/', '/'],
  ['', ''],
])('the last part of %s is %s', (path, name) => {
  expect(baseName(path)).toBe(name)
})
