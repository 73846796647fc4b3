// @vitest-environment happy-dom
import { beforeEach, expect, test } from 'vitest'
import type { Workspace } from '#shared/window/state'
import { readRecent, rememberEmoji, searchEmoji } from './emoji-search.ts'
import { EMOJI_ALL, EMOJI_GROUPS } from './emoji-table.ts'
import { hexChannels, wsRowVars } from './row-colors.ts'

beforeEach(() => localStorage.clear())

test('every emoji has its place once, a Russian name and an English word', () => {
  expect(EMOJI_GROUPS.map(({ id, items }) => [id, items.length])).toEqual([
    ['work', 36],
    ['tech', 42],
    ['signs', 38],
    ['nature', 28],
    ['animals', 28],
    ['food', 24],
    ['people', 26],
    ['places', 20],
    ['fun', 24],
  ])
  expect(new Set(EMOJI_ALL.map(({ e }) => e)).size).toBe(EMOJI_ALL.length)
  expect(EMOJI_ALL.filter(({ k }) => !/^[а-яё]+( [а-яё]+){0,3}( [a-z]+){1,4}$/.test(k))).toEqual([])
  expect(EMOJI_ALL.filter(({ e }) => e.endsWith('\uFE0F'))).toHaveLength(42)
  expect(EMOJI_ALL.filter(({ e }) => e.includes('\u200D'))).toHaveLength(2)
})

test('the search finds parts of words and the emoji itself', () => {
  expect(searchEmoji(' Ракет ').map(({ e }) => e)).toEqual(['🚀'])
  expect(searchEmoji('🐛')).toHaveLength(1)
  expect(searchEmoji('🦤')).toEqual([])
  expect(searchEmoji('')).toHaveLength(EMOJI_ALL.length)
})

test('the last sixteen picks are kept, each once, whatever the storage held', () => {
  localStorage.setItem('yelto.emojiRecent', '{"no":"list"}')
  for (const { e } of EMOJI_ALL.slice(0, 17)) rememberEmoji(e)
  rememberEmoji(EMOJI_ALL[5]!.e)
  const recent = readRecent()
  expect(recent).toHaveLength(16)
  expect(recent.slice(0, 2)).toEqual([EMOJI_ALL[5]!.e, EMOJI_ALL[16]!.e])
  expect(recent).not.toContain(EMOJI_ALL[0]!.e)
})

test.each([
  ['#61afef', '97, 175, 239'],
  ['aBc', '170, 187, 204'],
  ['#abcd', undefined],
  ['red', undefined],
])('the channels of "%s"', (hex, channels) => {
  expect(hexChannels(hex)).toBe(channels)
})

test('a row takes only the colours that its workspace has', () => {
  expect(wsRowVars({ color: '#111111' } as Workspace)).toEqual({ '--ws-dot': '#111111' })
  expect(wsRowVars({ color: '#111111', selColor: 'teal', nameColor: '#fff' } as Workspace)).toEqual({
    '--ws-dot': 'teal',
    '--ws-sel': 'teal',
    '--ws-name': '#fff',
  })
})
