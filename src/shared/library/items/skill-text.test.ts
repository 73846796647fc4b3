import { expect, test } from 'vitest'
import { parseFrontmatter, validateSlug } from './index.ts'

test.each([
  ['---\nname: a\ndescription: "a \\"b\\"\\n\\d"\n---\n\n  Тело\n', 'a', 'a "b"\n\\d', '  Тело'],
  [
    "\uFEFF---\r\nName : 'it''s'\r\nDescription: >\r\n  раз\r\n  два\r\nlicense: MIT\r\n---\r\nТело",
    "it's",
    'раз два',
    'Тело',
  ],
  ['---\ndescription: |\n  раз\n\n  два\n\n# моё\n  три\nname: a\n---\n', 'a', 'раз два', ''],
  ['---\n\n---\nТело', '', '', 'Тело'],
  ['---\n---\nname: a', undefined, '', '---\n---\nname: a'],
  [' Тело ', undefined, '', 'Тело'],
])('%j', (text, name, description, body) => {
  const hasFrontmatter = name !== undefined
  expect(parseFrontmatter(text)).toEqual({ name: name ?? '', description, body, hasFrontmatter })
})

test.each([
  ['', 'Придумайте короткое имя скилла.'],
  ['a', 'Имя — только строчные латинские буквы, цифры и дефис, от 2 до 48 символов.'],
  ['ab-', 'Имя не может начинаться или заканчиваться дефисом.'],
  ['a-b', undefined],
])('the slug "%s": %s', (slug, fault) => expect(validateSlug(slug)).toBe(fault))
