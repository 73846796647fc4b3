import { expect, test, vi } from 'vitest'
import type { MemoryWindow } from '#desktop'
import { createSettingsInForce } from '#main/base/platform'
import type { ChatAttention } from '#main/programs/chats'
import { createTestShell } from '#main/window/shell/testing'
import { createEvents } from '#shared/base'
import type { ChatMeta } from '#shared/programs/chats'
import type { FinishNotice } from '#shared/programs/notices'
import type { AppSettings } from '#shared/programs/settings'
import { createNotices, type NoticesDeps } from './subsystem.ts'

const target = { kind: 'chat', id: 'c1', workspaceId: 'w1' } as const

async function raise(reason: ChatAttention['reason'], changed: Partial<AppSettings>, isInFront = false) {
  const settings = createSettingsInForce()
  settings.adoptLoaded({ ...settings.current(), notifySystem: true, notifyStickyUntilReply: true, ...changed })
  const { shell, desktop, main } = await createTestShell(settings)
  if (isInFront) main.show()
  else main.hide()
  const threads = createEvents<{ attention: [ChatAttention, ChatMeta] }>('threads')
  const { requests } = createNotices({ settings, shell, threads } as unknown as NoticesDeps)
  const chat = { ...target, kind: 'thread', title: 'Вход' } as ChatMeta
  threads.emit('attention', { reason, text: 'ls' } as ChatAttention, chat)

  const window = (desktop.windows.list() as MemoryWindow[]).find(({ options }) => options.floating)
  const sent = window && (await vi.waitUntil(() => window.page.sent.at(-1), { timeout: 10_000 }))
  return { main, requests, card: sent?.[1] as FinishNotice | undefined, shown: desktop.notifications.shown }
}

test.each<[ChatAttention['reason'], Partial<AppSettings>, inFront: boolean, sticky: boolean | undefined, string[]]>([
  ['question', {}, false, true, ['Вход — ждёт вас']],
  ['permission', {}, true, undefined, []],
  ['permission', { notifyNeedsYou: false }, false, undefined, []],
  ['error', { notifyDnd: true, notifyDone: false }, false, undefined, ['Вход — ошибка']],
  ['error', { notifyErrors: false }, false, undefined, []],
  ['done', { notifySystem: false }, false, false, []],
])('"%s" with %j, in front: %s', async (reason, settings, isInFront, sticky, titles) => {
  const { card, shown } = await raise(reason, settings, isInFront)
  expect([card?.sticky, shown.map(({ title }) => title)]).toEqual([sticky, titles])
})

test("the card and the system's notification both lead to the chat", async () => {
  const { main, requests, card, shown } = await raise('done', {})
  shown[0]?.click()
  requests['notify:activate']('', card?.target)
  expect(main.isFocused()).toBe(true)
  expect(main.page.sent.filter(([channel]) => channel === 'notify:gotoTarget').map(([, to]) => to)).toEqual([
    target,
    target,
  ])
})
