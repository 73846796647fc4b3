import { expect, test, vi } from 'vitest'
import type { ChatMeta } from '#shared/programs/chats'
import { createListNews } from './list-news.ts'

test('pages hear only of the chats that have changed since a page got the list, and of those that are gone', () => {
  const broadcast = vi.fn()
  const news = createListNews({ broadcast })
  const [a, b, c] = ['a', 'b', 'c'].map((id) => ({ id }) as ChatMeta) as [ChatMeta, ChatMeta, ChatMeta]
  news.tell([a])
  news.begin([a, b])
  news.tell([a, b])
  expect(broadcast).not.toHaveBeenCalled()
  const changed = { ...b, title: 'Иначе' }
  news.tell([c, changed])
  news.begin([])
  news.tell([c, changed])
  expect(broadcast.mock.calls).toEqual([
    ['chats:changed', [c, changed]],
    ['chats:gone', ['a']],
  ])
})
