import type { PaneHands } from '#main/programs/pane-hands'
import type { NoticeWindow } from './notice-window.ts'

export interface ReplyDeps {
  paneHands: Pick<PaneHands, 'submit'>
  notices: Pick<NoticeWindow, 'showFinishNotice'>
}

/** Hands an agent what the user typed in its card. What the agent can't take comes back as a card, so that it is not lost. */
export async function replyToAgent({ paneHands, notices }: ReplyDeps, paneId: string, reply: string): Promise<void> {
  const taken = await paneHands.submit(paneId, reply, { skipWait: true, forAgent: true })
  if (taken.ok) return
  const ts = Date.now()
  notices.showFinishNotice({
    id: `${paneId}:${ts}`,
    paneId,
    title: 'Ответ не отправлен',
    workspace: '',
    text: `${taken.reason}\n\n${reply}`,
    reason: 'error',
    sticky: true,
    force: true,
    ts,
  })
}
