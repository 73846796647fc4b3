import type { PromptDelivery, SendText } from '#main/programs/harness'
import type { Sleep } from '#main/programs/sleep'
import type { NoticeWindow } from './notice-window.ts'

export interface ReplyDeps extends Pick<Sleep, 'wakeAndWait'> {
  prompts: Pick<PromptDelivery, 'submitPrompt' | 'takeSubmitRefusal'>
  sendText: SendText
  notices: Pick<NoticeWindow, 'showFinishNotice'>
}

/**
 * Hands an agent what the user typed in its card, unless a shell would run it or it would join a half-written line:
 * then the text comes back as a card, so that it is not lost.
 */
export async function replyToAgent(
  { prompts, wakeAndWait, sendText, notices }: ReplyDeps,
  paneId: string,
  reply: string,
): Promise<void> {
  // The card may have waited for its reader longer than an idle agent stays awake.
  const woken = await wakeAndWait(paneId).catch(() => false)
  const taken = await prompts.submitPrompt(paneId, reply, sendText, { skipWait: !woken })
  if (taken) return
  const reason = prompts.takeSubmitRefusal(paneId) ?? 'терминал уже закрыт'
  const ts = Date.now()
  notices.showFinishNotice({
    id: `${paneId}:${ts}`,
    paneId,
    title: 'Ответ не отправлен',
    workspace: '',
    text: `${reason}\n\n${reply}`,
    reason: 'error',
    sticky: true,
    force: true,
    ts,
  })
}
