import type { NoticeWindow } from '#main/shell'
import type { Panes } from './panes.ts'

/**
 * Hands an agent what the user typed in its card, unless a shell would run it or it would join a half-written line:
 * then the text comes back as a card, so that it is not lost.
 */
export async function replyToAgent(
  { control, backend }: Pick<Panes, 'control' | 'backend'>,
  notices: Pick<NoticeWindow, 'showFinishNotice'>,
  paneId: string,
  reply: string,
): Promise<void> {
  const { prompts } = control
  const taken = await prompts.submitPrompt(paneId, reply, (...typed) => backend().sendText(...typed), {
    skipWait: true,
  })
  if (taken) return
  const reason = prompts.takeSubmitRefusal(paneId) ?? 'терминал уже закрыт'
  const ts = Date.now()
  const card = {
    id: `${paneId}:${ts}`,
    paneId,
    title: 'Ответ не отправлен',
    workspace: '',
    text: `${reason}\n\n${reply}`,
    reason: 'error',
    sticky: true,
    force: true,
    ts,
  }
  notices.showFinishNotice(card)
}
