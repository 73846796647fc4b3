import { vi } from 'vitest'
import type { MemoryWindow } from '#desktop'
import type { SettingsInForce } from '#main/base/platform'
import { systemClock } from '#main/base/timing'
import { AttentionQueue, isOpenQuestion } from '#main/programs/harness/testing'
import { createTestShell } from '#main/window/shell/testing'
import { createEvents } from '#shared/base'
import type { AgentStatusEvent } from '#shared/programs/harness'
import type { FinishNotice } from '#shared/programs/notices'
import type { Workspace } from '#shared/window/state'
import { createNotices, type NoticesDeps } from './subsystem.ts'
import type { TaskEvents } from './task-calls.ts'

type EventsOf<Source extends { on: unknown }> = Source['on'] extends (event: infer E, ...rest: never[]) => unknown
  ? Record<E & string, unknown[]>
  : never

/** The notices of an application whose main window is on a desktop in memory, and in which agents do what a test says. */
export async function createTestNotices(settings: SettingsInForce, workspaces: readonly Workspace[]) {
  const { shell, desktop, main } = await createTestShell(settings)
  const harness = createEvents<EventsOf<NoticesDeps['harness']>>('harness')
  const terminals = createEvents<EventsOf<NoticesDeps['terminals']>>('terminals')
  const stored = createEvents<EventsOf<NoticesDeps['stored']>>('stored')
  const tasks = createEvents<TaskEvents>('tasks')
  const attention = new AttentionQueue(systemClock)
  attention.initAttention({
    broadcast() {},
    pushed: (...news) => harness.emit('attention', ...news),
    goesOn: (...place) => harness.emit('goesOn', ...place),
  })
  const statuses = new Map<string, AgentStatusEvent>()
  const submit = vi.fn(async (_paneId: string, _text: string) => ({ ok: true as const }))
  const lines: string[] = []
  let isWorkShown = false

  const notices = createNotices({
    settings,
    life: { quitting: () => false },
    shell,
    stored,
    terminals: {
      ...terminals,
      mirror: { afterParsed: (_: string, act: () => void) => act(), lastLines: () => lines },
    },
    harness: {
      ...harness,
      attention,
      statusOf: (paneId: string) => statuses.get(paneId)?.status,
      statusEventOf: (paneId: string) => statuses.get(paneId),
      awaitsAnswer: (paneId: string) => isOpenQuestion(statuses.get(paneId)),
      showsWork: () => isWorkShown,
    },
    paneHands: { submit },
    tasks: [tasks],
  } as unknown as NoticesDeps)
  stored.emit('workspacesLoaded', { workspaces })
  for (const { run } of notices.start) run()

  const noticeWindow = () => (desktop.windows.list() as MemoryWindow[]).find(({ options }) => options.floating)
  const toldNoticeWindow = <T>(channel: string) =>
    (noticeWindow()?.page.sent ?? []).flatMap(([name, value]) => (name === channel ? [value as T] : []))
  return {
    desktop,
    main,
    handlers: notices.requests,
    submit,
    attention,
    terminals,
    tasks,
    lines,
    noticeWindow,
    openPopout: (workspaceId: string) => shell.ui().windows.openPopout(workspaceId),
    cards: () => toldNoticeWindow<FinishNotice>('notify:add'),
    /** Ids of the cards that were taken away again. */
    dropped: () => toldNoticeWindow<string>('notify:drop'),
    sounds: () => main.page.sent.flatMap(([channel, sound]) => (channel === 'notify:sound' ? [sound] : [])),

    /** The agent in the pane reports, as the harness tells it. */
    report(paneId: string, program: string, more: Partial<AgentStatusEvent>) {
      const record = { paneId, status: 'idle', event: 'Test', ts: 1, ...more } as const
      statuses.set(paneId, record)
      if (record.status === 'waiting') {
        const text = record.error ?? 'ждёт ответа'
        attention.attentionPush({ kind: 'pane', refId: paneId, title: 'Claude Code', text, reason: 'waiting' })
      } else attention.attentionDropWaiting('pane', paneId)
      harness.emit('status', record, program)
    },
    endTurn: (paneId: string, end: string) => harness.emit('unanswered', paneId, end),
    /** The screens of the panes show their agents at work, or no longer. */
    showWork(on: boolean) {
      isWorkShown = on
    },
  }
}
